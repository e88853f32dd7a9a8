/*
 * Edits small JSON lists as text and compares the result character by character, so that a change
 * in the spacing or spelling of untouched elements fails.
 */
import { expect, test } from 'vitest';
import { editJsonList } from './json-list';

/**
 * The optional chaining is needed because the list below contains a null element, which is passed
 * to this predicate too.
 */
const named = (name: string) => (value: unknown) => (value as { name?: string } | null)?.name === name;
/**
 * The brackets, comma and escaped quote inside strings must not count as structure, and the long
 * number would lose digits if it were parsed and written again.
 */
const PRETTY = `[
  { "name": "Bo ],", "uuid": 12345678901234567890, "by": ["\\"{"] },
  null,
  {"name":"Mara"}
]
`;

test.each([
  ['adds', PRETTY, { adds: [{ name: 'Ann' }] }, PRETTY.replace('}\n]', '},\n  {\n    "name": "Ann"\n  }\n]')],
  ['removes the last', PRETTY, { removes: named('Mara') }, PRETTY.replace(',\n  {"name":"Mara"}', '')],
  ['removes the first', PRETTY, { removes: named('Bo ],') }, PRETTY.replace(/\n {2}\{ .*/, '')],
  ['removes no player', PRETTY, { removes: named('Zoe') }, PRETTY],
  ['adds in one line', '[{"a":1.0}]', { adds: [{ b: 2 }] }, '[{"a":1.0},{"b":2}]'],
  ['adds the first', '[]', { adds: [{ b: 2 }] }, '[\n  {\n    "b": 2\n  }\n]'],
  ['removes the only one', '[ {"name":"Mara"} ]', { removes: named('Mara') }, '[]'],
])('%s, and keeps the rest of the text', (_what, text, change, expected) => {
  expect(editJsonList(text, change)).toBe(expected);
});

test.each(['{}', '[1,', ''])('refuses %j', (text) => expect(() => editJsonList(text, {})).toThrow());
