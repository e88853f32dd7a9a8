/*
 * Tests which files a version list shows, in which order, and how a file's game versions are
 * shortened to one text. The expected lists name files by `versionId`, which joins version name
 * and publishing time, so that two files of the same version can be told apart.
 */
import { expect, test } from 'vitest';
import type { ContentFile } from '#shared/types/content';
import { gameVersionsText, versionsToShow } from './version-rules';

const file = (
  versionName: string,
  publishedAt: number,
  gameVersions: readonly string[],
  more: Partial<ContentFile> = {},
): ContentFile => ({
  source: 'modrinth',
  projectId: 'p',
  versionId: `${versionName} ${publishedAt}`,
  name: versionName,
  versionName,
  fileName: `lamps-${versionName}.jar`,
  digests: {},
  stability: 'release',
  publishedAt,
  downloads: 0,
  gameVersions,
  loaders: [],
  needs: [],
  ...more,
});

/**
 * The two files of 1.2 have no digest, and their file names differ only in case, so they count as
 * one and the later, published at 4, stays.
 */
const FILES = [
  file('1.0', 1, ['1.21.10']),
  file('1.2', 3, ['1.20.1', '1.21.8']),
  file('1.1', 2, ['1.19.2'], { stability: 'beta', loaders: ['neoforge'] }),
  file('1.2', 4, ['1.21.8'], { fileName: 'LAMPS-1.2.jar' }), // the same version for another loader
];
const ALL = { search: '', showsUnstable: true, order: 'latest' } as const;

// By game version, 1.21.10 counts as newer than 1.21.8, which a plain text comparison would
// reverse. The search ignores case and outer spaces, and also looks at stability and loaders.
test.each([
  [{}, '1.2 4, 1.1 2, 1.0 1'],
  [{ showsUnstable: false }, '1.2 4, 1.0 1'],
  [{ search: ' 1.21 ' }, '1.2 4, 1.0 1'],
  [{ search: 'caves' }, ''],
  [{ search: 'Beta' }, '1.1 2'],
  [{ search: 'neo' }, '1.1 2'],
  [{ order: 'newestGame' as const }, '1.0 1, 1.2 4, 1.1 2'],
  [{ order: 'oldestGame' as const }, '1.1 2, 1.2 4, 1.0 1'],
])('of all versions, %j shows %s', (filter, expected) => {
  const shown = versionsToShow(FILES, { ...ALL, ...filter });
  expect(shown.map(({ versionId }) => versionId).join(', ')).toBe(expected);
});

// All three share the file name lamps.jar, so only the digest can separate 'aa' from 'bb'.
test('files of the same name are shown once only when they are the same', () => {
  const named = (versionName: string, publishedAt: number, sha1: string) =>
    file(versionName, publishedAt, ['1.21.8'], { fileName: 'lamps.jar', digests: { sha1 } });
  const files = [named('1.0', 1, 'aa'), named('1.1', 2, 'bb'), named('1.1', 3, 'bb')];
  expect(versionsToShow(files, ALL).map(({ publishedAt }) => publishedAt)).toEqual([3, 1]);
});

// A wanted version that is not in the list, such as 1.21.8 here, gives way to the newest one.
test.each([
  [['1.20.1', '1.21.10', '1.21.8'], undefined, '1.21.10 +2'],
  [['1.20.1', '1.21.10'], '1.20.1', '1.20.1 +1'],
  [['1.21'], '1.21.8', '1.21'],
  [[], undefined, ''],
])('the game versions %j, after a search for %s, are shown as "%s"', (versions, wanted, text) => {
  expect(gameVersionsText(versions, wanted)).toBe(text);
});
