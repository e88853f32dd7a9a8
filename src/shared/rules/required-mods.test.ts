/*
 * Checks how a request for a new server becomes the rows of its required mods. Each case passes a
 * request with game version 1.21 to `requiredModsOf` and compares the whole list, so the order of
 * the rows counts too. The cases are a pack from each catalogue, a pack from a local file, and
 * single mods from both catalogues.
 */
import { describe, expect, test } from 'vitest';
import type { PrepareRequest } from '../types/prepare-request';
import { requiredModsOf } from './required-mods';

describe('the required mods of a new server', () => {
  // The fields that the pack rows of both catalogues share. `mcVersion` is the game version passed
  // to the call, as these requests name none.
  const ofPack = {
    type: 'modpack',
    id: 'P',
    projectId: 'P',
    name: 'Caves',
    fileName: 'Caves',
    mcVersion: '1.21',
  };

  // Numbers and padded texts are deliberate: 7 must become '7', ' 2 ' must become '2', and a blank
  // pack name must give way to the default name.
  test.each<[string, PrepareRequest, object[]]>([
    [
      'hold a pack of Modrinth',
      {
        isModrinth: true,
        modpackProjectId: 'P',
        modpackName: 'Caves',
        modpackVersionId: 'V',
        modpackVersionName: ' 2 ',
      },
      [{ ...ofPack, source: 'modrinth', versionId: 'V', modVersion: 'V', fileID: 'V', versionNumber: '2' }],
    ],
    [
      'hold a pack of CurseForge with its file for the players',
      {
        isModrinth: false,
        modpackProjectId: 'P',
        modpackName: 'Caves',
        modpackVersionId: 7,
        modpackClientFileId: '8',
      },
      [
        { ...ofPack, source: 'curseforge', versionId: '7', modVersion: '7', fileID: '7', modScope: 'server' },
        { ...ofPack, source: 'curseforge', versionId: '8', modVersion: '8', fileID: '8', modScope: 'client' },
      ],
    ],
    [
      'name a pack of this computer',
      { modpackPath: '/caves.zip', modpackName: ' ' },
      [
        {
          type: 'modpack',
          source: 'local',
          id: 'local-modpack',
          name: 'Imported modpack',
          fileName: 'Imported modpack',
          projectId: '',
          mcVersion: '1.21',
        },
      ],
    ],
    [
      'hold the mods of both catalogues',
      {
        additionalMods: [
          { id: 'M', projectId: 'M', name: 'Maps', versionId: 'v', fileName: 'maps.jar', fileUrl: ' u ' },
        ],
        curseForgeAdditionalMods: [
          { projectId: 5, modName: 'Floodgate', fileName: 'f.jar', mcVersion: '1.20', loader: 'forge' },
        ],
      },
      [
        {
          type: 'mod',
          source: 'modrinth',
          id: 'M',
          projectId: 'M',
          name: 'Maps',
          versionId: 'v',
          modVersion: 'v',
          fileName: 'maps.jar',
          fileUrl: 'u',
          mcVersion: '1.21',
        },
        {
          type: 'mod',
          source: 'curseforge',
          id: '5',
          projectId: '5',
          name: 'Floodgate',
          modVersion: '',
          fileName: 'f.jar',
          mcVersion: '1.20',
          loader: 'forge',
          modScope: 'server',
        },
      ],
    ],
  ])('%s', (_name, request, rows) => {
    // `toEqual` ignores properties that are undefined, so the expected rows can leave out fields
    // such as `icon_url` or `loader`.
    expect(requiredModsOf('1.21', request)).toEqual(rows);
  });
});
