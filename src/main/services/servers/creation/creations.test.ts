import { once } from 'node:events';
import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:net';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, expect, it, onTestFinished, vi } from 'vitest';
import { canMount, smallDisk } from '#node/testing/small-disk';
import type { WizardConfig } from '#shared/types/wizard-config';
import { javaWorldFiles, putFiles } from '../../../../../sandbox/worlds';
import { zipOf } from '../../../../../sandbox/zip';
import { setUpCreations } from './testing/setup';

// Real processes are slow on a busy machine.
vi.setConfig({ testTimeout: 120_000 });

let setup: Awaited<ReturnType<typeof setUpCreations>>;
beforeAll(async () => {
  setup = await setUpCreations();
});
// Calling `behave` without options ends delays and refusals, which would otherwise spoil the
// following tests.
afterEach(() => {
  for (const standIn of Object.values(setup.outside)) standIn.behave();
});
afterAll(() => setup.leave());

const SERVER_JAR = 'GET /v1/objects/:id/server.jar';

/**
 * Two jars of the user get this same file name in the first test, which makes three different mods
 * with one name.
 */
const LANTERN = { id: 'Lantern1', name: 'Lantern Lights', versionId: 'LanternB', fileName: 'lantern.jar' };
const VIA_VERSION = {
  pluginSource: 'modrinth',
  projectId: 'P1OZGk5p',
  slug: 'viaversion',
  versionId: 'ViaVer56',
  name: 'ViaVersion',
  fileName: 'ViaVersion-5.6.0.jar',
} as const;
const PACK = { serverType: 'fabric', isModpack: true, loaderType: 'fabric', modpackName: 'Caves' } as const;
/**
 * The list of files is empty, so `lamps.jar` can only come from the overrides.
 */
const MRPACK = {
  'modrinth.index.json': JSON.stringify({
    dependencies: { minecraft: '1.21.1', 'fabric-loader': '0.17.3' },
    files: [],
  }),
  'overrides/mods/lamps.jar': 'lamps',
};
/**
 * Everything lies in a folder `Caves`, which must not appear in the server: `Caves/mods/caves.jar`
 * becomes `mods/caves.jar`.
 */
const SERVER_PACK = {
  'Caves/manifest.json': JSON.stringify({ modloader: 'Fabric', files: ['mods/caves.jar'] }),
  'Caves/mods/caves.jar': 'caves',
  'Caves/server.properties': 'motd=Mind the bats\n',
};

/** Creates a file of the user. */
async function own(name: string, files: Readonly<Record<string, string>>): Promise<string> {
  const path = setup.place(name);
  writeFileSync(path, await zipOf(files));
  return path;
}

/**
 * Sorted, because the order in which a directory lists its files is not guaranteed.
 */
const contentOf = (id: string) => readdirSync(setup.place('servers', id, 'mods')).sort();
/**
 * The lookbehind leaves only the paths in the result. `match` returns null, not an empty list,
 * when no path is recorded, and the check of the server pack relies on this.
 */
const preparedFilesOf = (id: string) =>
  readFileSync(setup.place('servers', id, 'vezorivarive/file-change-history.jsonl'), 'utf8').match(
    /(?<="relPath":")[^"]+/g,
  );
const propertiesOf = (id: string) => readFileSync(setup.place('servers', id, 'server.properties'), 'utf8');

it('creates servers of many types at the same time, each running, listed and with its own port', async () => {
  // The keys serve as server ids and thus as folder names. Their order also links each entry of
  // `results` and `ports` to its server.
  const configs: Record<string, Partial<WizardConfig>> = {
    vanilla: { javaPath: 'jdk-21', javaMajorVersion: 21, gamemode: 'creative', worldSeed: '42' },
    paper: {
      serverType: 'paper',
      selectedMinecraftVersion: '1.21.4',
      selectedPaperBuild: 231,
      selectedPlugins: [VIA_VERSION],
      customJarFiles: [
        { name: 'Via-5.jar', filePath: await own('Via-5.jar', { 'plugin.yml': 'name: ViaVersion' }) },
      ],
    },
    fabric: {
      serverType: 'fabric',
      selectedFabricLoaderVersion: '0.17.3',
      selectedFabricInstallerVersion: '1.0.3',
      importedWorld: true,
      worldName: 'Hard Times',
      worldPath: putFiles(
        setup.place('Hard Times'),
        javaWorldFiles({ gameType: 2, difficulty: 3, hardcore: true }),
      ),
      gamemode: 'survival', // the wizard's default
    },
    quilt: {
      serverType: 'quilt',
      additionalMods: [LANTERN],
      customJarFiles: await Promise.all(
        ['lamps', 'gears'].map(async (id) => ({
          name: LANTERN.fileName,
          filePath: await own(`${id}.jar`, { 'fabric.mod.json': JSON.stringify({ id }) }),
        })),
      ),
    },
    forge: { serverType: 'forge', selectedForgeLoaderVersion: '1.21.1-52.1.10' },
    neoforge: { serverType: 'neoforge', selectedNeoForgeLoaderVersion: '21.1.77' },
    bedrock: { serverType: 'bedrock', selectedMinecraftVersion: undefined },
    mrpack: { ...PACK, isModrinth: true, modpackPath: await own('Quiet Valley.mrpack', MRPACK) },
    'server-pack': {
      ...PACK,
      modpackPath: await own('Caves.zip', SERVER_PACK),
      customJarFiles: [{ name: 'mine.jar', filePath: await own('mine.jar', {}) }],
    },
  };
  // All creations run at once, so that they compete for ports.
  const results = await Promise.all(
    Object.entries(configs).map(([id, config]) => setup.create(setup.request(id, config))),
  );
  // Compares messages instead of flags, so that a failing run shows why a creation failed.
  expect(results.flatMap((result) => (result.success ? [] : result.error.message))).toEqual([]);
  const ports = results.map((result) => result.success && result.value.alignedListenPort);
  // Nine servers need nine different values; a port given out twice would make the set smaller.
  expect(new Set(ports).size).toBe(Object.keys(configs).length);
  for (const [index, id] of Object.keys(configs).entries()) {
    expect(propertiesOf(id)).toContain(`server-port=${ports[index]}\n`);
    expect(existsSync(setup.place('servers', id, 'server-icon.png'))).toBe(true);
    expect(setup.runtime.getCachedServerStatus(id)).toMatchObject({ status: 'online' });
    // Polled, because the note may still exist for a moment after the creation has reported
    // success.
    await expect.poll(() => setup.traces(id)).toEqual(['folder', 'record', 'process']);
  }
  // `[\s\S]*` spans the lines between the two settings, so the seed has to stand before the game
  // mode in the file.
  expect(propertiesOf('vanilla')).toMatch(/^level-seed=42$[\s\S]*^gamemode=creative$/m);
  // The imported world has game type 2, difficulty 3 and hardcore, which become `adventure`,
  // `hard` and `true`. The `survival` of the wizard must lose, because `writeSettings` prefers the
  // mode of an imported world.
  const settings = propertiesOf('fabric').split('\n');
  expect(settings).toEqual(
    expect.arrayContaining(['gamemode=adventure', 'difficulty=hard', 'hardcore=true']),
  );
  // Current Bedrock clients connect only with NetherNet, which needs a port per player and the public address.
  expect(propertiesOf('bedrock')).toMatch(
    /^server-udp-ports=203\.0\.113\.9:(\d+-\d+):\1$[\s\S]*^transport=nethernet$/m,
  );
  // The user's own build replaces the installed one, because the server does not accept both.
  const plugins = readdirSync(setup.place('servers', 'paper', 'plugins'));
  expect(plugins.filter((name) => name.endsWith('.jar'))).toEqual(['Via-5.jar']);
  // The record must not list the replaced plugin either; a missing list counts as empty.
  expect((await setup.list.getServerRecord('paper'))?.selectedPlugins ?? []).toEqual([]);
  // Different mods have the same file name.
  const lanterns = ['lantern (2).jar', 'lantern (3).jar', LANTERN.fileName];
  // A space sorts before a dot, so the numbered names come first. The last file is one that the
  // creation adds by itself.
  expect(contentOf('quilt')).toEqual([...lanterns, expect.stringMatching(/^qfapi-/)]);
  expect(contentOf('mrpack')).toEqual([expect.stringMatching(/^fabric-api-/), 'lamps.jar']);
  // `writeSettings` replaces the motd only if `isUsualMotd` accepts the present text. The line
  // from the server pack therefore stays, while the other modpack brings no such file and gets a
  // generated text.
  expect(propertiesOf('server-pack')).toContain('motd=Mind the bats\n');
  expect(propertiesOf('mrpack')).toMatch(/^motd=.*SelfHosted/m);
  expect(contentOf('server-pack')).toEqual(['caves.jar', expect.stringMatching(/^fabric-api-/), 'mine.jar']);
  expect(preparedFilesOf('quilt')).toEqual(['eula.txt', 'quilt-server-launch.jar']);
  expect(preparedFilesOf('server-pack')).toBeNull(); // this modpack cannot be downloaded again
  expect(await setup.list.getServerRecord('server-pack')).toMatchObject({
    isModpack: true,
    playedVersion: expect.any(String),
    playedJavaPath: expect.any(String),
    required_mods: [{ type: 'modpack', source: 'local', name: 'Caves' }, { name: 'Fabric API' }],
  });
  await setup.runtime.sendCommand('bedrock', 'join Mara');
  await expect
    .poll(() => setup.runtime.getLogCacheForServer('bedrock').join('\n'))
    .toContain('Player connected: Mara');
  const { javaPath } = (await setup.list.getServerRecord('vanilla')) ?? {};
  // `results[0]` is `vanilla`, the first key. The request named only `jdk-21`, and the result must
  // give the same resolved path as the record.
  expect(results[0]).toMatchObject({ value: { javaDownloaded: true, resolvedJavaPath: javaPath } });
  const steps = setup.updatesOf('vanilla').filter(({ kind }) => kind === 'layout' || kind === 'step_done');
  expect(steps).toMatchObject([
    {
      stepLabels: ['Preparing server files', 'Starting Minecraft server', 'Setting up Playit.gg tunnel'],
    },
    { stepIndex: 0, success: true },
    { stepIndex: 1, success: true },
    // The server runs although this computer is not linked to a tunnel account.
    { stepIndex: 2, success: false, failure: { code: 'tunnelAgentNotReady' } },
  ]);
});

it('a server from a CurseForge modpack names the modpack that its players need', async () => {
  const pack: Partial<WizardConfig> = {
    serverType: 'forge',
    isModpack: true,
    loaderType: 'forge',
    selectedMinecraftVersion: '1.20.1',
    selectedForgeLoaderVersion: '1.20.1-47.2.0',
    isModrinth: false,
    modpackProjectId: '520000',
    modpackName: 'Underground',
    modpackVersionId: '5200001',
  };
  const { curseForge } = setup.outside;
  // The delay keeps the creation waiting for CurseForge long enough to stop the control services
  // meanwhile.
  curseForge.behave({ delayMs: 1000 });
  const created = setup.create({ ...setup.request('underground', pack), tunnelSelection: null });
  await vi.waitFor(() => expect(curseForge.requests.length).toBeGreaterThan(0), 20_000);
  await setup.services.stopAllMcServers(); // like a service that has ended after a minute without requests
  curseForge.behave();
  expect(await created).toMatchObject({ success: true });
  // Polled, because the mods may be added to the record after the creation has ended. The server's
  // entry names the chosen file 5200001, and the players' entry names another one, 5200000.
  await expect
    .poll(async () => (await setup.list.getServerRecord('underground'))?.required_mods, { timeout: 20_000 })
    .toMatchObject([
      { modScope: 'server', fileID: '5200001' },
      { modScope: 'client', fileID: '5200000', versionId: '5200000', modVersion: '5200000' },
    ]);
});

/**
 * `expect.fail` throws while there is no question, which makes `waitFor` try again, for up to 60
 * seconds. The returned id is needed to answer the question.
 */
const startScriptQuestion = (): Promise<string> =>
  vi.waitFor(async () => {
    const [question] = await setup.ask('java-security-pending');
    return question?.id ?? expect.fail('The user is not asked about the script yet');
  }, 60_000);

/**
 * Consent takes two messages, the request and its confirmation, in this order.
 */
async function agreeTo(question: string): Promise<void> {
  await setup.ask('java-security-action', question, 'request-start');
  await setup.ask('java-security-action', question, 'confirm-start');
}

it('a retry starts a modpack without its own start script, which found no Java', async () => {
  // The empty manifest replaces the one that names Fabric. The script prints what a shell says
  // about a missing command and ends with 127, the usual exit code for that.
  const files = { ...SERVER_PACK, 'Caves/manifest.json': '{}' };
  const script = 'echo "bash: java: command not found"\nexit 127\n';
  const modpackPath = await own('old-caves.zip', { ...files, 'Caves/start.sh': script });
  const request = setup.request('old-caves', { ...PACK, modpackPath });
  // Not awaited here: the creation cannot end before the question about the script is answered.
  const failed = setup.create(request);
  await agreeTo(await startScriptQuestion());
  expect(await failed).toMatchObject({
    success: false,
    error: { context: { error_info: { kind: 'start', primaryCategory: 'java_not_found' } } },
  });
  // Uses the same id and folder as the failed attempt. Nobody answers a question this time, so the
  // creation would not succeed if it still wanted to run the script.
  const again = { ...request, stripLauncherScriptsForLoaderInstall: true };
  expect(await setup.create(again)).toMatchObject({ success: true });
  expect(contentOf('old-caves')).toContain('caves.jar');
});

/**
 * Has to be called before the game is launched. The 60 seconds of loading give a test time to
 * interrupt it.
 */
const startsSlowly = (id: string) =>
  writeFileSync(setup.place('servers', id, 'stand-in.properties'), 'startMs=60000');

// Each `moment` returns when the creation has reached the point at which it shall be cancelled;
// the first one cancels without any wait.
it.each<[when: string, config: Partial<WizardConfig>, moment: (id: string) => unknown]>([
  ['at once', {}, () => {}],
  [
    'while Java is fetched',
    { javaPath: 'jdk-25', javaMajorVersion: 25 },
    async () => {
      // With a delay of a minute, the request is still open when the cancellation comes, so it has
      // to be broken off.
      setup.outside.java.behave({ delayMs: 60_000 });
      await vi.waitFor(() => expect(setup.outside.java.requests.length).toBeGreaterThan(0), 20_000);
    },
  ],
  [
    'while the game is fetched',
    {},
    async (id) => {
      // At 1000 bytes per second the download is still running when the cancellation arrives.
      setup.outside.minecraft.behave({ bytesPerSecond: 1000, route: SERVER_JAR });
      await setup.told(id, { message: 'Downloading server' });
    },
  ],
  [
    'while the game loads',
    {},
    async (id) => {
      // The first finished step is the preparation of the folder. The file that slows the game
      // down is written now, before the game starts loading.
      await setup.told(id, { kind: 'step_done' });
      startsSlowly(id);
      await new Promise<void>((resolve) => {
        setup.runtime.addLogLineListener(id, (line) => line.includes('Preparing level') && resolve());
      });
    },
  ],
])('removes everything of a creation that is cancelled %s', async (when, config, moment) => {
  // The title becomes the id, so `while the game loads` creates the server `while-the-game-loads`.
  const id = when.replaceAll(' ', '-');
  // Earlier tests have fetched Java too. Without emptying the list, the wait for a first request
  // would end at once.
  setup.outside.java.requests.length = 0;
  const created = setup.create(setup.request(id, config));
  await moment(id);
  await setup.cancel(id);
  // Checked without polling: when `cancel` returns, the folder, the record, the note and the
  // process must be gone.
  expect(await setup.traces(id)).toEqual([]);
  expect(await created).toMatchObject({ success: false });
  // A cancellation is the user's wish, so the page must not be told of a failed step, and no
  // failure may be filed.
  expect(setup.updatesOf(id)).not.toContainEqual(expect.objectContaining({ success: false }));
  expect(setup.filedFailures()).not.toContain(id);
});

it('keeps a finished server when the user cancels too late', async () => {
  const created = setup.create(setup.request('just-finished'));
  // Step 1 is the start of the game, so only the tunnel is left to set up. From here on a
  // cancellation must not remove the server.
  await setup.told('just-finished', { kind: 'step_done', stepIndex: 1 });
  await setup.cancel('just-finished');
  expect(await created).toMatchObject({ success: true });
  await setup.cancel('just-finished'); // like a page that has missed the end of the creation
  await expect.poll(() => setup.traces('just-finished')).toEqual(['folder', 'record', 'process']);
  expect(setup.runtime.getCachedServerStatus('just-finished')).toMatchObject({ status: 'online' });
  // Stopping ends only the process; the folder and the record stay, as the last check shows.
  const stopped = await setup.runtime.stopExistingServer('just-finished', { waitForFullState: true });
  expect(stopped).toMatchObject({ success: true });
  await expect.poll(() => setup.traces('just-finished')).toEqual(['folder', 'record']);
});

// `cause` is the category that the error must carry, and `spoil` brings the failure about once the
// creation has been requested. Entries that fail through their configuration alone leave it empty.
it.each<[cause: string, when: string, config: Partial<WizardConfig>, spoil: (id: string) => unknown]>([
  [
    'download_error',
    'the vendor is unreachable',
    {},
    () => setup.outside.minecraft.behave({ refuse: 'connection' }),
  ],
  [
    'download_error',
    'Java cannot be downloaded',
    { javaPath: 'jdk-17', javaMajorVersion: 17 },
    () => setup.outside.java.behave({ refuse: 503 }),
  ],
  ['version_not_found', 'there is no such version', { selectedMinecraftVersion: '1.99' }, () => {}],
  [
    'world_not_found',
    'the chosen archive of a world is gone',
    { serverType: 'bedrock', importedWorld: true, worldName: 'Town', worldPath: '/gone/Town.mcworld' },
    () => {},
  ],
  [
    'process_terminated',
    'its service is killed',
    {},
    async (id) => {
      // The slow download keeps the control service at work, so that it is killed in the middle of
      // its task.
      setup.outside.minecraft.behave({ route: SERVER_JAR, bytesPerSecond: 1000 });
      await setup.told(id, { message: 'Downloading server' });
      // The control service is looked up by the server's folder, so only the one of this creation
      // is killed.
      const service = setup.services.getMcServerProcessDebugState(setup.place('servers', id));
      process.kill(service?.pid as number, 'SIGKILL');
    },
  ],
  [
    'out_of_memory',
    'the game crashes',
    {},
    async (id) => {
      await setup.told(id, { kind: 'step_done' });
      // This is the message of a Java virtual machine that cannot get its heap. The category has
      // to be derived from such output.
      const behaviour = 'crash=Could not reserve enough space for object heap';
      writeFileSync(setup.place('servers', id, 'stand-in.properties'), behaviour);
    },
  ],
])('reports %s and leaves no files when %s', async (cause, when, config, spoil) => {
  const id = when.replaceAll(' ', '-');
  const created = setup.create(setup.request(id, config));
  await spoil(id);
  expect(await created).toMatchObject({
    success: false,
    error: { context: { serverId: id, error_info: { primaryCategory: cause } } },
  });
  // The last update must be the failed step, so that the page does not end on a progress message.
  expect(setup.updatesOf(id).at(-1)).toMatchObject({ kind: 'step_done', success: false });
  expect(await setup.traces(id)).toEqual([]);
});

it.each<[when: string, moment: (id: string, told: (text: string) => Promise<void>) => Promise<unknown>]>([
  ['while the game is fetched', (_id, told) => told('"Downloading server"')],
  [
    'while the game loads',
    async (id, told) => {
      await told('"step_done"');
      startsSlowly(id);
      // The world's folder shows that the game has begun to load.
      await vi.waitFor(() => expect(existsSync(setup.place('servers', id, 'world'))).toBe(true), 20_000);
    },
  ],
])('the next start removes a creation that was killed %s', async (when, moment) => {
  // The prefix keeps these ids apart from those of the cancelled creations, which share the title
  // `while the game is fetched`.
  const id = `killed-${when.replaceAll(' ', '-')}`;
  // Slow enough to catch the download while it runs, but the second case has to get past it within
  // the 20 seconds that `told` waits.
  setup.outside.minecraft.behave({ route: SERVER_JAR, bytesPerSecond: 20_000 });
  // The creation runs in a process of its own, because the test has to kill the host without
  // ending itself.
  const host = await setup.createElsewhere(setup.request(id));
  let output = '';
  // Collects everything, since a piece of output may end in the middle of the text that is sought.
  host.stdout.on('data', (text) => {
    output += text;
  });
  await moment(id, (text) => vi.waitFor(() => expect(output).toContain(text), 20_000));
  // A process cannot catch SIGKILL, so the host has no chance to clean up.
  host.kill('SIGKILL');
  // There is no record yet, because a server is listed only after its game has started. The game
  // or the service outlives the host, and the next start has to end it as well.
  expect(await setup.traces(id)).toEqual(['folder', 'note', 'process']);
  await setup.creation.finishInterruptedFolderWork();
  expect(await setup.traces(id)).toEqual([]);
});

/** The creations that the host announces to a new page. */
function announced(): readonly string[] {
  // Remembers how many updates there were, so that only those caused by the broadcast are
  // examined.
  const { length } = setup.updates();
  setup.creation.broadcastCreations();
  return setup
    .updates()
    .slice(length)
    .flatMap((update) => (update.kind === 'known' ? [update.serverId] : []));
}

it('a reloaded page receives the progress of a creation, and its failure until the user has dealt with it', async () => {
  setup.outside.minecraft.behave({ route: SERVER_JAR, bytesPerSecond: 1000 });
  const request = setup.request('rediscovered');
  const created = setup.create(request);
  await setup.told('rediscovered', { message: 'Downloading server' });
  const before = setup.updatesOf('rediscovered');
  expect(announced()).toContain('rediscovered');
  // Marks the end of the updates told so far. There is no `await` between following and the check,
  // so the earlier updates must be repeated immediately.
  const told = setup.updatesOf('rediscovered').length;
  // This promise stays open until the creation ends, and then yields the same result as `created`.
  const followed = setup.ask('wizard-follow-creation', { serverId: 'rediscovered' });
  expect(setup.updatesOf('rediscovered').slice(told)).toEqual(
    expect.arrayContaining(before.filter(({ kind }) => kind !== 'detail')),
  );

  const service = setup.services.getMcServerProcessDebugState(setup.place('servers', 'rediscovered'));
  process.kill(service?.pid as number, 'SIGKILL');
  const failure = await created;
  expect(failure.success).toBe(false);
  expect(await followed).toEqual(failure);
  expect(announced()).toContain('rediscovered');
  // Following also works after the end: a page that comes late still gets the failure.
  expect(await setup.ask('wizard-follow-creation', { serverId: 'rediscovered' })).toEqual(failure);

  // "Try Again" needs the files that the user has downloaded by hand.
  const { creationCache } = await import('../../content/curseforge/by-hand');
  const fetched = join(creationCache.folder, 'waystones.jar');
  mkdirSync(creationCache.folder, { recursive: true });
  writeFileSync(fetched, 'a mod');
  // Clearing the cache must spare the files as long as the failure is open.
  await creationCache.clear();
  expect(existsSync(fetched)).toBe(true);
  // For a creation that has already failed, cancelling means that the user has dealt with the
  // failure, so it is no longer announced.
  await setup.cancel('rediscovered');
  expect(announced()).not.toContain('rediscovered');
});

it('the time in which the user is asked about a start script does not count as loading', async () => {
  // Kept before the spy replaces the global function; otherwise the replacement would call itself.
  const realTimeout = globalThis.setTimeout;
  // Shortens only timers of exactly 30 minutes, the value of `MAX_LOAD_MS`, to half a second. If
  // that constant changes, this number has to change with it.
  const shortened = (run: () => void, ms?: number) => realTimeout(run, ms === 30 * 60_000 ? 500 : ms);
  const timers = vi.spyOn(globalThis, 'setTimeout').mockImplementation(shortened as typeof setTimeout);
  onTestFinished(() => timers.mockRestore());
  // The script prints nothing and so never names a game version. It outlasts the shortened limit
  // by far.
  const files = { ...SERVER_PACK, 'Caves/manifest.json': '{}', 'Caves/start.sh': 'sleep 60\n' };
  const modpackPath = await own('sleepy-caves.zip', files);
  const created = setup.create(setup.request('sleepy-caves', { ...PACK, modpackPath }));
  const question = await startScriptQuestion();
  // Waits twice the shortened limit of 500 ms. If the limit ran during the question, the creation
  // would have ended and the question would be gone.
  await new Promise((resolve) => realTimeout(resolve, 1000));
  expect(await setup.ask('java-security-pending')).toHaveLength(1);
  await agreeTo(question);
  // The limit is set when the launch begins, after the consent, and then ends the sleeping script.
  expect(await created).toMatchObject({ error: { context: { error_info: { primaryCategory: 'timeout' } } } });
  expect(await setup.traces('sleepy-caves')).toEqual([]);
});

it('uses another port when a program takes the first one before the game does', async () => {
  const created = setup.create(setup.request('late'));
  await setup.told('late', { kind: 'step_done' });
  // Until the port is in the cached properties, the expectation throws and `waitFor` tries again.
  // The other program then listens before the game does, and `startFirstTime` has to write
  // settings with a new port.
  const [other, port] = await vi.waitFor(async () => {
    const chosen = setup.properties.getCachedServerProperties('late')?.['server-port'];
    expect(chosen).toBeDefined();
    const server = createServer().listen(Number(chosen));
    await once(server, 'listening');
    return [server, Number(chosen)];
  }, 20_000);
  onTestFinished(() => void other.close());
  const result = await created;
  expect(result).toMatchObject({ success: true });
  expect(result.success && result.value.alignedListenPort).not.toBe(port);
});

it('only the first of two creations gets the same folder', async () => {
  const request = setup.request('twice');
  // Both requests name the same folder but different ids. The first call must win, and the failure
  // of the second must not remove the folder of the first.
  const [first, second] = await Promise.all([
    setup.create(request),
    setup.create({ ...request, serverId: 'second' }),
  ]);
  expect(first.success).toBe(true);
  const description = expect.stringContaining('belongs to another server');
  expect(second).toMatchObject({ error: { context: { error_info: { description } } } });
  // The journal entry is removed shortly after the server was added to the list.
  await expect.poll(() => setup.traces('twice')).toEqual(['folder', 'record', 'process']);
});

it('does not touch a folder that reappears with its drive during the Java download', async () => {
  // Shorter than the time after which the host checks the internet connection.
  setup.outside.java.behave({ delayMs: 1000, times: 1 });
  // Remembers the number of requests so far, so that the wait below ends only with a new one.
  const { length } = setup.outside.java.requests;
  const creation = setup.create(setup.request('drive', { javaPath: 'jdk-8', javaMajorVersion: 8 }));
  await vi.waitFor(() => expect(setup.outside.java.requests.length).toBeGreaterThan(length), 20_000);
  // Moves the creation's own folder away and puts a foreign one in its place. `fillFolder` checks
  // the folder before it writes anything, and so has to notice the exchange.
  renameSync(setup.place('servers', 'drive'), setup.place('hidden'));
  mkdirSync(setup.place('servers', 'drive'));
  writeFileSync(setup.place('servers', 'drive', 'level.dat'), 'mine');
  const description = expect.stringContaining('Something else lies at');
  expect(await creation).toMatchObject({ error: { context: { error_info: { description } } } });
  // The remaining folder is the foreign one; its only file must still be there, with nothing
  // added.
  await expect.poll(() => setup.traces('drive')).toEqual(['folder']);
  expect(readdirSync(setup.place('servers', 'drive'))).toEqual(['level.dat']);
});

it('allows a new attempt immediately after a failure', async () => {
  setup.outside.java.behave({ refuse: 503 });
  const request = setup.request('again', { javaPath: 'jdk-17', javaMajorVersion: 17 });
  const first = setup.create(request);
  // Waits only for the update, not for the result, so the second attempt may begin while the first
  // is still cleaning up the same folder.
  await setup.told('again', { kind: 'step_done', success: false });
  setup.outside.java.behave();
  const second = setup.create(request);
  expect([(await first).success, (await second).success]).toEqual([false, true]);
  // The journal entry is removed shortly after the server was added to the list.
  await expect.poll(() => setup.traces('again')).toEqual(['folder', 'record', 'process']);
});

it('creations are cancelled when the application quits', async () => {
  const ids = ['unfinished-1', 'unfinished-2'];
  setup.outside.minecraft.behave({ route: SERVER_JAR, bytesPerSecond: 1000 });
  const creations = ids.map((id) => setup.create(setup.request(id)));
  await Promise.all(ids.map((id) => setup.told(id, { message: 'Downloading server' })));
  // Must not resolve before everything is removed, because the application quits afterwards; hence
  // the traces are checked without polling.
  await setup.creation.endCreations();
  for (const id of ids) expect(await setup.traces(id)).toEqual([]);
  expect(await Promise.all(creations)).toMatchObject([{ success: false }, { success: false }]);
});

it.runIf(canMount)(
  'says that the disk is full',
  async () => {
    const disk = setup.place('disk');
    // `using` disposes of the small disk at the end of the function, even if an expectation fails.
    using _mounted = smallDisk(disk, '12k');
    const result = await setup.create(setup.request('too-large', { serverDirectory: `${disk}/server` }));
    expect(result).toMatchObject({ error: { context: { error_info: { primaryCategory: 'disk_full' } } } });
    // What was written before the disk became full has to be removed as well.
    expect(readdirSync(disk)).toEqual([]);
  },
  60_000,
);

it.runIf(canMount)('says what to do about a drive that is read-only', async () => {
  const disk = setup.place('read-only');
  using _mounted = smallDisk(disk, '12k,ro');
  const result = await setup.create(setup.request('unwritable', { serverDirectory: `${disk}/server` }));
  expect(result).toMatchObject({ error: { failure: { code: 'driveReadOnly' } } });
});

it('explains what to do about a Java that does not run', async () => {
  const javaPath = setup.place('broken-java');
  // The file exists and is marked as executable, but holds only text, so the fault shows itself
  // only when Java is run.
  writeFileSync(javaPath, 'no program', { mode: 0o755 });
  const result = await setup.create(setup.request('no-java', { javaPath, javaMajorVersion: 21 }));
  expect(result).toMatchObject({
    error: {
      failure: { code: 'javaCannotRun', values: { path: javaPath } },
      context: { error_info: { primaryCategory: 'java_not_found' } },
    },
  });
  expect(await setup.traces('no-java')).toEqual([]);
});
