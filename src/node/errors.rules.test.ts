/*
 * Pins which text messageOf picks from a thrown value, message before code before error name
 * before an inspected dump, and that codeOf lets no code through unless it is a string.
 */
import { expect, it } from 'vitest';
import { codeOf, messageOf } from './errors';

it.each([
  [new Error('broken'), 'broken'],
  [{ message: 'row refused', code: '42501' }, 'row refused'],
  [Object.assign(new AggregateError([]), { code: 'ECONNREFUSED' }), 'ECONNREFUSED'],
  [new TypeError(), 'TypeError'],
  [{ reason: 1 }, '{ reason: 1 }'],
  ['text', 'text'],
  [undefined, 'undefined'],
])('returns the message of %o', (thrown, message) => {
  expect(messageOf(thrown)).toBe(message);
});

it('accepts only text codes', () => {
  expect([{ code: 'ENOENT' }, { code: 5 }, null, 'ENOENT'].map(codeOf)).toEqual([
    'ENOENT',
    undefined,
    undefined,
    undefined,
  ]);
});
