/*
 * Starts and restarts servers while the catalogue refuses or delays their mods and plugins, and
 * checks the answer, the files on disk and the statuses sent to the page. The tests share one
 * setup and one catalogue, and each adds servers under names of its own. What `catalogue.behave`
 * sets stays in force until the next call, so a test that depends on refusals or delays sets them
 * before its start.
 */
import { once } from 'node:events';
import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:net';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { canMount, smallDisk } from '#node/testing/small-disk';
import type { StoredServer } from '#shared/types/server-record';
import { freePort } from '../../../sandbox/free-port';
import { connectivity } from '../../../sandbox/stand-ins/connectivity';
import { modrinth } from '../../../sandbox/stand-ins/modrinth';
import { setUpServers } from '../services/servers/running/testing/setup';

vi.setConfig({ testTimeout: 120_000 });

const [catalogue, probes] = [modrinth(), connectivity()];
let setup: Awaited<ReturnType<typeof setUpServers>>;
beforeAll(async () => {
  setup = await setUpServers(catalogue, probes);
});
afterAll(() => setup.leave());

it('loads a world only when all required mods are installed', async () => {
  const row = { type: 'mod', source: 'modrinth', id: 'Lantern1', name: 'Lantern Lights' };
  const required_mods = [{ ...row, versionId: 'LanternB', fileName: 'lantern.jar' }];
  const folder = await setup.addServer('modded', { required_mods });
  const { startExistingServer } = setup.runtime;

  // A service that is down for now (503) and a file that is gone (404) must both stop the start.
  for (const status of [503, 404]) {
    catalogue.behave({ refuse: status });
    expect(await startExistingServer('modded')).toMatchObject({
      success: false,
      failure: { code: 'requiredModsMissing', values: { server: 'modded', mods: 'Lantern Lights' } },
    });
    // The missing folder shows that the game did not get as far as creating a world without its
    // mods.
    expect(existsSync(join(folder, 'world'))).toBe(false);
  }

  catalogue.behave();
  expect(await startExistingServer('modded')).toEqual({ success: true });
  expect(existsSync(join(folder, 'mods/lantern.jar'))).toBe(true);
  expect(setup.runtime.getLogCacheForServer('modded').join('\n')).toContain('Installing 1 required mod(s)');
});

it.runIf(canMount)('names a full disk as the reason for missing mods', async () => {
  const row = { type: 'mod', source: 'modrinth', id: 'Lantern1', name: 'Lantern Lights' };
  const required_mods = [{ ...row, versionId: 'LanternB', fileName: 'lantern.jar' }];
  const folder = await setup.addServer('full', { required_mods });
  // `using` releases the disk at the end of the test, even if an expectation fails. The file below
  // takes 64 * 1024 = 65,536 bytes, the whole disk, so nothing is left for the download.
  using _mounted = smallDisk(join(folder, '.vezorivarive'), '64k');
  writeFileSync(join(folder, '.vezorivarive', 'left'), Buffer.alloc(64 * 1024));
  expect(await setup.runtime.startExistingServer('full')).toMatchObject({
    success: false,
    failure: { code: 'diskFull' },
  });
});

it('restarts without the mods that were missing already, and keeps running if another one is missing', async () => {
  const { startExistingServer, restartExistingServer, restartScheduled } = setup.runtime;
  const row = { type: 'mod', source: 'modrinth', versionId: 'LanternB' };
  const gone = { ...row, id: 'Lantern1', name: 'Lantern Lights', fileName: 'lantern.jar' };
  const other = { ...row, id: 'Caves1', name: 'Caves', fileName: 'caves.jar' };
  const taken = await freePort();
  // Occupies the port in the server's settings, so that the first successful start has to move to
  // another one.
  const stranger = createServer().listen(taken);
  await once(stranger, 'listening');
  await setup.addServer('nightly', { required_mods: [gone] }, { properties: { 'server-port': taken } });
  // Leaves out `success` and the server's name, since the expectations compare only the listed
  // fields. The mods must match exactly, so a second name in the text would fail.
  const refused = (mods: string) => ({ failure: { code: 'requiredModsMissing', values: { mods } } });

  catalogue.behave({ refuse: 404 });
  expect(await startExistingServer('nightly')).toMatchObject(refused('Lantern Lights'));
  // The first start has moved the port, and the players still have to know.
  expect(await startExistingServer('nightly', { withoutMissingMods: true })).toMatchObject({
    success: true,
    warnings: [{ code: 'portMoved', values: { taken } }],
  });
  // The port is free again. The exact comparison below also proves that the restart carries no
  // warnings, and that a mod missing since the last start does not hold it up, even without
  // `withoutMissingMods`.
  stranger.close();
  expect(await restartScheduled('nightly')).toEqual({ success: true });

  // "Lantern Lights" was already missing when the server started, "Caves" is new. Only the new one
  // may be named as the reason for the refusal.
  await setup.list.updateServerInList('nightly', { required_mods: [gone, other] });
  // The number of statuses so far. If it is unchanged after both refusals, the running server was
  // not stopped first and then found unable to start.
  const told = setup.page.statuses('nightly').length;
  expect(await restartScheduled('nightly')).toMatchObject(refused('Caves'));
  expect(await restartExistingServer('nightly')).toMatchObject(refused('Caves'));
  expect(setup.page.statuses('nightly')).toHaveLength(told);
  const restart = { serverId: 'nightly', withoutMissingMods: true };
  // With consent to go without the missing mods, the same restart goes through and adds exactly
  // one round of statuses.
  expect(await setup.page.ask('restart-existing-server', restart)).toEqual({ success: true });
  expect(setup.page.statuses('nightly').slice(told)).toEqual(['stopping', 'starting', 'online']);
});

it('loads a world that was opened with the content mod only with that mod', async () => {
  const fields = { serverType: 'fabric', version: '1.21.1', vezorivariveContentEnabled: true } as const;
  const folder = await setup.addServer('content', fields);
  mkdirSync(join(folder, 'vezorivarive'));
  // Written by hand in place of an earlier start with the content mod, so the server has this file
  // but no world yet.
  writeFileSync(join(folder, 'vezorivarive/content-mod.json'), '{}');
  catalogue.behave({ refuse: 503 });
  const { startExistingServer } = setup.runtime;
  expect(await startExistingServer('content')).toMatchObject({
    success: false,
    failure: { code: 'contentModNeeded', values: { server: 'content' } },
  });
  expect(existsSync(join(folder, 'world'))).toBe(false);
  catalogue.behave();
  expect(await startExistingServer('content')).toEqual({ success: true });
  expect(existsSync(join(folder, 'mods/vezorivarive-content-mod.jar'))).toBe(true);
});

it.each(['paper', 'fabric'] as const)(
  'runs no content on %s that was removed during the start',
  async (serverType) => {
    // Paper keeps its content in `plugins` and lists it under `selectedPlugins`, Fabric uses
    // `mods` and `required_mods`. The test is otherwise the same for both.
    const [folderName, field] =
      serverType === 'paper'
        ? (['plugins', 'selectedPlugins'] as const)
        : (['mods', 'required_mods'] as const);
    // Carries the keys of both lists, such as `source` and `pluginSource`, so one row fits either
    // field. That mixture is why the record needs a cast below.
    const row = {
      type: 'mod',
      source: 'modrinth',
      pluginSource: 'modrinth',
      projectId: 'Lantern1',
      name: 'Lantern',
    };
    const rows = [
      { ...row, id: 'Lantern1', slug: 'lantern', versionId: 'LanternB', fileName: 'lantern.jar' },
    ];
    const folder = await setup.addServer(`removed-${serverType}`, {
      serverType,
      version: '1.21.1',
      [field]: rows,
    } as unknown as Partial<StoredServer>);
    const version = 'GET /v2/version/:id';
    // Forgets the requests of earlier tests, which would otherwise end the wait below before this
    // start has asked for anything.
    catalogue.requests.length = 0;
    // The delay of 1.5 seconds keeps the start waiting for its version details while the list is
    // emptied.
    catalogue.behave({ delayMs: 1500, route: version });
    // Not awaited yet, because the list has to change while the start is under way.
    const started = setup.runtime.startExistingServer(`removed-${serverType}`);
    await vi.waitFor(
      () => expect(catalogue.requests.some(({ path }) => path.includes('/v2/version/'))).toBe(true),
      60_000,
    );
    await setup.list.updateServerInList(`removed-${serverType}`, { [field]: [] });
    expect(await started).toMatchObject({ success: true });
    expect(existsSync(join(folder, folderName, 'lantern.jar'))).toBe(false);
    // The file was fetched although the row was gone. Without this check, the test would also pass
    // if the removal had come before any download, and would prove nothing about a late one.
    expect(catalogue.requests.some(({ path }) => path.startsWith('/data/Lantern1/'))).toBe(true);
  },
);

it('starts a server without a missing plugin, and names the plugin', async () => {
  const row = { pluginSource: 'modrinth', projectId: 'Lantern1', slug: 'worlds', name: 'Worlds' } as const;
  const selectedPlugins = [{ ...row, versionId: 'LanternB', fileName: 'worlds.jar' }];
  await setup.addServer('plug', { serverType: 'paper', selectedPlugins });
  // The same refusal that stops a server with required mods only leads to a warning here, because
  // the plugin is left out and the start goes on.
  catalogue.behave({ refuse: 503 });
  expect(await setup.runtime.startExistingServer('plug')).toEqual({
    success: true,
    warnings: [{ code: 'pluginsMissing', values: { server: 'plug', plugins: 'Worlds' } }],
  });
});
