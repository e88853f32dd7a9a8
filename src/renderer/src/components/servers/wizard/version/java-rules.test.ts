/*
 * Checks which runtimes are offered and in what order, when the chosen one is replaced, and which
 * one the next start uses. The later two tests build their list with `offeredJavas`, so its
 * placeholders take part in them too. Results are compared by path, which tells a downloaded
 * runtime from a mere name such as jdk-21.
 */
import { expect, test } from 'vitest';
import {
  type JavaChoiceBy,
  javaOfNextStart,
  type OfferedJava,
  offeredJavas,
  replacementJava,
} from './java-rules';

/**
 * The path contains a name such as jdk-21 but does not equal it, so `isNotDownloaded` is false for
 * it.
 */
const own = (majorVersion: number): OfferedJava => ({
  path: `/app/jdk-${majorVersion}/bin/java`,
  version: `${majorVersion}.0.5`,
  majorVersion,
  isQuorlJava: true,
});
const foreign = (majorVersion: number): OfferedJava => ({
  path: `/usr/${majorVersion}/java`,
  version: `${majorVersion}.0.1`,
  majorVersion,
});

// In the first row, the needed 21 ranks first, 17 follows as another own runtime, and the system's
// 25 comes last despite its higher number.
test.each<[string, OfferedJava[], number | undefined, string, string[]]>([
  [
    'an installed Java is not offered for download',
    [foreign(25), own(17), own(21)],
    21,
    '',
    ['/app/jdk-21/bin/java', '/app/jdk-17/bin/java', '/usr/25/java'],
  ],
  [
    'the needed Java is offered although the system has the same version',
    [foreign(21)],
    21,
    '',
    ['jdk-21', '/usr/21/java'],
  ],
  ['the chosen Java stays in the list', [], 21, 'jdk-17', ['jdk-21', 'jdk-17']],
  ['without any known Java, the list is empty', [], undefined, '', []],
])('%s', (_case, installed, needed, chosen, paths) => {
  expect(offeredJavas(installed, needed, chosen).map(({ path }) => path)).toEqual(paths);
});

test.each<[string, string, { fits: boolean; by?: JavaChoiceBy }, string | undefined]>([
  ['none is chosen', '', { fits: false }, '/app/jdk-17/bin/java'],
  ['the application chose one that no longer fits', own(21).path, { fits: false }, '/app/jdk-17/bin/java'],
  ['the application chose it for a newer version', own(21).path, { fits: true }, own(17).path],
  ['the application chose the right one', own(17).path, { fits: true }, undefined],
  ['the user chose it', own(21).path, { fits: false, by: 'user' }, undefined],
  ['the user chose it earlier, and it fits', own(21).path, { fits: true, by: 'user earlier' }, undefined],
  ['the user chose it earlier', foreign(8).path, { fits: false, by: 'user earlier' }, own(17).path],
  ['it was downloaded meanwhile', 'jdk-21', { fits: true, by: 'user' }, own(21).path],
])('replaces the chosen Java or keeps it when %s', (_case, javaPath, state, path) => {
  const offered = offeredJavas([own(17), own(21), foreign(8)], 17, javaPath);
  // An empty path is not in the list, nor is jdk-21 once own(21) is installed, so 21 stands in for
  // both.
  const javaMajorVersion = offered.find((java) => java.path === javaPath)?.majorVersion ?? 21;
  const better = replacementJava({ javaPath, javaMajorVersion }, offered, {
    needed: 17,
    by: 'application',
    ...state,
  });
  expect(better?.path).toBe(path);
});

test.each([
  ['fits', own(21).path, own(21).path],
  ['is older than the version needs', own(17).path, own(21).path],
  ['was chosen before it was downloaded', 'jdk-21', own(21).path],
  ['belongs to the system', foreign(8).path, foreign(8).path],
  ['is missing', '', ''],
])('which Java the next start uses when the chosen one %s', (_case, javaPath, path) => {
  // Both 21 and 25 fit, and the lower one is taken, so a chosen own 17 gives way to 21. The
  // foreign 8 stays although it is out of range, since only own runtimes are swapped.
  const needs = { lowestCompatibleVersion: 21, highestCompatibleVersion: 25 };
  const offered = offeredJavas([own(25), own(17), own(21), foreign(8)], 21, javaPath);
  expect(javaOfNextStart(javaPath, offered, needs)).toBe(path);
});
