/*
 * Checks how a line is split into coloured parts and how the changed range between two texts is
 * found.
 */
import { expect, it } from 'vitest';
import { changedLines, tokensOf } from './properties-colours';

it.each([
  ['   ', ''],
  ['  # a=b', 'comment:  # a=b'],
  ['!old', 'comment:!old'],
  ['key: value', 'text:key: value'],
  ['a=b=c', 'key:a equals:= text:b=c'],
  ['a=true', 'key:a equals:= true:true'],
  ['a= true', 'key:a equals:= text: true'],
  ['a= -4.2 ', 'key:a equals:= number: -4.2 '],
  ['=x', 'equals:= text:x'],
  ['a=http://[x]', 'key:a equals:= text:http sign:://[ text:x sign:]'],
])('colours "%s"', (line, expected) => {
  expect(
    tokensOf(line)
      .map(({ kind, text }) => `${kind}:${text}`)
      .join(' '),
  ).toBe(expected);
});

// From "a a" to "a a a", the equal start already covers the shorter text, so `same` is 0.
// Otherwise one line would count for both ends.
it.each([
  ['a b c', 'a x c', { from: 1, same: 1 }],
  ['a a', 'a a a', { from: 2, same: 0 }],
  ['a b c', 'a c', { from: 1, same: 1 }],
  ['a', 'a', { from: 1, same: 0 }],
])('finds what changed from "%s" to "%s"', (before, after, expected) => {
  expect(changedLines(before.split(' '), after.split(' '))).toEqual(expected);
});
