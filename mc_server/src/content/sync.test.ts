import { readdirSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, describe, expect, test, vi } from 'vitest';
import { modrinth } from '../../../sandbox/stand-ins/modrinth';
import { webApi } from '../../../sandbox/stand-ins/web-api';
import { zipOf } from '../../../sandbox/zip';
import { put, setStage, tree } from '../jars/testing/stage';
import { TestService } from '../testing/service';
import { syncRequiredMods, syncSelectedPlugins } from '.';

const catalogue = modrinth();
const curseForge = webApi();
const stage = setStage(catalogue, curseForge);

beforeEach(() => {
  vi.spyOn(Math, 'random').mockReturnValue(0); // the shortest wait before each retry
});

const names = (folder: string) => readdirSync(join(stage.serverDir, folder)).sort();
const FABRIC_API = 'fabric-api-0.116.7+1.21.1.jar';
const lantern = { type: 'mod', source: 'modrinth', versionId: 'LanternB', fileName: 'lantern.jar' };
const lanternUrl = () => `${catalogue.url}/data/Lantern1/versions/LanternB/lantern-lights-2.1.0.jar`;

/** Notes the jars of a folder in the ledger as this application has written them. */
function noteInLedger(folder: string, ...unnoted: string[]): void {
  const files = names(folder).filter((name) => !unnoted.includes(name));
  const lines = files.map((name) => {
    const { mtimeMs } = statSync(join(stage.serverDir, folder, name));
    return JSON.stringify({ relPath: `${folder}/${name}`, mtimeMs });
  });
  put(stage.serverDir, { 'vezorivarive/file-change-history.jsonl': lines.join('\n') });
}

describe('the mods of a server', () => {
  test.each([
    ['fabric', undefined, [FABRIC_API]],
    ['vanilla', undefined, []],
    ['vanilla', 'fabric', [FABRIC_API]],
    ['modpack', 'Quilt', ['qfapi-11.0.0-alpha.3_qsl-10.0.0-alpha.3_fapi-0.102.0_mc-1.21.1.jar']],
    ['forge', 'forge', []],
  ])('on %s (%s) begin with the library of its loader', async (serverType, loaderType, jars) => {
    put(stage.serverDir, { 'required-client-mods.json': '[]', 'mods/mine.jar': '' });
    const context = { serverType, loaderType, minecraftVersion: '1.21.1', rowsFrom: 'record' } as const;
    const result = { changed: jars.length > 0, installedCount: jars.length, removedCount: 0 };
    expect(await syncRequiredMods({ ...context, required_mods: [] })).toEqual(result);
    expect(names('mods')).toEqual([...jars, 'mine.jar'].sort());
    expect(names('.')).toEqual(['mods']);
    expect(await syncRequiredMods({ ...context, required_mods: [] })).toMatchObject({ changed: false });
  });

  test('get a newer library in the place of the older one, whatever that is called', async () => {
    const older = await zipOf({ 'fabric.mod.json': '{"id":"fabric-api","version":"0.1"}' });
    const another = await zipOf({ 'fabric.mod.json': '{"id":"lantern"}' });
    put(stage.serverDir, { 'mods/broken.jar': 'no archive' });
    writeFileSync(join(stage.serverDir, 'mods/api.jar'), older);
    writeFileSync(join(stage.serverDir, 'mods/lantern.jar'), another);
    const request = { serverType: 'fabric', minecraftVersion: '1.21.1', rowsFrom: 'record' } as const;
    catalogue.behave({ refuse: 503, route: 'GET /data/:project/versions/:id/:file' });
    await expect(syncRequiredMods(request)).rejects.toThrow('HTTP 503');
    expect(names('mods')).toEqual(['api.jar', 'broken.jar', 'lantern.jar']);
    catalogue.behave();
    await syncRequiredMods(request);
    expect(names('mods')).toEqual(['broken.jar', FABRIC_API, 'lantern.jar']);
  });

  test('are those of the list that the server runs, and are there once', async () => {
    put(stage.serverDir, { 'mods/THERE.jar': 'mine' });
    const told: string[] = [];
    const result = await syncRequiredMods({
      serverType: 'fabric',
      minecraftVersion: '1.21.1',
      required_mods: [
        lantern,
        { ...lantern, fileName: 'LANTERN.jar' },
        { ...lantern, fileName: 'there.jar' },
        { ...lantern, fileName: 'off.jar', enabled: false },
        { ...lantern, fileName: 'client.jar', modScope: 'Client' },
        { ...lantern, fileName: 'pack', type: 'modpack' },
        { ...lantern, fileName: 'custom.jar', source: 'custom', versionId: '1.0.0' },
        { ...lantern, fileName: 'unknown.jar', source: 'curseforge', versionId: 'x' },
        { type: 'mod', source: 'modrinth', id: 'p7dr8msh', fileName: 'there.jar' },
      ],
      rowsFrom: 'record',
      onProgress: (text) => told.push(text),
    });
    expect(result).toEqual({ changed: true, installedCount: 1, removedCount: 0 });
    expect(told[0]).toBe('Installing 1 required mod(s) into mods/');
    expect(names('mods')).toEqual(['THERE.jar', 'lantern.jar']);
  });

  test('named by a path of this computer are read for its own host alone', async () => {
    const fileUrl = join(put(stage.folder, { 'private.txt': 'secret' }), 'private.txt');
    const row = { type: 'mod', source: 'curseforge', fileID: '5100001', fileName: 'caves.jar', fileUrl };
    await syncRequiredMods({ required_mods: [row], rowsFrom: 'record' });
    expect(tree(stage.serverDir)['mods/caves.jar']).toContain('mods.toml');
    await syncRequiredMods({ required_mods: [{ ...row, fileName: 'local.jar' }], rowsFrom: 'request' });
    expect(tree(stage.serverDir)['mods/local.jar']).toBe('secret');
  });

  test.each([
    ['without a list', undefined, {}, 5],
    ['with an empty list', [], {}, 5],
    ['of a pack', [lantern], { skipStaleJarRemoval: true }, 5],
    ['that the list no longer names', [lantern], {}, 4],
  ])('%s go only when they are known to be ours', async (_, required_mods, more, left) => {
    put(stage.serverDir, {
      'mods/lantern.jar': '',
      'mods/stale.JAR': '',
      'mods/users.jar': '',
      'mods/vezorivarive-content-mod.jar': '',
      'mods/notes.txt': '',
    });
    noteInLedger('mods', 'users.jar');
    await syncRequiredMods({ required_mods, rowsFrom: 'record', ...more });
    expect(names('mods')).toHaveLength(left);
    expect(names('mods').includes('stale.JAR')).toBe(left === 5);
  });

  test('stay away while Modrinth does, if nobody else says where they are', async () => {
    catalogue.behave({ refuse: 503, route: 'GET /v2/project/:id/version' });
    const request = { serverType: 'fabric', minecraftVersion: '1.21.1', rowsFrom: 'record' } as const;
    await syncRequiredMods({ ...request, required_mods: [{ ...lantern, fileUrl: lanternUrl() }] });
    expect(names('mods')).toEqual(['lantern.jar']);
    catalogue.behave({ refuse: 503 });
    const unknown = { ...lantern, fileName: 'other.jar' };
    await expect(syncRequiredMods({ ...request, required_mods: [unknown] })).rejects.toThrow(/^503$/);
  });
});

describe('the plugins of a server', () => {
  const plugin = { projectId: 'Lantern1', name: 'Lantern', versionId: 'LanternB', fileName: 'lantern.jar' };

  test.each([
    ['no list', undefined, ['old.jar', 'users.jar']],
    ['an empty list', [], ['users.jar']],
    ['a list', [plugin, { ...plugin, fileName: 'off.jar', enabled: false }], ['lantern.jar', 'users.jar']],
    ['a list of unknown sources', [{ ...plugin, pluginSource: 'elsewhere' }], ['users.jar']],
  ])('follow %s', async (_, selectedPlugins, left) => {
    put(stage.serverDir, { 'plugins/old.jar': '', 'plugins/users.jar': '', 'selected-plugins.json': '[]' });
    noteInLedger('plugins', 'users.jar');
    const { changed } = await syncSelectedPlugins({ selectedPlugins, rowsFrom: 'record' });
    expect(names('plugins')).toEqual(left);
    expect(changed).toBe(selectedPlugins !== undefined);
    expect(names('.')).toEqual(['plugins', 'vezorivarive']);
  });

  test('are there when a Paper server is created', async () => {
    const service = await TestService.start(stage.serverDir);
    try {
      const request = { serverType: 'paper', minecraftVersion: '1.21.4', selectedPlugins: [plugin] };
      const { jobId } = (await service.post('/create', request)).body;
      const events = await fetch(`${service.url}/create/${jobId}/stream`, { headers: service.headers });
      const told = await events.text();
      expect(told).toContain('{"stage":"Installing 1 required plugin(s) into plugins/"}');
      expect(told).toContain('{"done":true}');
      expect(names('plugins')).toEqual(['lantern.jar']);
    } finally {
      await service.end('SIGKILL');
    }
  });
});
