import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, describe, expect, test, vi } from 'vitest';
import { fabric, forge } from '../../../sandbox/stand-ins/loaders';
import { modrinth } from '../../../sandbox/stand-ins/modrinth';
import { serverJar } from '../../../sandbox/stand-ins/server-jar';
import { webApi } from '../../../sandbox/stand-ins/web-api';
import { zipOf } from '../../../sandbox/zip';
import { put, setStage, tree } from '../jars/testing/stage';
import { create, createAndStart } from '../loaders/testing/creation';
import type { PrepareRequest } from '../newServer';
import { TestService } from '../testing/service';
import { prepareMrpack } from '.';

const catalogue = modrinth();
const curseForge = webApi();
const stage = setStage(catalogue, curseForge, fabric(), forge());
beforeEach(() => {
  vi.spyOn(Math, 'random').mockReturnValue(0); // the shortest wait before each retry
});

const inFolder = (path = '') => readdirSync(join(stage.serverDir, path)).sort();
const read = (path: string) => readFileSync(join(stage.serverDir, path), 'utf8');

async function pack(name: string, files: Record<string, string | Uint8Array | object>): Promise<string> {
  const path = join(stage.folder, name);
  const texts = Object.entries(files).map(([file, content]) => {
    const isText = typeof content === 'string' || content instanceof Uint8Array;
    return [file, isText ? content : JSON.stringify(content)];
  });
  writeFileSync(path, await zipOf(Object.fromEntries(texts)));
  return path;
}

describe('a server made of', () => {
  test('a pack of Modrinth starts', async () => {
    const stages = await createAndStart(stage.serverDir, {
      serverType: 'fabric',
      loaderType: 'fabric',
      minecraftVersion: '1.21.1',
      isModrinth: true,
      modpackVersionId: 'QuietV31',
    });
    expect(stages).toEqual([
      'Starting server preparation',
      'Creating directories',
      'Downloading: Quiet Valley 3.1.mrpack',
      'Downloaded: Quiet Valley 3.1.mrpack',
      'Extracting .mrpack file',
      'Downloading mods from Modrinth',
      'Downloading mods: fabric-api-0.116.7+1.21.1.jar',
      'Downloading mods: lantern-lights-2.1.0.jar',
      'Copying modpack files into server directory',
      'Installing fabric',
      'Preparation complete',
      'done',
    ]);
    expect(inFolder('mods')).toEqual(['fabric-api-0.116.7+1.21.1.jar', 'lantern-lights-2.1.0.jar']);
    expect(read('config/valley.toml')).toBe('quiet = true\n');
    expect(inFolder()).not.toContain('options.txt');
    expect(inFolder()).not.toContain('.quorl-modpack-prep');
  });

  const forgeServer = {
    serverType: 'forge',
    loaderType: 'forge',
    minecraftVersion: '1.20.1',
    isModrinth: false,
  };

  test('a server pack of CurseForge starts', async () => {
    await createAndStart(stage.serverDir, { ...forgeServer, modpackVersionId: '5200001' });
    expect(inFolder('mods')).toEqual(['deep-caves-1.4.0.jar']);
    expect(read('config/deepcaves.toml')).toBe('depth = 3\n');
  });

  test('a pack with a file that only browsers may fetch starts once the user has fetched it', async () => {
    const modpackPath = await pack('Gates.zip', {
      'manifest.json': {
        minecraft: { version: '1.20.1', modLoaders: [{ id: 'forge-47.2.0' }] },
        files: [
          { projectID: 1, fileID: 5_100_001 },
          { projectID: 2, fileID: '5100002', required: false },
        ],
      },
      'overrides/config/gates.toml': 'closed = true',
    });
    const request = { ...forgeServer, modpackPath };
    const service = await TestService.start(stage.serverDir);
    expect((await create(service, request)).at(-1)).toBe(
      'CF_REQUIRES_BROWSER_RESOLUTION: modpack files missing CDN URLs (fileIds=5100002)',
    );
    const place = put(join(stage.serverDir, '.quorl-modpack-prep/cf-browser-resolved'), {
      'gates.jar': 'gates',
    });
    curseForge.behave({ refuse: 502, times: 3 }); // one more failure, and the file stays
    expect((await create(service, request)).at(-1)).toBe('Batch file fetch failed: HTTP 502');
    await service.end();

    const resolvedCfModUrls = { 5100002: join(place, 'gates.jar') };
    const stages = await createAndStart(stage.serverDir, { ...request, resolvedCfModUrls });
    expect(stages).toContain('Parsed manifest: Gates — 2 mods (MC 1.20.1 forge)');
    expect(stages).toContain('[2/2] guarded-gates-0.9.jar');
    expect(inFolder('mods')).toEqual(['deep-caves-1.4.0.jar', 'guarded-gates-0.9.jar']);
    expect(read('config/gates.toml')).toBe('closed = true');
    expect(inFolder()).not.toContain('.quorl-modpack-prep');
  });

  test('a pack that lists what it holds starts with a loader of our own', async () => {
    const modpackPath = await pack('Listed.zip', {
      'Listed/manifest.json': { modloader: 'Fabric', files: ['mods/a.jar', 'start.sh'] },
      'Listed/mods/a.jar': 'a',
      'Listed/start.sh': 'exit 1',
      'Listed/fabric-server-launch.jar': 'of no use without the jar of the game',
    });
    const request = { serverType: 'fabric', loaderType: 'fabric', minecraftVersion: '1.21.1', modpackPath };
    await createAndStart(stage.serverDir, request);
    expect(inFolder()).toEqual(expect.arrayContaining(['server.jar', 'mods']));
    expect(inFolder()).not.toContain('start.sh');
  });

  test('a pack that installs itself starts by its own script, which the user has to approve', async () => {
    const modpackPath = await pack('Installer.zip', {
      'game.jar': await serverJar('of a pack'),
      'install & go.sh': `printf "Copying a\\nPress any key to continue"; read key
        mkdir mods; echo a > mods/a.jar
        echo 'java -jar game.jar nogui' > ServerStart.sh; echo 'sleep 60' > run.sh`,
    });
    const stages = await createAndStart(
      stage.serverDir,
      { serverType: 'modpack', modpackPath },
      { allowUnprotectedJava: true },
    );
    expect(stages).toContain('Running installer: install & go.sh');
    expect(read('start.sh')).toContain('java -jar game.jar');
  });
});
