/*
 * Checks which fact wins when several apply: a running check beats an unused tunnel, and a result
 * beats the timeout.
 */
import { expect, it } from 'vitest';
import { publicStatusOf } from './public-status';

/**
 * Each case changes this base, which alone gives "checking".
 */
const known = { isChecking: false, isInUse: true, isReachable: undefined, isLate: false };

it.each([
  ['checking', {}],
  ['unknown', { isLate: true }],
  ['offline', { isReachable: false }],
  ['online', { isReachable: true, isLate: true }],
  ['offline', { isInUse: false }],
  ['checking', { isInUse: false, isChecking: true }],
] as const)('is "%s" with %j', (status, change) => {
  expect(publicStatusOf({ ...known, ...change })).toBe(status);
});
