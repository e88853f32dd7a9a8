/*
 * Checks which text keys `validateUsername` gives, and in which order: 25 characters pass, 26 are
 * too long, and outer spaces do not count.
 */
import { expect, it } from 'vitest';
import { validateUsername } from './username-rules';

it.each([
  ['Mara_.*9', []],
  ['  abc  ', []],
  ['a'.repeat(25), []],
  ['   ', ['valMinLength']],
  ['é', ['valMinLength', 'valChars']],
  ['two words', ['valChars']],
  [`${'a'.repeat(25)}-`, ['valMaxLength', 'valChars']],
])('finds what is wrong with the name "%s"', (name, faults) => {
  expect(validateUsername(name)).toEqual(faults.map((fault) => `account.profile.${fault}`));
});
