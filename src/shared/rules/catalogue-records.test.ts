/*
 * Checks how catalogue files are read, matched to a server and chosen. Most cases build a sparse
 * CurseForge record and send it through both conversion steps, so they also cover the defaults for
 * missing fields. The tables pair tags, file names and server settings with the expected answer,
 * above all where a file names no loader or no game version.
 */
import { expect, test } from 'vitest';
import type { CfFileRecord } from '../types/contract/content/curseforge';
import {
  catalogueVersion,
  cfLoadersOf,
  chooseFile,
  fileOfCurseForge,
  fits,
  mapCfApiFileRowToLatestFile,
} from './catalogue-records';

const fileOf = (record: Partial<CfFileRecord>) =>
  fileOfCurseForge(mapCfApiFileRowToLatestFile({ id: 1, fileName: 'a.jar', ...record }));

test.each([
  ['1.21.0', '1.21'],
  ['26.1.0', '26.1'],
  ['1.20.10', '1.20.10'],
  [undefined, ''],
])('catalogues call %s %s', (version, name) => {
  expect(catalogueVersion(version)).toBe(name);
});

// Tags win over the file name, so "a-quilt.jar" does not add Quilt. The name "lamp-neoforge-1.jar"
// also contains "forge" but counts for NeoForge alone.
test.each([
  [['1.20.1', 'NeoForge', 'Server'], 'a.jar', ['neoforge']],
  [['Minecraft Forge', 'Fabric'], 'a-quilt.jar', ['forge', 'fabric']],
  [['1.20.1', 'Client'], 'lamp-neoforge-1.jar', ['neoforge']],
  [[], 'lamp-forge-fabric.jar', ['forge', 'fabric']],
  [['1.20.1'], 'lamp.jar', []],
])('a file with the tags %j named %s is for %j', (gameVersions, fileName, loaders) => {
  expect(cfLoadersOf({ gameVersions, fileName })).toEqual(loaders);
});

// Matching has a direction: a file for 1.20.4 fits a server on 1.20, but one for 1.20 does not fit
// 1.20.1. Without a loader tag, a file fits Paper, and Forge only for old versions such as 1.12.2.
test.each([
  [['1.20.4'], '1.20', undefined, true],
  [['1.20'], '1.20.1', undefined, false],
  [['1.20.2', '1.20.1'], '1.20.1', undefined, true],
  [['1.21'], '1.21.0', undefined, true],
  [['Server'], '1.20.1', undefined, true],
  [['1.20.1'], '1.20.1', 'fabric', false],
  [['1.20.1'], '1.20.1', 'paper', true],
  [['1.20.1', 'Fabric'], '1.20.1', 'quilt', true],
  [['1.20.1', 'Fabric'], '1.20.1', 'forge', false],
  [['1.20.1', 'Fabric'], '', 'ANY', true],
  [['1.20.1'], '1.20.1', 'forge', false],
  [['1.12.2'], '1.12.2', 'forge', true],
  [['1.12.2'], '1.12.2', 'fabric', false],
  [['1.12.2', 'Fabric'], '1.12.2', 'forge', false],
])('a file for %j on %s with %s: %s', (gameVersions, gameVersion, loader, does) => {
  expect(fits(fileOf({ gameVersions }), { gameVersion, loader })).toBe(does);
});

// With a fixed version, 1.20.1 no longer fits 1.20. A file or a server without a version still
// fits.
test.each([
  [['1.20.1'], '1.20', false],
  [['1.20'], '1.20', true],
  [['1.21'], '1.21.0', true],
  [['1.21'], '1.21.4', false],
  [['Server'], '1.20', true],
  [['1.20.1'], '', true],
])('a file for %j on a server with the fixed version %j: %s', (gameVersions, gameVersion, does) => {
  expect(fits(fileOf({ gameVersions }), { gameVersion, isExact: true })).toBe(does);
});

test("the newest release is chosen by its time, independent of the time's format", () => {
  // Files 2 and 3 have the same time in different notation, so the 9 downloads decide against 5.
  // File 4 is newer but a beta, and the unreadable date of file 5 counts as the oldest.
  const files = [
    fileOf({ id: 1, fileDate: '2019-05-01T10:00:00.123Z' }),
    fileOf({ id: 2, fileDate: '2024-05-01T10:00:00Z', downloadCount: 5 }),
    fileOf({ id: 3, fileDate: '2024-05-01T10:00:00.0Z', downloadCount: 9 }),
    fileOf({ id: 4, fileDate: '2025-01-01T10:00:00Z', releaseType: 2 }),
    fileOf({ id: 5, fileDate: 'never' }),
  ];
  expect(chooseFile(files, {})?.versionId).toBe('3');
  // A beta is taken when there is no release.
  expect(chooseFile([files[3] ?? fileOf({})], {})?.versionId).toBe('4');
  expect(chooseFile([], {})).toBeUndefined();
});

test('a file for Quilt is preferred to a newer one for Fabric', () => {
  const files = [
    fileOf({ id: 1, gameVersions: ['Quilt'], fileDate: '2024-01-01T00:00:00Z' }),
    fileOf({ id: 2, gameVersions: ['Fabric'], fileDate: '2025-01-01T00:00:00Z' }),
  ];
  expect(chooseFile(files, { loader: 'quilt' })?.versionId).toBe('1');
  // With the Quilt file gone, the Fabric file is accepted.
  expect(chooseFile(files.slice(1), { loader: 'quilt' })?.versionId).toBe('2');
});
