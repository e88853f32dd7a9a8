/*
 * Round-trips values through the stepwise JSON writer and reader, and holds both to the results of
 * the built-in JSON functions.
 */
import { expect, it } from 'vitest';
import { parseInSteps, stringifyInSteps } from './large-json';

const record = (length: number, value: unknown = { ms: 1, content: '{"a":[' }) =>
  Object.fromEntries(Array.from({ length }, (_, number) => [`world/"${number}"\n{`, value]));

// With 2000 entries in a step, 4000 entries fill two steps exactly, while 2001 and 4001 leave a
// single entry for the last one.
it.each<[what: string, value: object]>([
  ['a small note', { version: 1, files: { a: 1 }, none: undefined }],
  ['an empty one', {}],
  ['many files', { version: 1, files: record(5000, 7), known: record(4001), none: undefined, last: [] }],
  [
    'lists inside records',
    { post: { body: { files: Object.values(record(4000)), empty: {} }, sent: record(2001) } },
  ],
  ['a list of lists', [Object.values(record(2001)), [], 'end']],
])('writes JSON and reads it again: %s', async (_what, value) => {
  const text = await stringifyInSteps(value);
  expect(JSON.parse(text)).toEqual(JSON.parse(JSON.stringify(value)));
  expect(await parseInSteps(text)).toEqual(JSON.parse(text));
  expect(await parseInSteps(JSON.stringify(value, null, 2))).toEqual(JSON.parse(text));
  // Even `{}` must fail: its cuts at 0.6 and 1.8 characters leave an empty text and `{`.
  for (const end of [0.3, 0.9]) {
    await expect(parseInSteps(text.slice(0, text.length * end))).rejects.toThrow(SyntaxError);
  }
});
