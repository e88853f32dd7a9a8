/*
 * Creates real servers and disturbs the creation at each of its steps: by a failure, a
 * cancellation or the end of the process. One undisturbed creation first records what a complete
 * server looks like, and the disturbed ones must end either equal to it or without traces. The
 * tests step in through the shared hook setup.steps.before, which is called with the step and the
 * request. Since several creations run side by side, the hook tells them apart by server id.
 */
import { once } from 'node:events';
import { copyFileSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { extname, join } from 'node:path';
import { afterAll, afterEach, beforeAll, expect, it, vi } from 'vitest';
import { gameRunningIn } from '#node/game-process';
import type { StoredServer } from '#shared/types/server-record';
import type { WizardConfig } from '#shared/types/wizard-config';
import { zipOf } from '../../../sandbox/zip';
import { setUpCreations } from '../services/servers/creation/testing/setup';
import { createServer } from './create-server';

// Real processes are slow on a busy machine.
vi.setConfig({ testTimeout: 600_000, hookTimeout: 120_000 });

let setup: Awaited<ReturnType<typeof setUpCreations>>;
let config: Partial<WizardConfig>;
/** What a creation without any trouble leaves. */
let complete: ReturnType<typeof stateOf>;

beforeAll(async () => {
  setup = await setUpCreations();
  // The index lists no files to download; the pack's only mod comes from its overrides.
  const index = { dependencies: { minecraft: '1.21.1', 'fabric-loader': '0.17.3' }, files: [] };
  const pack = { 'modrinth.index.json': JSON.stringify(index), 'overrides/mods/lamps.jar': 'lamps' };
  const modpackPath = setup.place('Lamps.mrpack');
  writeFileSync(modpackPath, await zipOf(pack));
  const ownJar = setup.place('mine.jar');
  writeFileSync(ownJar, await zipOf({ 'fabric.mod.json': JSON.stringify({ id: 'mine' }) }));
  config = {
    ...{ serverType: 'fabric', isModpack: true, loaderType: 'fabric', isModrinth: true, modpackPath },
    ...{
      modpackName: 'Lamps',
      customJarFiles: [{ name: 'mine.jar', filePath: ownJar }],
      gamemode: 'creative',
    },
  };
  expect(await setup.create(setup.request('undisturbed', config))).toMatchObject({ success: true });
  // The list of mods can still be incomplete when the creation returns. The record is taken only
  // once both are there, the pack's lamps.jar and the user's mine.jar, or every later comparison
  // would use a shorter list.
  await vi.waitFor(() => expect(stateOf('undisturbed').mods).toHaveLength(2), 10_000);
  complete = stateOf('undisturbed');
});
afterEach(() => {
  // The hook is shared by all tests, so one left behind would disturb the creations of the next
  // test.
  setup.steps.before = undefined;
});
afterAll(() => setup.leave());

/** Written later. Without the list of prepared files, a shared world only uploads more than it has to. */
const NOT_COMPARED = /^(?:logs|world|vezorivarive)\b/;
/** Differs between servers that are equal for the user. */
const OWN_SETTING = /^(?:server-port|query\.port|rcon|management|motd|#)/;

/** What the user has of a server in this folder. */
function stateOf(name: string, userData = setup.place('user-data')) {
  const folder = setup.place('servers', name);
  const servers: readonly StoredServer[] = JSON.parse(readFileSync(join(userData, 'servers.json'), 'utf8'));
  // Found by folder and not by id, because a server's id can differ from its folder name, as with
  // 'changed-again' in 'changed'. A second record for the same folder would add an entry and break
  // the equality.
  const records = servers.filter(({ serverPath }) => serverPath === folder);
  const paths = readdirSync(folder, { recursive: true }).map(String);
  const settings = readFileSync(join(folder, 'server.properties'), 'utf8').split('\n');
  // Files and settings are sorted, so their order on disk does not count. The filter drops
  // "world/level.dat" but keeps "world_nether", as there is no word boundary before an underscore.
  return {
    files: paths.filter((path) => !NOT_COMPARED.test(path)).sort(),
    settings: settings.filter((line) => !OWN_SETTING.test(line)).sort(),
    records: records.map(({ version, playedVersion, javaPath, ram }) => ({
      version,
      playedVersion,
      javaPath,
      ram,
    })),
    mods: records.flatMap(({ required_mods = [] }) => required_mods.map((mod) => mod.name)),
  };
}

/**
 * The position serves as a short id for server names, such as "failed-3" for the fourth step.
 */
const STEPS = createServer.map(({ name }, index) => ({ name, id: `${index}` }));
const LISTED = STEPS.findIndex(({ name }) => name === 'add to server list');

/** Does the work for each step of a creation, a few at a time. */
async function forEachStep(work: (step: string, id: string) => Promise<void>): Promise<void> {
  const left = [...STEPS];
  const worker = async () => {
    // The four workers take from one list. Taking a step is synchronous, so no two workers get the
    // same one.
    for (let step = left.shift(); step; step = left.shift()) {
      const { name } = step;
      await work(name, step.id).catch((cause) => {
        throw new Error(`At the step "${name}": ${cause.message}`, { cause });
      });
    }
  };
  await Promise.all(Array.from({ length: 4 }, worker));
}

const stop = (id: string) => setup.runtime.stopExistingServer(id, { force: true, waitForFullState: true });

it('"Try Again" leads to a complete server after a failure of any step', async () => {
  // Maps each server id to the step at which its creation has to fail.
  const failing = new Map(STEPS.map(({ name, id }) => [`failed-${id}`, name]));
  setup.steps.before = (step, { server: { id } }) => {
    if (failing.get(id) !== step) return;
    // Removed before the throw, so that the second attempt with the same id gets past this step.
    failing.delete(id);
    throw new Error(`No ${step}`);
  };
  await forEachStep(async (_step, number) => {
    const id = `failed-${number}`;
    const request = setup.request(id, config);
    const first = await setup.create(request);
    // A failure at some steps may still end in success; if the creation does fail, it must clean
    // up before it returns.
    if (!first.success) expect(await setup.traces(id)).toEqual([]);
    const end = first.success ? first : await setup.create(request);
    expect(end).toMatchObject({ success: true });
    // A success with warnings may lack something, so it is not compared with the complete server.
    const isToldWhatIsMissing = end.success && end.value.warnings.length > 0;
    await setup.runtime.startWatchers(id); // as the next start of the application does
    if (!isToldWhatIsMissing) await vi.waitFor(() => expect(stateOf(id)).toEqual(complete), 10_000);
    await stop(id);
  });
});

it('a creation that is cancelled at any step leaves nothing, or a complete server', async () => {
  const cancelling = new Map(STEPS.map(({ name, id }) => [`cancelled-${id}`, name]));
  const cancelled = new Map<string, Promise<{ readonly isKept: boolean }>>();
  setup.steps.before = (step, { server: { id } }) => {
    // The promise is stored and not awaited, so the step goes on while the cancellation is under
    // way.
    if (cancelling.get(id) === step) cancelled.set(id, setup.cancel(id));
  };
  await forEachStep(async (step, number) => {
    const id = `cancelled-${number}`;
    const request = setup.request(id, config);
    const { success } = await setup.create(request);
    // Both answers must agree: the server is kept exactly if the creation reports success. If the
    // hook never cancelled, there is no entry and this fails.
    expect(await cancelled.get(id)).toMatchObject({ isKept: success });
    if (!success) return expect(await setup.traces(id)).toEqual([]);
    // A server may be kept only if the cancellation came at the step that lists it, or later. If
    // that step had position 7, a cancellation at 6 would have to leave nothing.
    expect(STEPS.findIndex(({ name }) => name === step)).toBeGreaterThanOrEqual(LISTED);
    await vi.waitFor(() => expect(stateOf(id)).toEqual(complete), 10_000);
    await stop(id);
  });
});

it("needs the user's files only at its beginning", async () => {
  const copyOf = (path = '') => {
    // Keeps the extension: "mine.jar" becomes "mine to delete.jar".
    const copy = `${path.replace(/\.\w+$/, '')} to delete${extname(path)}`;
    copyFileSync(path, copy);
    return copy;
  };
  const modpackPath = copyOf(config.modpackPath);
  // Only the path changes. The jar keeps its name, so the result can still equal the complete
  // server.
  const customJarFiles = (config.customJarFiles ?? []).map((jar) => ({
    ...jar,
    filePath: copyOf(jar.filePath),
  }));
  setup.steps.before = (step) => {
    // The files vanish just before this step, so only the steps ahead of it can read them.
    if (step !== 'choose game version') return;
    for (const path of [modpackPath, ...customJarFiles.map(({ filePath }) => filePath)]) rmSync(path);
  };
  const request = setup.request('tidied', { ...config, modpackPath, customJarFiles });
  expect(await setup.create(request)).toMatchObject({ success: true });
  await vi.waitFor(() => expect(stateOf('tidied')).toEqual(complete), 10_000);
  await stop('tidied');
});

it('a new creation can use the folder of a cancelled one at once', async () => {
  const request = setup.request('changed', config);
  const changed = new Promise((resolve) => {
    setup.steps.before = (step, { server: { id } }) => {
      // The second creation passes through the same hook, so the check of the id keeps it from
      // being cancelled as well.
      if (id !== 'changed' || step !== 'write settings') return;
      void setup.cancel(id);
      // Starts without waiting for the cancellation. The request is the same except for the id, so
      // both creations use the folder 'changed'. The outer promise settles with the result of this
      // second creation.
      resolve(setup.create({ ...request, serverId: 'changed-again' }));
    };
  });
  expect(await setup.create(request)).toMatchObject({ success: false });
  expect(await changed).toMatchObject({ success: true });
  expect(stateOf('changed')).toEqual(complete);
  await stop('changed-again');
});

it('after an end of the host at any step, its next start removes the rest or completes the server', async () => {
  await forEachStep(async (step, number) => {
    const id = `ended-${number}`;
    const request = setup.request(id, config);
    // Each step has its own user data, and both processes of a step share it, so the next start
    // finds what the ended one left.
    const itsUserData = setup.place(`user-data-${number}`);
    const ended = await setup.createElsewhere(request, { task: step, itsUserData });
    // No exit code but a signal: the process was killed and had no chance to clean up.
    expect(await once(ended, 'exit')).toEqual([null, 'SIGKILL']);
    const next = await setup.createElsewhere(request, { task: 'next start', itsUserData });
    // Reads until the output closes, so the next start has said everything before it is judged.
    const output = (await next.stdout.toArray()).join('');
    if (output.includes('{"isListed":false}')) return expect(await setup.traces(id)).toEqual([]);
    expect(output).toContain('{"isListed":true,"success":true}');
    expect(stateOf(id, itsUserData)).toEqual(complete);
    expect(await gameRunningIn(setup.place('servers', id))).toBeUndefined();
  });
});
