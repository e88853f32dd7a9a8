/*
 * Runs version texts through the parser, the major version lookup and the comparison. The tables
 * fix which spellings are accepted, with their numbers and build, and which ones throw. The last
 * test covers ordering, where both texts are parsed before their numbers are compared.
 */
import { expect, test } from 'vitest';
import { compareJavaVersions, javaMajorOf, parseJavaVersion } from './java-versions';

// The bare "1.8.0" names no update, so the Java 8 pattern does not match and the general one
// yields 1 as the major version.
test.each([
  ['1.8.0_412', [8, 0, 412], 0],
  ['8u412-b08', [8, 0, 412], 8],
  ['jdk8u412-b08', [8, 0, 412], 8],
  ['1.8.0_412-b08-LTS', [8, 0, 412], 8],
  ['21', [21], 0],
  ['21.0.5+11', [21, 0, 5], 11],
  ['jdk-21.0.5+11-LTS', [21, 0, 5], 11],
  ['1.8.0', [1, 8, 0], 0],
])('%s is %j, build %i', (text, numbers, build) => {
  expect(parseJavaVersion(text)).toEqual({ numbers, build });
  expect(javaMajorOf(text)).toBe(numbers[0]);
});

test.each(['', '21-ea', '21.0.5+11.0.LTS', 'temurin-21', '21.0.5 '])('%j is no version', (text) => {
  expect(() => parseJavaVersion(text)).toThrow('Unrecognized Java version');
});

test('versions are ordered by their numbers and then by their build', () => {
  const ordered = [
    '1.8.0_402-b06',
    '8u412-b08',
    '21.0.4+99',
    '21.0.5',
    '21.0.5+9',
    '21.0.5+11',
    '21.0.5.1+1',
  ];
  // Reversing first makes the sort do real work. "21.0.4+99" stays before "21.0.5" because a build
  // counts only between equal numbers.
  expect([...ordered].reverse().sort(compareJavaVersions)).toEqual(ordered);
  expect(compareJavaVersions('21.0.5+11-LTS', 'jdk-21.0.5+11')).toBe(0);
  expect(compareJavaVersions('21', '21.0.0')).toBe(0);
});
