import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, test } from 'vitest';
import { put, setStage } from '../jars/testing/stage';
import { buildPreparePluginRows, FIXED_GEYSER_PLUGIN_ROWS, writeBasicFiles } from '.';

const stage = setStage();

describe('the basic files', () => {
  const text = (name: string) => readFileSync(join(stage.serverDir, name), 'utf8');

  test('hold what was asked, and no value adds a line', async () => {
    const worldSeed = 'seed\nenable-rcon=true\\';
    await writeBasicFiles(stage.serverDir, { port: 25570, worldSeed, worldType: 'flat', worldName: 'Alpha' });
    expect(text('server.properties')).toBe(
      `server-port=25570
level-seed=seed\\nenable-rcon=true\\\\
level-name=Alpha
level-type=flat
difficulty=normal
spawn-protection=0
view-distance=7
simulation-distance=7
motd=Hosted using vezorivarive.com :)
white-list=false
enforce-whitelist=false`,
    );
    expect(text('eula.txt')).toMatch(/^eula=true$/m);
  });

  test('have defaults, and spare the properties when told to', async () => {
    await writeBasicFiles(stage.serverDir, {});
    expect(text('server.properties')).toMatch(/^server-port=25565\nlevel-name=world\nlevel-type=default\n/);
    put(stage.serverDir, { 'server.properties': 'mine' });
    await writeBasicFiles(stage.serverDir, { skipServerProperties: true });
    expect(text('server.properties')).toBe('mine');
  });
});

test('the plugins of a Paper server come from three lists, each file once, Geyser from its own source', () => {
  const rows = buildPreparePluginRows('1.21', {
    selectedPlugins: [
      { projectId: 'geyser', fileName: 'Geyser-Spigot-2.4.jar' },
      { projectId: 'P1', name: 'Maps', versionId: 'v1', fileName: 'Maps.jar', gameVersion: '1.20' },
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
      },
      { id: 'P3', name: 'Without a file' },
    ],
    curseForgeAdditionalMods: [
      { projectId: 7, modName: 'Shops', fileID: '12', fileName: 'shops.jar', mcVersion: '1.19' },
    ],
  });
  const [geyser, floodgate] = FIXED_GEYSER_PLUGIN_ROWS;
  expect(rows).toEqual([
    {
      pluginSource: 'modrinth',
      projectId: 'P1',
      slug: 'P1',
      name: 'Maps',
      versionId: 'v1',
      fileName: 'Maps.jar',
      gameVersion: '1.20',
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
    },
    {
      pluginSource: 'curseforge',
      projectId: '7',
      slug: '7',
      name: 'Shops',
      versionId: '12',
      fileName: 'shops.jar',
      gameVersion: '1.19',
      fileID: 12,
    },
  ]);
});
