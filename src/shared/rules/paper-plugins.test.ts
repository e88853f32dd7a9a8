/*
 * Checks which plugins count as Geyser or Floodgate, and how the three lists of a request become
 * one list of rows. The recognition matters for the merge, because recognised entries in the
 * selected plugins are replaced by the fixed rows. Each source names its fields differently, so
 * the big test also shows how they are mapped.
 */
import { expect, test } from 'vitest';
import type { PluginRow } from '../types/prepare-request';
import { buildPreparePluginRows, FIXED_GEYSER_PLUGIN_ROWS, isGeyserPlugin } from './paper-plugins';

// One matching slug, project id or file name is enough. A name matches when no letters remain
// after the known words are removed: the Fabric file leaves only digits, dots and hyphens, but
// "GeyserUtils.jar" leaves "Utils".
test.each<[plugin: PluginRow, isGeyser: boolean]>([
  [{ slug: 'Geyser' }, true],
  [{ slug: 'geyser-spigot' }, true],
  [{ projectId: 'floodgate' }, true],
  [{ projectId: 'x', fileName: 'Geyser-Spigot.jar' }, true],
  [{ projectId: 'x', fileName: 'geyser-fabric-Geyser-Fabric-2.4.3-b690.jar' }, true],
  [{ projectId: 'x', fileName: 'GeyserUtils.jar' }, false],
  [{ projectId: 'x', fileName: 'floodgate-skins-1.0.jar' }, false],
  [{ projectId: 'x', fileName: 'paper.jar' }, false],
])('%j is Geyser or Floodgate itself: %s', (plugin, isGeyser) => {
  expect(isGeyserPlugin(plugin)).toBe(isGeyser);
});

test('the plugins of a Paper server come from three lists without duplicate files, and Geyser from its own source', () => {
  // P1 occurs twice with file names that differ only in case. The key ignores case and the first
  // row wins, so the version id v1 is kept. P3 is dropped because it has no file name.
  const rows = buildPreparePluginRows('1.21', {
    selectedPlugins: [
      { projectId: 'geyser', fileName: 'Geyser-Spigot-2.4.jar' },
      {
        projectId: 'P1',
        name: 'Maps',
        versionId: 'v1',
        fileName: 'Maps.jar',
        gameVersion: '1.20',
        supportedMcVersions: ['1.20', '1.21'],
      },
      { pluginSource: 'curseforge', slug: 'floodgate', fileName: 'f.jar' },
    ],
    additionalMods: [
      { id: 'P1', fileName: 'MAPS.jar' },
      {
        id: 'P2',
        slug: ' ',
        name: 'Homes',
        fileName: 'homes.jar',
        fileUrl: ' https://example.org/h ',
        icon_url: 'i',
        supportedMcVersions: ['1.21.11', '1.21'],
      },
      { id: 'P3', name: 'Without a file' },
    ],
    curseForgeAdditionalMods: [
      {
        projectId: 7,
        modName: 'Shops',
        fileID: '12',
        fileName: 'shops.jar',
        mcVersion: '1.19',
        supportedMcVersions: ['1.19', '1.21'],
      },
    ],
  });
  const [geyser, floodgate] = FIXED_GEYSER_PLUGIN_ROWS;
  // The fixed rows follow the other selected plugins, but come before the additional mods. Homes
  // has no mcVersion and gets the server's 1.21, whereas Shops keeps its own 1.19. Fields that are
  // undefined in a row, such as sha512, are ignored by toEqual.
  expect(rows).toEqual([
    {
      pluginSource: 'modrinth',
      projectId: 'P1',
      slug: 'P1',
      name: 'Maps',
      versionId: 'v1',
      fileName: 'Maps.jar',
      gameVersion: '1.20',
      supportedMcVersions: ['1.20', '1.21'],
    },
    geyser,
    floodgate,
    {
      pluginSource: 'modrinth',
      projectId: 'P2',
      slug: 'P2',
      name: 'Homes',
      versionId: '',
      fileName: 'homes.jar',
      fileUrl: 'https://example.org/h',
      iconUrl: 'i',
      gameVersion: '1.21',
      supportedMcVersions: ['1.21.11', '1.21'],
    },
    {
      pluginSource: 'curseforge',
      projectId: '7',
      slug: '7',
      name: 'Shops',
      versionId: '12',
      fileName: 'shops.jar',
      gameVersion: '1.19',
      supportedMcVersions: ['1.19', '1.21'],
      fileID: 12,
    },
  ]);
});
