/*
 * Checks how loosely written pack manifests are read: the pack's identity, the ids to download,
 * the jars it contains and the error for a list without ids. The manifests are plain objects, so
 * no files or network are needed.
 */
import { expect, test } from 'vitest';
import {
  cfManifestFileRows,
  checkFileEntries,
  countPackModJars,
  hasActionableManifest,
  identityOf,
} from './curseforge-manifest';

// The loader is the part before the first hyphen, so "neoforge-20.4.1" gives "neoforge".
test.each([
  [
    { name: ' Caves ', minecraft: { version: '1.20.1', modLoaders: [{ id: 'neoforge-20.4.1' }] } },
    { name: 'Caves', mcVersion: '1.20.1', loader: 'neoforge' },
  ],
  [
    { minecraftVersion: '1.19', modloader: 'Fabric' },
    { name: 'archive', mcVersion: '1.19', loader: 'Fabric' },
  ],
  [{}, { name: 'archive', mcVersion: '', loader: 'unknown' }],
])('%j is the pack %j', (manifest, identity) => {
  expect(identityOf(manifest, 'archive')).toEqual(identity);
});

test('accepts several forms of file entries, and skips client files', () => {
  const files = [
    { fileID: 3.7, required: false },
    { fileId: ' 12 ' },
    { file_id: 4 },
    { fileID: 5, clientOnly: true },
    { fileID: 6, client_only: true },
    { fileID: 0 },
    { projectID: 7 },
    'mods/a.jar',
    null,
  ];
  // 3.7 is truncated and ' 12 ' trimmed. The four nameless entries are the id 0, the lone
  // projectID, the string and null.
  expect(cfManifestFileRows({ files })).toEqual({ ids: [3, 12, 4], clientOnly: 2, nameless: 4 });
});

// The third path is not counted as a jar, since mods must be the first folder.
test.each([
  [{ files: ['mods/a.jar', 'MODS\\b.JAR', 'config/mods/c.jar'] }, true, 2],
  [{ files: [{ fileID: 1 }] }, true, 0],
  [{ files: [{ fileID: 1, clientOnly: true }] }, false, 0],
  [{ files: [] }, false, 0],
  [{}, false, 0],
])('%j says where the mods are: %s', (manifest, isActionable, jars) => {
  expect(hasActionableManifest(manifest)).toBe(isActionable);
  expect(countPackModJars(manifest)).toBe(jars);
});

test('fails for a list without any file', () => {
  expect(() => checkFileEntries({ files: [{ projectID: 7, required: true }, 'a'] })).toThrow(
    'CurseForge manifest has 2 file entries but none define fileID or fileId (first entry keys: projectID, required)',
  );
});
