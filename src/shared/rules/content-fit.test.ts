/*
 * Checks the two filters for CurseForge projects, one by side and one by game version and loader.
 * Both look at a project's latest files together with its file index, and let a project through as
 * soon as one file is suitable or when no files are known.
 */
import { expect, test } from 'vitest';
import type { CfFileRecord, CfProjectRow } from '../types/contract/content/curseforge';
import { cfProjectFits, cfProjectMatchesSide } from './content-fit';

/**
 * Numbers the files from 1, because an index entry is skipped when its `fileId` equals the id of a
 * latest file.
 */
const project = (
  files: readonly Partial<CfFileRecord>[],
  more: Partial<CfProjectRow> = {},
): CfProjectRow => ({
  id: 1,
  latestFiles: files.map((file, index) => ({ id: index + 1, ...file })),
  ...more,
});

// Tags outrank names: the file tagged "Server" counts for servers although it is called
// maps-client.jar. Names are searched only when no tag gives a side, and a file that names neither
// side, or both, serves both.
test.each<[file: Partial<CfFileRecord>, server: boolean, client: boolean]>([
  [{}, true, true],
  [{ gameVersions: ['1.20.1', 'Client'] }, false, true],
  [{ gameVersions: ['1.20.1', 'Server'], fileName: 'maps-client.jar' }, true, false],
  [{ gameVersions: ['Client', 'Server'] }, true, true],
  [{ gameVersions: ['Universal', 'Client'] }, true, true],
  [{ displayName: 'Maps 1.2 [Client]' }, false, true],
  [{ displayName: 'Maps (client and server)', fileName: 'maps-client.jar' }, true, true],
  [{ fileName: 'maps-fabric-client-1.2.jar' }, false, true],
  [{ displayName: 'Maps, client-side only' }, false, true],
  [{ fileName: 'maps-server.jar' }, true, false],
  [{ fileName: 'Maps_1.20_client.jar' }, false, true],
  // Only the whole word counts, not a name that begins with it.
  [{ fileName: 'serverutils-1.0.jar', displayName: 'Clients and Orders' }, true, true],
])('a project with the file %j is for servers: %s, for players: %s', (file, server, client) => {
  expect(cfProjectMatchesSide(project([file]), 'server')).toBe(server);
  expect(cfProjectMatchesSide(project([file]), 'client')).toBe(client);
});

test('one file for the side is sufficient, and its name may name the side', () => {
  const onlyClient = { gameVersions: ['Client'] };
  // Id 9 belongs to no latest file, so this entry counts as a further file, and its name mentions
  // no side. With id 1 it would be dropped as a repetition of the client file.
  const older = { gameVersion: '1.20.1', fileId: 9, filename: 'maps-1.0.jar' };
  expect(cfProjectMatchesSide(project([onlyClient]), 'server')).toBe(false);
  expect(cfProjectMatchesSide(project([onlyClient], { latestFilesIndexes: [older] }), 'server')).toBe(true);
  // A repeated file changes nothing.
  expect(
    cfProjectMatchesSide(project([onlyClient], { latestFilesIndexes: [{ ...older, fileId: 1 }] }), 'server'),
  ).toBe(false);
});

test.each([
  [{ gameVersion: '1.20.1', loader: 'fabric' }, true],
  [{ gameVersion: '1.20.1', loader: 'quilt' }, true],
  // No single file supports both the version and the loader.
  [{ gameVersion: '1.20.1', loader: 'forge' }, false],
  [{ gameVersion: '1.19.2', loader: 'forge' }, true],
  [{ gameVersion: '1.18.2' }, false],
  [{ loader: 'neoforge' }, false],
  [{}, true],
])('a project matches %j: %s', (fit, isFitting) => {
  // Version and loader have to match within one file: 1.20.1 comes only with Fabric and 1.19.2
  // only with loader number 1, which the rows treat as Forge.
  const row = project([{ gameVersions: ['1.20.1', 'Fabric'] }], {
    latestFilesIndexes: [{ gameVersion: '1.19.2', fileId: 8, filename: 'a.jar', modLoader: 1 }],
  });
  expect(cfProjectFits(row, fit)).toBe(isFitting);
  expect(cfProjectFits(project([]), fit)).toBe(true);
  // This file covers every version in the table but names no loader, so it fails exactly when a
  // loader is asked for.
  const ofOldDays = project([{ gameVersions: ['1.20.1', '1.19.2', '1.18.2'] }]);
  expect(cfProjectFits(ofOldDays, fit)).toBe(!('loader' in fit));
});
