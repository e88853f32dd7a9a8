import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import fastify from 'fastify';
import { beforeEach, describe, expect, test, vi } from 'vitest';
import { BUDGET_HEADER } from '#node/budget';
import { stubHome } from '#node/testing/machine';
import { FIXED_GEYSER_PLUGIN_ROWS } from '#shared/rules/paper-plugins';
import type { SyncConfigRequest } from '#shared/types/control/sync';
import { installGame } from '../../../sandbox/game';
import { bedrock } from '../../../sandbox/stand-ins/bedrock';
import { contentDelivery } from '../../../sandbox/stand-ins/content-delivery';
import { geyser } from '../../../sandbox/stand-ins/geyser';
import { fabric, forge, neoForge, quilt } from '../../../sandbox/stand-ins/loaders';
import { modrinth } from '../../../sandbox/stand-ins/modrinth';
import { serverJar } from '../../../sandbox/stand-ins/server-jar';
import { addLine, connectGameInput } from '../console';
import { put, setUpJars, tree } from '../jars/testing/setup';
import { create } from '../loaders/testing/creation';
import { TestService } from '../testing/service';
import { registerSyncRoute } from '.';

const standIns = {
  geyser: geyser(),
  fabric: fabric(),
  modrinth: modrinth(),
};
const setup = setUpJars(
  ...Object.values(standIns),
  bedrock(),
  contentDelivery(),
  forge(),
  neoForge(),
  quilt(),
);

beforeEach(() => {
  vi.spyOn(Math, 'random').mockReturnValue(0); // makes retries wait as short as possible
  stubHome(join(setup.folder, 'home'));
  // Removes the variable, since a value of '1' from the developer's shell would switch off the
  // content steps and with them most of what is tested here.
  vi.stubEnv('QUORL_DISABLE_CONTENT_SYNC', undefined);
});

const open = (folder: string) => TestService.startForTest(folder);

async function play(service: TestService): Promise<void> {
  // The watch is opened before the start, so the line that reports readiness cannot pass unseen.
  const watch = await service.watch();
  expect(await service.post('/start', { ramMB: 300 })).toMatchObject({ status: 200 });
  // Java servers print "Done (" with the time taken, Bedrock servers print "Server started.".
  await watch.until(/Done \(|Server started\./);
  watch.close();
  expect(await service.post('/stop')).toMatchObject({ status: 200 });
}

/** Calls the route without a whole service. */
async function sync(request: SyncConfigRequest, headers = {}, path = '/sync-config') {
  const app = fastify();
  registerSyncRoute(app);
  const answer = await app.inject({ method: 'POST', path, payload: request, headers });
  // The body is spread beside the status code, so one matcher covers both. After a failed
  // properties or Geyser step the body holds `error` as well as the usual result.
  return { status: answer.statusCode, ...answer.json() };
}

const MOD = 'mods/vezorivarive-content-mod.jar';
/**
 * The boolean `vezorivariveContentEnabled` makes `changesPrograms` true even with `propsOnly`, so
 * tests with this record still reach the content mod step. Port 0 lets the system choose a free
 * port, which keeps servers that run in parallel apart.
 */
const record = {
  version: '1.21.1',
  port: 0,
  selectedPlugins: [],
  required_mods: [],
  vezorivariveContentEnabled: true,
  manageGeyser: true,
};

test("servers of each kind are started, changed and started again, and keep the user's files", async () => {
  // The content mod files expected at the end for each kind. An empty list means that no such jar
  // may appear.
  const kinds = {
    vanilla: [MOD],
    paper: [MOD.replace('mods', 'plugins')],
    fabric: [MOD],
    quilt: [MOD],
    forge: [MOD],
    neoforge: [],
    bedrock: [],
  };
  // The kinds run in parallel, each in its own folder, and are awaited together at the end.
  const playAll = Object.entries(kinds).map(async ([serverType, contentMods]) => {
    const folder = join(setup.folder, serverType);
    const service = await open(folder);
    const stages = await create(service, { serverType, minecraftVersion: '1.21.1', port: 0 });
    expect(stages.at(-1), serverType).toBe('done');
    const mine = { 'mods/mine.jar': 'mine', 'plugins/mine.jar': 'mine', 'config/mine.toml': 'a = 1' };
    const given = readFileSync(join(folder, 'server.properties'), 'utf8');
    // The added lines have a comment, spaces around a colon and an escaped letter: forms that a
    // parser could easily normalise when it writes the file back.
    put(folder, { ...mine, 'server.properties': `# mine\n${given}\ncustom : 1\nlevel-seed=  \\u00e4\n` });

    const sync = (changes = {}) => service.post('/sync-config', { serverType, ...record, ...changes });
    // The record repeats what the server was created with, so nothing may count as changed.
    expect((await sync()).body, serverType).toMatchObject({ propertiesChanged: [], failures: [] });
    await play(service);
    // The line break in the motd must be escaped, or "b=c" would become a property of its own. The
    // keys come back in the order of `SERVER_PROPERTY_FIELDS`, so motd precedes difficulty
    // although the request names it last.
    expect((await sync({ difficulty: 'hard', motd: 'a\nb=c' })).body, serverType).toMatchObject({
      propertiesChanged: ['motd', 'difficulty'],
      failures: [],
    });
    await play(service);

    const files = tree(folder);
    expect(files, serverType).toMatchObject(mine);
    // The expected text is the file as first created with just two lines replaced, so any other
    // rewriting by the route or the game fails the comparison.
    const changed = given
      .replace(/^motd=.*$/m, 'motd=a\\nb=c')
      .replace(/^difficulty=.*$/m, 'difficulty=hard');
    expect(files['server.properties']).toBe(`# mine\n${changed}\ncustom : 1\nlevel-seed=  \\u00e4\n`);
    // The whole list is compared, so a second copy in another folder would fail too.
    expect(Object.keys(files).filter((name) => name.endsWith('content-mod.jar'))).toEqual(contentMods);
  });
  await Promise.all(playAll);
});

test('only settings change while the game runs', async () => {
  const config = 'plugins/Geyser-Spigot/config.yml';
  await installGame(setup.serverDir);
  put(setup.serverDir, {
    'plugins/Geyser-Spigot.jar': 'old',
    'plugins/floodgate.jar': 'old',
    [config]: 'java:\n  auth-type: online # mine\n',
  });
  const service = await open(setup.serverDir);
  const watch = await service.watch();
  await service.post('/start', { ramMB: 300 });
  await watch.until(/Done \(/);
  // Pairs of path and content, so a jar replaced under the same name is noticed as well.
  const jars = () => Object.entries(tree(setup.serverDir)).filter(([name]) => name.endsWith('.jar'));
  const before = jars();
  // There is no `propsOnly` here: the running game alone must hold back the programs.
  const request = { ...record, serverType: 'paper', maxPlayers: 5 };
  expect(await service.post('/sync-config', request)).toEqual({
    status: 200,
    body: {
      jarUpdated: false,
      geyserUpdated: false,
      requiredJarModsSynced: false,
      selectedJarPluginsSynced: false,
      propertiesChanged: ['max-players'],
      failures: [],
      missing: [],
    },
  });
  expect(jars()).toEqual(before);
  // The step for the auth type does not depend on the game being stopped, so the config changes
  // even now, and the user's comment on the line stays.
  expect(tree(setup.serverDir)[config]).toMatch(/^java:\n {2}auth-type: floodgate # mine\n/);
});

describe('the properties', () => {
  const text = () => tree(setup.serverDir)['server.properties'];

  // Each row holds the file before, the request, the reported keys and the file after. Reported
  // keys are those whose meaning changed: for 1.12.2, "easy" is written as 1, which the file
  // already has, while "creative" becomes 1 in place of 0. Conversions for the game version are
  // not reported, so with 1.13.2 "hard" turns into 3 and the list stays empty. Version 1.14 keeps
  // the words, 1.19.4 gets escapes for letters outside ASCII, and 1.20 keeps them as they are.
  test.each<[string, SyncConfigRequest, string[], string | undefined]>([
    ['', { port: 25565 }, ['server-port'], 'server-port=25565\n'],
    ['', {}, [], undefined],
    ['a=1', { skipServerProperties: true, port: 1 }, [], 'a=1'],
    [
      'pvp = true\r\nmotd=\\u00A7aHi\\: you\\n2\r\n',
      { pvp: true, motd: '§aHi: you\n2' },
      [],
      'pvp = true\r\nmotd=\\u00A7aHi\\: you\\n2\r\n',
    ],
    [
      '#pvp=1\n pvp =x\na\n',
      { pvp: false, whitelist: true },
      ['white-list', 'pvp'],
      '#pvp=1\npvp=false\na\n\nwhite-list=true',
    ],
    [
      'motd=  centred\npvp=1\npvp=2',
      { motd: 'centred', pvp: true },
      ['pvp'],
      'motd=  centred\npvp=true\npvp=true',
    ],
    ['motd=a\n', { motd: 'b\r\nenable-rcon=true\\' }, ['motd'], 'motd=b\\nenable-rcon=true\\\\\n'],
    [
      'difficulty=1\ngamemode=0',
      { version: '1.12.2', difficulty: 'easy', gamemode: 'creative' },
      ['gamemode'],
      'difficulty=1\ngamemode=1',
    ],
    [
      'difficulty=hard\nlevel-type=large_biomes\ngamemode = creative',
      { version: '1.13.2' },
      [],
      'difficulty=3\nlevel-type=largeBiomes\ngamemode=1',
    ],
    ['difficulty=hard\npvp=1', { version: '1.14' }, [], 'difficulty=hard\npvp=1'],
    ['motd=a', { version: '1.19.4', motd: '§6Café' }, ['motd'], 'motd=\\u00a76Caf\\u00e9'],
    [
      '#é\nlevel-name=Fjörd\nmotd=é\n',
      { version: '1.19.4' },
      [],
      '#é\nlevel-name=Fj\\u00f6rd\nmotd=\\u00e9\n',
    ],
    ['level-name=Fjörd', { version: '1.20' }, [], 'level-name=Fjörd'],
  ])('%j with %j change %j', async (before, request, changed, after) => {
    // An empty text means that there is no file at all, so the row without fields also shows that
    // none is created.
    if (before) put(setup.serverDir, { 'server.properties': before });
    expect(await sync({ ...request, propsOnly: true })).toMatchObject({
      status: 200,
      propertiesChanged: changed,
    });
    expect(text()).toBe(after);
  });

  test('keep the name of a world that an old game has misread', async () => {
    // In UTF-8, "ö" is the bytes C3 B6, which an old game reads as the two Latin-1 letters "Ã¶".
    // Only the folder with the misread name exists, so that name has to win.
    put(setup.serverDir, { 'server.properties': 'level-name=Fjörd', 'FjÃ¶rd/level.dat': 'played for years' });
    await sync({ version: '1.12.2', propsOnly: true });
    // The escapes spell the misread letters, so the old game finds the same folder again.
    expect(text()).toBe('level-name=Fj\\u00c3\\u00b6rd');
  });

  test('that cannot be read are not overwritten', async () => {
    // A folder in place of the file makes reading fail with EISDIR, which must not be taken for an
    // empty file.
    mkdirSync(join(setup.serverDir, 'server.properties'));
    expect(await sync({ port: 1, propsOnly: true })).toMatchObject({
      status: 500,
      error: expect.stringContaining('EISDIR'),
    });
  });
});

describe('a vanilla server with the content mod', () => {
  const request = { ...record, serverType: 'vanilla' };
  const jar = () => readFileSync(join(setup.serverDir, 'server.jar'));
  const steps = async (changes: SyncConfigRequest = {}) =>
    (await sync({ ...request, ...changes })).failures.map(({ step }: { step: string }) => step);

  beforeEach(async () => {
    // A dummy that the synchronisation must replace before it converts the server: the backup
    // below has to be the real vanilla jar, not this text.
    put(setup.serverDir, { 'server.jar': 'older' });
    expect(await steps()).toEqual([]);
    expect(jar()).toEqual(await serverJar('fabric 1.21.1 0.18.4'));
    const backup = join(setup.serverDir, '.vezorivarive/content-shim/server.vanilla.backup.jar');
    expect(readFileSync(backup)).toEqual(await serverJar('vanilla 1.21.1'));
  });

  test.each(['fabric', 'modrinth'] as const)('keeps the mod while %s is unavailable', async (name) => {
    const before = tree(setup.serverDir);
    standIns[name].behave({ refuse: 503 });
    // Only the content mod step reports a failure, and the folder stays as it was. A vanilla jar
    // for 1.21.4 must not slip in, because it would load the world without the mod.
    expect(await steps({ version: '1.21.4' })).toEqual(['contentMod']);
    expect(tree(setup.serverDir)).toEqual(before);
    // `runsOnFabric` ignores this variable, so the vendor's jar does not replace Fabric even while
    // content is not synchronised.
    vi.stubEnv('QUORL_DISABLE_CONTENT_SYNC', '1');
    expect(await steps()).toEqual([]);
    expect(tree(setup.serverDir)).toEqual(before);
  });

  test('loses the mod when the user disables it, and is vanilla again', async () => {
    // Settings alone leave the mod in place; only the explicit `false` below removes it.
    expect(await steps({ propsOnly: true })).toEqual([]);
    expect(await steps({ vezorivariveContentEnabled: false })).toEqual([]);
    expect(Object.keys(tree(setup.serverDir))).not.toContain(MOD);
    expect(jar()).toEqual(await serverJar('vanilla 1.21.1'));
  });
});

test('a world that was opened with the content mod needs it like any other mod', async () => {
  const request = { ...record, serverType: 'fabric' };
  standIns.modrinth.behave({ refuse: 503 });
  // The world has not been opened with the mod yet, so the failure is reported but no jar counts
  // as missing.
  expect(await sync(request)).toMatchObject({ failures: [{ step: 'contentMod' }], missing: [] });
  standIns.modrinth.behave();
  expect(await sync(request)).toMatchObject({ failures: [], missing: [] });
  rmSync(join(setup.serverDir, MOD));
  // A Geyser mod normally prevents the content mod, but not for a world that already needs it.
  put(setup.serverDir, { 'mods/Geyser-Fabric.jar': '' });
  standIns.modrinth.behave({ refuse: 503 });
  // The check and the real synchronisation must name the same jar.
  for (const path of ['/sync-config/check', '/sync-config']) {
    expect((await sync(request, {}, path)).missing).toEqual([
      { kind: 'mod', name: 'Quorl Content', fileName: 'vezorivarive-content-mod.jar' },
    ]);
  }
  standIns.modrinth.behave();
  expect(await sync(request)).toMatchObject({ failures: [], missing: [] });
  expect(Object.keys(tree(setup.serverDir))).toContain(MOD);
});

test('the content mod is not installed beside a Geyser mod, but stays if it was there first', async () => {
  const names = () => Object.keys(tree(setup.serverDir));
  const request = { ...record, serverType: 'fabric', propsOnly: true };
  put(setup.serverDir, { 'mods/Geyser-Fabric.jar': '' });
  // `propsOnly` does not skip the content step here, because the record contains the boolean; it
  // is the Geyser mod that keeps the jar out.
  expect(await sync(request)).toMatchObject({ status: 200, failures: [] });
  expect(names()).not.toContain(MOD);
  put(setup.serverDir, { [MOD]: 'of before' });
  expect(await sync(request)).toMatchObject({ status: 200, failures: [] });
  expect(names()).toContain(MOD);
  // The user's choice wins over a jar that was there first.
  await sync({ ...request, vezorivariveContentEnabled: false });
  expect(names()).not.toContain(MOD);
});

test('Geyser is installed from its own service, but not while it is disabled', async () => {
  const chosen = { pluginSource: 'modrinth', projectId: 'geyser', versionId: 'x', fileName: 'geyser.jar' };
  // A disabled add-on with Geyser in its name must not count as Geyser itself being disabled.
  const addOn = { ...chosen, projectId: 'utils', fileName: 'GeyserUtils.jar', enabled: false };
  const jars = async (enabled: boolean) => {
    const request = { ...record, serverType: 'paper', selectedPlugins: [{ ...chosen, enabled }, addOn] };
    expect(await sync(request)).toMatchObject({ status: 200, geyserUpdated: enabled, failures: [] });
    return readdirSync(join(setup.serverDir, 'plugins')).filter((name) => /geyser|floodgate/i.test(name));
  };
  expect(await jars(false)).toEqual([]);
  // Floodgate arrives although no row lists it, since Geyser needs it. The row's own "geyser.jar"
  // is absent, so the file did not come from the catalogue.
  expect(await jars(true)).toEqual(['Floodgate-Spigot.jar', 'Geyser-Spigot', 'Geyser-Spigot.jar']);
});

test('Geyser keeps working while its Floodgate is missing, which is installed again', async () => {
  const config = 'plugins/Geyser-Spigot/config.yml';
  const request = { ...record, serverType: 'paper', selectedPlugins: FIXED_GEYSER_PLUGIN_ROWS };
  await sync(request);
  expect(tree(setup.serverDir)[config]).toContain('auth-type: floodgate');
  const floodgate = join(setup.serverDir, 'plugins/Floodgate-Spigot.jar');
  rmSync(floodgate);
  standIns.geyser.behave({ refuse: 503 });
  expect(await sync(request)).toMatchObject({ status: 500, failures: [{ step: 'geyser' }] });
  // The config is adjusted even after the failed download, because Geyser cannot use Floodgate's
  // login without the plugin.
  expect(tree(setup.serverDir)[config]).not.toContain('auth-type: floodgate');
  standIns.geyser.behave();
  // The config of Geyser exists by now, so this takes the path that adds missing plugins, not the
  // first installation.
  expect(await sync(request)).toMatchObject({ geyserUpdated: true, failures: [] });
  expect(existsSync(floodgate)).toBe(true);
  expect(tree(setup.serverDir)[config]).toContain('auth-type: floodgate');

  const disabled = join(setup.serverDir, 'plugins-disabled');
  mkdirSync(disabled);
  renameSync(floodgate, join(disabled, 'Floodgate-Spigot.jar'));
  const [geyserRow, floodgateRow] = FIXED_GEYSER_PLUGIN_ROWS;
  // An enabled Geyser adds Floodgate to the list, but its own disabled row takes it out again,
  // which leaves only Geyser to install.
  const switched = [geyserRow, { ...floodgateRow, enabled: false }] as SyncConfigRequest['selectedPlugins'];
  expect(await sync({ ...request, selectedPlugins: switched })).toMatchObject({ failures: [] });
  expect(existsSync(floodgate)).toBe(false);
  expect(tree(setup.serverDir)[config]).not.toContain('auth-type: floodgate');
});

test('a failed step is reported and does not stop the others', async () => {
  standIns.geyser.behave({ refuse: 503 });
  const answer = await sync({
    ...record,
    serverType: 'paper',
    version: '9.9',
    difficulty: 'hard',
    selectedPlugins: [{ slug: 'geyser', pluginSource: 'modrinth', projectId: 'geyser' }],
    required_mods: [{ type: 'mod', source: 'modrinth', versionId: 'LanternB', fileName: 'lantern.jar' }],
  });
  // The server jar fails first, yet `error` comes from the Geyser step, since only properties and
  // Geyser failures make the answer a 500. Port 0 is a value like any other, so "server-port" is
  // reported.
  expect(answer).toMatchObject({
    status: 500,
    error: expect.stringContaining('need Geyser'),
    propertiesChanged: ['server-port', 'difficulty'],
    requiredJarModsSynced: true,
    failures: [{ step: 'serverJar' }, { step: 'geyser' }, { step: 'contentMod' }],
  });
});

describe('a catalogue that never responds', () => {
  const mod = {
    type: 'mod',
    source: 'modrinth',
    projectId: 'Lantern1',
    versionId: 'LanternB',
    fileName: 'l.jar',
  };
  const request = { ...record, serverType: 'fabric', required_mods: [mod] };
  const all = () => [standIns.modrinth, standIns.geyser, setup.paper, setup.minecraft];

  test('delays a start with complete files only for its time budget', async () => {
    // Downloads everything once, so the slow request below finds complete files.
    expect(await sync(request)).toMatchObject({ failures: [], missing: [] });
    for (const standIn of all()) standIn.behave({ delayMs: 60_000 });
    const startedAt = performance.now();
    const answer = await sync(request, { [BUDGET_HEADER]: '500' });
    // Far above the budget of 500 ms to allow for slow machines, but still half of one delayed
    // answer, so waiting for even one would fail.
    expect(performance.now() - startedAt).toBeLessThan(30_000);
    expect(answer).toMatchObject({ status: 200, missing: [] });
  });

  test('is awaited when a mod is missing, and the mod is named', async () => {
    // An answer takes 700 ms, longer than the budget of 200 ms, and the missing mod must still be
    // fetched.
    standIns.modrinth.behave({ delayMs: 700, times: 2, route: 'GET /v2/version/:id' });
    const headers = { [BUDGET_HEADER]: '200' };
    expect(await sync(request, headers)).toMatchObject({ requiredJarModsSynced: true, missing: [] });
    standIns.modrinth.behave({ refuse: 503 });
    const other = { ...mod, projectId: 'other', fileName: 'other.jar', name: 'Other' };
    // The first mod is already in the folder, so only the other one is named. Missing mods do not
    // make the answer a 500.
    expect(await sync({ ...request, required_mods: [mod, other] }, headers)).toMatchObject({
      status: 200,
      missing: [{ kind: 'mod', name: 'Other', fileName: 'other.jar', projectId: 'other' }],
    });
  });
});

test('blocks of mods that could not be downloaded are not removed without asking the user', async () => {
  const sent: string[] = [];
  connectGameInput((command) => sent.push(command));
  const question = 'Run the command /fml confirm or or /fml cancel to proceed.';
  const mod = { type: 'mod', source: 'modrinth', versionId: 'LanternB', fileName: 'lantern.jar' };
  standIns.modrinth.behave({ refuse: 503 });
  // The failed mod marks the content as incomplete, so the game's question must stay open for the
  // user.
  expect((await sync({ serverType: 'forge', required_mods: [mod] })).status).toBe(200);
  addLine(question);
  expect(sent).toEqual([]);
  standIns.modrinth.behave();
  // The content mod is disabled because a failure of its step would also mark the content as
  // incomplete.
  await sync({ serverType: 'forge', required_mods: [mod], vezorivariveContentEnabled: false });
  addLine(question);
  // The one command answers the second question; the first was not answered afterwards.
  expect(sent).toEqual(['fml confirm']);
});
