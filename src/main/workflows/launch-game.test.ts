import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, expect, it, onTestFinished, vi } from 'vitest';
import { isAlive } from '#node/processes';
import { stubHome } from '#node/testing/machine';
import type { ClientLaunchOptions } from '#shared/types/contract/game/launch';
import type { RequiredModRow } from '#shared/types/server-record';
import { HostedBackend, userIdOf } from '../../../sandbox/backend';
import { freePort } from '../../../sandbox/free-port';
import { LauncherScript } from '../../../sandbox/game-launcher';
import { startStandIns } from '../../../sandbox/services-file';
import { connectivity } from '../../../sandbox/stand-ins/connectivity';
import { neoForge } from '../../../sandbox/stand-ins/loaders';
import { microsoft, PLAYERS } from '../../../sandbox/stand-ins/microsoft';
import { modrinth } from '../../../sandbox/stand-ins/modrinth';
import { webApi } from '../../../sandbox/stand-ins/web-api';
import { openHost } from '../services/online/invitations/testing/host';

// Real processes are started here, in hooks as well as in tests, so both get a minute. The tests
// that also run a game server raise their own limit to 90 seconds.
vi.setConfig({ testTimeout: 60_000, hookTimeout: 60_000 });

/**
 * The check also narrows the type: after it, the compiler knows that the player is defined in the
 * whole file.
 */
const [mara] = PLAYERS;
if (!mara) throw new Error('The stand-in has no players');
const MARA_ID = '01234567-89ab-cdef-0123-456789abcdef';
const cloud = new HostedBackend();
const [accounts, catalogue] = [microsoft(), modrinth()];
const web = webApi();
const standIns = [cloud, accounts, catalogue, web, connectivity(), neoForge()];
/**
 * Game folders and the launcher's account file are created below this temporary home, which is
 * deleted after the last test.
 */
const home = mkdtempSync(join(tmpdir(), 'vezorivarive-launch-'));
const launcher = new LauncherScript(home);
const accountFile = join(home, 'VezorIvarive/portablemc_msa.json');

/**
 * Both are filled in the hook below. A static import of the launch module would evaluate it before
 * the home folder, the services file and the launcher's variables are in place.
 */
let host: Awaited<ReturnType<typeof openHost>>;
let family: typeof import('../services/game/launch');
beforeAll(() => startStandIns(...standIns));
beforeAll(async () => {
  const file = process.env.VEZORIVARIVE_SERVICES ?? '';
  // Any mod can replace the peer-to-peer mod here. The launcher only renews tokens of a custom application id.
  const services = JSON.parse(readFileSync(file, 'utf8'));
  services.peerModProject = 'Lantern1';
  services.microsoft.applicationId = '5d1b2f6e-0000-4000-8000-000000000000';
  // Must happen before the host opens and the launch modules are imported, so that they find the
  // changed project and application id.
  writeFileSync(file, JSON.stringify(services));
  stubHome(home);
  for (const [name, value] of Object.entries(launcher.environment)) vi.stubEnv(name, value);
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  vi.spyOn(console, 'error').mockImplementation(() => {});

  host = await openHost(cloud, 'Ilja');
  // The version table further down launches with this server's id and expects its loader version,
  // 47.2.0, in the launcher's arguments.
  await host.addServer('anvil', { serverType: 'forge', version: '1.20.1', loaderVersion: '1.20.1-47.2.0' });
  const { minecraftAccounts } = await import('../services/game/accounts/current');
  const { microsoftSignIn } = await import('../services/game/accounts/microsoft');
  // Renewing a token that was issued for the player yields a complete account without an
  // interactive sign-in.
  await minecraftAccounts.add(await microsoftSignIn.renew(accounts.issue(mara)));
  family = await import('../services/game/launch');
  const { launchGame } = await import('./launch-game');
  family.registerClientLauncherHandlers({ workflow: launchGame });
  // An empty file at this path is enough to be found as Java 21; the first test expects the path
  // after --jvm.
  const java = join(host.folder, 'user-data/java/jdk-21/bin');
  mkdirSync(java, { recursive: true });
  writeFileSync(join(java, 'java'), '');
});
// The cancellation comes first, so that no launch is still in preparation while the processes are
// killed. The messages are emptied last, because the cancellation itself sends some; setting the
// length keeps the same array, which the page goes on filling.
afterEach(async () => {
  await host.ask('client-launch-cancel');
  // A cancellation does not end the games of earlier launches.
  for (const { pid, game } of launcher.calls) {
    for (const id of [pid, game]) if (isAlive(id)) process.kill(id, 'SIGKILL');
  }
  // Called without arguments, these drop what the test had ordered. The web API is not among them,
  // so a test that changes it must restore it itself.
  launcher.order();
  catalogue.behave();
  cloud.behave();
  host.page.messages.length = 0;
});
// The host leaves first, because it works with files in the home folder that is deleted next.
afterAll(async () => {
  await host.leave();
  rmSync(home, { recursive: true, force: true });
});

/**
 * The base of most launches. It has no address, so the game starts without joining, and no mods;
 * tests add or override fields by spreading it.
 */
const COVE = { serverId: 'cove', serverName: 'Cove', mcVersion: '1.21.1', loader: 'fabric' } as const;
const LANTERN = {
  type: 'mod',
  source: 'modrinth',
  id: 'Lantern1',
  name: 'Lantern Lights',
  fileName: 'lantern-lights-2.1.0.jar',
  modVersion: 'LanternB',
};
/**
 * Goes through the registered handler, as a request of the page does, and gives back the handler's
 * answer.
 */
const launch = (options: ClientLaunchOptions) => host.ask('launch-client', options);
const lines = () => host.page.received<{ log: string }>('client-launch-log').map(({ log }) => log);
const ends = () => host.page.received<{ exitCode: number | null }>('client-launch-ended');
/**
 * Takes the number of calls made before the launch, which is also the index of the next call. With
 * 4 earlier calls it waits until there are 5 and returns calls[4]; before + 1 gives the second
 * launch of a test. It polls because the launcher is a separate process.
 */
async function nextCall(before: number) {
  await vi.waitFor(() => expect(launcher.calls.length).toBeGreaterThan(before), 10_000);
  const call = launcher.calls[before];
  if (!call) throw new Error('The launcher was not called');
  return call;
}
/**
 * Gives the argument that follows a name. It also serves for the subcommand: in 'start', '1.12.2'
 * the name 'start' yields the version.
 */
const optionOf = (args: readonly string[], name: string) => args[args.indexOf(name) + 1];

// Has to stay the first test that reaches the launcher, because it reads the call at index 0.
it('one click starts the game with a sign-in and the mods of the server, and joins the server', async () => {
  const refreshToken = accounts.issue(mara);
  // Tokens that the launcher obtains during its run. The application did not issue them itself,
  // yet it must store the new refresh token for the account and keep the new access token away
  // from the page.
  const renewsTo = { refreshToken, accessToken: 'eyJhbGciOiJub25lIn0.eyJuZXciOjF9.a-b_c' };
  launcher.order({ says: ['Hello', '', 'Bye'], exitCode: 3, afterMs: 1000, renewsTo });
  const launchSuccessToast = { title: 'Launching Minecraft', description: 'Joining Cove' };
  // Host and port are given as one text, and the launcher must receive them as two options:
  // cove.example.org and 25570.
  const options = { ...COVE, serverAddress: 'cove.example.org:25570', requiredMods: [LANTERN] };
  expect(await launch({ ...options, launchSuccessToast })).toEqual({ success: true });
  expect(existsSync(accountFile)).toBe(false); // not left behind if the application ends before the game
  const { args, cwd, account } = await nextCall(0);
  expect(cwd).toBe(join(home, 'VezorIvarive/cove-client-instance'));
  expect(existsSync(join(cwd, 'mods/lantern-lights-2.1.0.jar'))).toBe(true);
  expect(readFileSync(join(cwd, 'options.txt'), 'utf8')).toBe('narrator:0\n');
  expect(args.slice(0, 3)).toEqual(['--msa-db-file', accountFile, 'start']);
  // The dots in the pattern match either path separator.
  expect(optionOf(args, '--jvm')).toMatch(/jdk-21.bin.java$/);
  expect(args.join(' ')).toContain(
    `-a -i ${MARA_ID} --join-server cove.example.org --join-server-port 25570`,
  );
  // This is what the launcher found in the account file when it was called; the file itself is
  // gone by now, as checked above. Mode 0o600 lets just the owner read and write it.
  expect(account).toMatchObject({
    mode: 0o600,
    accounts: [{ uuid: MARA_ID, username: 'Mara', xuid: mara.xuid }],
  });

  await host.page.until(() => ends().length);
  expect(ends()).toEqual([{ exitCode: 3 }]);
  expect(host.page.received('client-launch-ready')).toEqual([{ launchSuccessToast }]);
  expect(lines()[0]).toBe('Starting Minecraft launch...');
  // The empty line between the two words is not passed on, and the exit code 3 ordered above
  // closes the log.
  expect(lines().slice(-3)).toEqual(['Hello', 'Bye', '[ INFO ] Terminated: 3']);
  const { getRefreshToken } = await import('../services/game/accounts');
  expect(await getRefreshToken(MARA_ID)).toBe(refreshToken);
  // Searches the messages as one text, so the token would be found in any field of any message.
  expect(JSON.stringify(host.page.messages)).not.toContain(renewsTo.accessToken);
});

it.each(['server', undefined] as const)(
  'players keep their modpack while CurseForge does not say which file is for them (%s)',
  async (modScope) => {
    // The row for the server names file 5200001, the one for players 5200000. The first join gets
    // both rows and fills the folder; the second gets just the server's row while the web API
    // refuses, and must make do with what the folder holds.
    const pack = { type: 'modpack', source: 'curseforge', name: 'Underground', fileName: 'Underground' };
    const forServer = { ...pack, id: '520000', fileID: '5200001', modScope };
    const forPlayers = { ...forServer, fileID: '5200000', modScope: 'client' as const };
    // The scope becomes part of the server's id, so the two runs of this test do not share a game
    // folder.
    const joinServer = (serverId: string, requiredMods: readonly RequiredModRow[]) =>
      launch({ ...COVE, serverId: `${serverId} ${modScope}`, requiredMods });
    expect(await joinServer('known', [forServer, forPlayers])).toEqual({ success: true });
    // Ends the first game, so that it does not occupy the folder that the second launch uses
    // again.
    await host.ask('client-launch-cancel');
    // Registered before the refusal is switched on, so that it is lifted even if an expectation
    // below fails.
    onTestFinished(() => web.behave());
    web.behave({ refuse: 503 });
    const before = launcher.calls.length;
    expect(await joinServer('known', [forServer])).toEqual({ success: true });
    expect(readdirSync(`${(await nextCall(before)).cwd}/mods`)).toContain('deep-caves-1.4.0.jar');
    // A server that was never joined has no earlier modpack to keep, so here the refusal of the
    // service fails the launch.
    expect(await joinServer('new', [forServer])).toMatchObject({ failure: { code: 'serviceRefuses' } });
  },
);

// The row has the server's file and no scope. The jar expected below shows that the players' pack
// was looked up from it while the web API answers.
it('players get the client modpack of a server that only names its modpack', async () => {
  const pack = { type: 'modpack', source: 'curseforge', name: 'Underground', fileName: 'Underground' };
  const before = launcher.calls.length;
  const requiredMods = [{ ...pack, id: '520000', fileID: '5200001' }];
  expect(await launch({ ...COVE, serverId: 'underground', requiredMods })).toEqual({ success: true });
  const { cwd } = await nextCall(before);
  expect(existsSync(join(cwd, 'mods/deep-caves-1.4.0.jar'))).toBe(true);
});

// An exit code of 0 would look like a normal end. The crash header in the output outweighs it, and
// the page gets null as exit code.
it('a game that its graphics driver ends has crashed', async () => {
  const says = ['#', '# A fatal error has been detected by the Java Runtime Environment:', '#'];
  launcher.order({ says, exitCode: 0 }); // the launcher does not know the signal
  await launch(COVE);
  await host.page.until(() => ends().length);
  expect(ends()).toEqual([{ exitCode: null }]);
});

it('hides tokens in the output of the launcher and the game, and deletes logs with tokens', async () => {
  const { getActiveLaunchSession } = await import('../services/game/accounts');
  // The token of the active session is read first, so that the game can be made to print exactly
  // this one.
  const { accessToken } = await getActiveLaunchSession();
  launcher.order({ says: [`(Session ID is token:${accessToken}:x)`], exitCode: 1 });
  const before = launcher.calls.length;
  await launch(COVE);
  await host.page.until(() => ends().length);
  // Only the token itself is replaced: the text around it, up to the colons, stays readable.
  expect(lines()).toContain('(Session ID is token:[hidden]:x)');
  expect(lines().find((line) => line.includes('--accessToken'))).toMatch(/--accessToken \[hidden\]$/);
  expect(JSON.stringify(host.page.messages)).not.toContain(accessToken);
  // The game's log would contain the token too, so the folder must be empty once the game has
  // ended.
  expect(readdirSync(join((await nextCall(before)).cwd, 'logs'))).toEqual([]);
});

it('shows the progress of the game download, and reports the launch only afterwards', async () => {
  launcher.order({ fetchMs: 1500 });
  const launched = launch(COVE);
  // Picks the lines marked as transient, which show progress; returning an empty array makes
  // flatMap drop the others.
  const passing = () =>
    host.page
      .received<{ log: string; isTransient?: true }>('client-launch-log')
      .flatMap(({ log, isTransient }) => (isTransient ? log : []));
  // Three progress lines prove that the download is under way when the next line checks that the
  // launch has not been reported.
  await host.page.until(() => passing().length > 2);
  expect(host.page.received('client-launch-ready')).toEqual([]);
  host.page.messages.length = 0;
  family.sendClientLaunch();
  expect(passing()).toHaveLength(1); // a reloaded page only gets the last line
  expect(await launched).toEqual({ success: true });
  // The download covers 50 files, so passing on a line for each of them would go far beyond this
  // bound.
  expect(passing().length).toBeLessThan(10);
  expect(host.page.received('client-launch-ready')).toHaveLength(1);
  expect(lines()).toContain('[  OK  ] Downloaded 50 files');
});

it('a cancelled launcher stops the download and leaves no sign-in behind', async () => {
  const before = launcher.calls.length;
  launcher.order({ fetchMs: 1500 });
  const launched = launch(COVE);
  // Waiting for this line makes sure that the launcher runs and has its account file; otherwise
  // the check that the file disappears would prove nothing.
  await host.page.until(() => lines().some((line) => line.includes('Downloading')));
  expect(existsSync(accountFile)).toBe(true);
  await family.endLaunchPreparation();
  expect(await launched).toEqual({ success: false, cancelled: true });
  expect(existsSync(accountFile)).toBe(false);
  // Waits as long as the whole download would take. A launcher that had survived would go on to
  // start the game and record a call by then.
  await new Promise((resolve) => setTimeout(resolve, 1500));
  expect(launcher.calls).toHaveLength(before);
});

it('reports why the launcher found no game, even after a reload of the page', async () => {
  const detail = '[FAILED] No version 99';
  launcher.order({ refuses: 'No version 99' });
  const answer = await launch(COVE);
  expect(answer).toMatchObject({ success: false, failure: { code: 'gameNotLaunched', values: { detail } } });
  // The event carries the same refusal as the answer, so the reason does not depend on the page
  // that asked. No game ran, hence the null.
  expect(ends()).toEqual([{ exitCode: null, refusal: answer }]);
  expect(host.page.received('client-launch-ready')).toEqual([]);

  // Without a text from the launcher there is no detail to show, so the failure has a different
  // code and names the exit code.
  launcher.order({ refuses: '' });
  const failure = { code: 'launcherEndedSilently', values: { exitCode: 1 } };
  expect(await launch(COVE)).toMatchObject({ success: false, failure });
});

it('a cancelled download ends at once and does not delay the next launch', async () => {
  const before = launcher.calls.length;
  // At ten bytes per second the transfer is still going on when the second launch begins.
  catalogue.behave({ route: 'GET /data/:project/versions/:id/:file', bytesPerSecond: 10 });
  const gears = {
    ...LANTERN,
    id: 'GearsMod',
    name: 'Gears',
    fileName: 'gears-1.0.0.jar',
    modVersion: 'latest',
  };
  const slow = launch({ ...COVE, requiredMods: [gears] });
  await vi.waitFor(
    () => expect(catalogue.requests.some(({ path }) => path.includes('gears'))).toBe(true),
    5000,
  );
  // Nothing cancels the first launch explicitly: starting another one does. As a guest launch it
  // must also work without an account, which the last two expectations check.
  const other = launch({ ...COVE, serverId: 'bay', guest: true });
  expect(await slow).toEqual({ success: false, cancelled: true });
  expect(await other).toEqual({ success: true });
  const channels = host.page.messages.flatMap((said) => (said.kind === 'event' ? said.channel : []));
  const order = channels.filter((channel) => /launch-(?:started|ended|ready)$/.test(channel));
  // The end of the first launch must reach the page before the start of the second, or the page
  // would take it for the end of the new launch.
  expect(order).toEqual(['started', 'ended', 'started', 'ready'].map((what) => `client-launch-${what}`));
  expect(ends()).toEqual([{ exitCode: null, cancelled: true }]);
  // The first launch never got as far as the launcher, so the call at this index belongs to the
  // second.
  const { args, account } = await nextCall(before);
  expect(account).toBeUndefined();
  expect(args).not.toContain('-a');
});

it('cancelling ends the game with its launcher', async () => {
  const before = launcher.calls.length;
  await launch(COVE);
  const { pid, game } = await nextCall(before);
  expect([pid, game].map(isAlive)).toEqual([true, true]);
  expect(ends()).toEqual([]);
  await host.ask('client-launch-cancel');
  // Checked without polling: the cancellation may answer only when both the launcher and its game
  // are gone.
  expect([pid, game].filter(isAlive)).toEqual([]);
});

it('a running game survives other launches and the end of the application', async () => {
  const before = launcher.calls.length;
  await launch(COVE);
  const { game } = await nextCall(before);
  // The mod has a local source and its file does not exist, so this launch fails during
  // preparation, while the first game is running.
  const playing = { ...COVE, requiredMods: [{ ...LANTERN, source: 'local', fileName: 'gone.jar' }] };
  expect(await launch(playing)).toMatchObject({ success: false, failure: { code: 'clientModMissing' } });
  await family.endLaunchPreparation();
  expect(isAlive(game)).toBe(true);
});

it('cancelling does not end an earlier game in the same folder', async () => {
  const before = launcher.calls.length;
  await launch(COVE);
  await launch(COVE);
  const games = [await nextCall(before), await nextCall(before + 1)];
  await host.ask('client-launch-cancel');
  // Both games run in the same folder. The cancellation belongs to the latest launch, so the first
  // must stay alive and just the second ends.
  expect(games.map(({ game }) => isAlive(game))).toEqual([true, false]);
});

it('quitting right after a cancellation waits until a stubborn launcher is gone', async () => {
  const [program, noted] = [join(home, 'stubborn'), join(home, 'stubborn-pid')];
  // The shell program ignores the signal TERM, notes its process id and then loops, so a polite
  // request does not end it.
  writeFileSync(
    program,
    `#!/bin/sh\ntrap '' TERM\necho $$ > ${noted}\necho Launched\nwhile :; do sleep 1; done\n`,
  );
  chmodSync(program, 0o755);
  vi.stubEnv('VEZORIVARIVE_GAME_LAUNCHER', program);
  try {
    await launch(COVE);
    // The file may not exist yet, in which case reading throws; waitFor catches that and tries
    // again until the noted process is alive.
    const pid = await vi.waitFor(() => {
      const found = Number(readFileSync(noted, 'utf8'));
      expect(isAlive(found)).toBe(true);
      return found;
    }, 5000);
    // Deliberately not awaited: the application quits while the cancellation is still waiting for
    // the launcher. The process must be gone as soon as the quit step returns.
    void host.ask('client-launch-cancel');
    await family.endLaunchPreparation();
    expect(isAlive(pid)).toBe(false);
  } finally {
    // The variable is set once for all tests, so it has to point to the script again, even after a
    // failed expectation.
    vi.stubEnv('VEZORIVARIVE_GAME_LAUNCHER', launcher.environment.VEZORIVARIVE_GAME_LAUNCHER);
  }
});

it('a reloaded page shows the current launch', async () => {
  // The slow catalogue holds the launch in its preparation, long enough to look at it twice.
  catalogue.behave({ delayMs: 20_000 });
  const launched = launch({ ...COVE, requiredMods: [{ ...LANTERN, id: 'GearsMod', modVersion: 'latest' }] });
  await host.page.until(() => lines().includes('Syncing client mods...') || lines().length > 1);
  const before = lines();
  // Emptying the messages plays the part of a reload: what follows is just what a new page is
  // sent.
  host.page.messages.length = 0;
  family.sendClientLaunch();
  expect(host.page.received('client-launch-started')).toHaveLength(1);
  expect(lines()).toEqual(before);
  await host.ask('client-launch-cancel');
  expect(await launched).toEqual({ success: false, cancelled: true });
  host.page.messages.length = 0;
  family.sendClientLaunch();
  // After a cancellation there is no current launch, so a new page must get nothing at all.
  expect(host.page.messages).toEqual([]);
});

/**
 * Kills the recorded processes that are alive and waits until they are gone, since a signal
 * returns before the process has ended. The next test needs this, because a game folder is moved
 * only when no game runs in it.
 */
async function endGames(): Promise<void> {
  const playing = launcher.calls.flatMap(({ pid, game }) => [pid, game]).filter(isAlive);
  for (const id of playing) process.kill(id, 'SIGKILL');
  await vi.waitFor(() => expect(playing.filter(isAlive)).toEqual([]), 5000);
}

it('keeps the game settings of the player when the server is linked to the cloud', async () => {
  const before = launcher.calls.length;
  await host.addServer('bay', {});
  // Hides the path function of the same name within this test, so paths are built as templates
  // here.
  const join = { ...COVE, serverId: 'bay' };
  await launch(join);
  const { cwd } = await nextCall(before);
  writeFileSync(`${cwd}/options.txt`, 'fov:1.0\nnarrator:0\n');
  const linked = { ...join, supabaseServerId: 'cloud-bay' };
  await launch(linked);
  expect((await nextCall(before + 1)).cwd).toBe(cwd); // a game is still running in this folder
  await endGames();
  await launch(linked);
  const moved = await nextCall(before + 2);
  // The folder is named after the cloud id once there is one: bay-client-instance becomes
  // cloud-bay-client-instance. It is moved, not copied, so the old one must be missing.
  expect(moved.cwd).toBe(cwd.replace('bay-client', 'cloud-bay-client'));
  expect(readFileSync(`${moved.cwd}/options.txt`, 'utf8')).toContain('fov:1.0');
  expect(existsSync(cwd)).toBe(false);

  // A kept copy of a shared world gets a new id when it is shared anew.
  await endGames();
  const { updateServerInList } = await import('../services/servers/list');
  // Setting the link and removing it again makes the game folder return to its name without the
  // cloud id. The launch with a new cloud id then has to pick up the settings from there.
  await updateServerInList('bay', { supabaseLocalServerId: 'cloud-bay' });
  await updateServerInList('bay', { supabaseLocalServerId: undefined });
  await vi.waitFor(() => expect(existsSync(cwd)).toBe(true), 5000);
  await launch({ ...join, supabaseServerId: 'cloud-new' });
  const renamed = await nextCall(before + 3);
  expect(readFileSync(`${renamed.cwd}/options.txt`, 'utf8')).toContain('fov:1.0');
});

/**
 * Inserts a server for the player's account and returns its id. Column names and placeholders both
 * come from the row's keys: without extra fields this gives (owner,server_name,visibility) and
 * ($1,$2,$3). Given fields come last and so replace the defaults.
 */
async function addServer(fields: Readonly<Record<string, unknown>> = {}): Promise<string> {
  const row = { owner: userIdOf('mara@example.org'), server_name: 'Bay', visibility: 'public', ...fields };
  await cloud.accounts.open('mara@example.org');
  const [{ id } = { id: '' }] = await cloud.query<{ id: string }>(
    `insert into servers (${Object.keys(row)}) values (${Object.keys(row).map((_, at) => `$${at + 1}`)}) returning id`,
    Object.values(row),
  );
  return id;
}

it('refuses banned players and players missing on the whitelist before any download', async () => {
  const before = launcher.calls.length;
  const serverId = await addServer({ whitelist_enabled: true });
  const join = { ...COVE, serverId };
  expect(await launch(join)).toMatchObject({
    notWhitelisted: true,
    serverId,
    minecraftUsername: 'Mara',
    minecraftId: MARA_ID,
  });
  // The table name is put into the text because a placeholder can stand only for a value. By
  // default it lists the player by the id of the signed-in account.
  const list = (table: string, server = serverId, player = MARA_ID) =>
    cloud.query(
      `insert into ${table} (server_id, minecraft_username, minecraft_id) values ($1, 'Mara', $2)`,
      [server, player],
    );
  await list('server_whitelist');
  expect(await launch(join)).toEqual({ success: true });
  // In offline mode, a server calculates the player's id from the name.
  const nameAlone = await addServer({ whitelist_enabled: true, online_mode: false });
  const joinThere = { ...COVE, serverId: nameAlone };
  expect(await launch(joinThere)).toMatchObject({ notWhitelisted: true });
  const offlineId = '43662e96-f9ff-3894-a256-07f489246f9b';
  await list('server_whitelist', nameAlone, offlineId);
  expect(await launch(joinThere)).toEqual({ success: true });
  // The player is still on the whitelist of this server, so this also shows that a ban outweighs
  // it.
  await list('server_banlist');
  const message = 'You are banned from this server.';
  expect(await launch(join)).toEqual({ success: false, banned: true, message });
  // If the cloud cannot say who is banned, the launch goes ahead, although the ban from above
  // still exists.
  cloud.behave({ refuse: 500 });
  expect(await launch(join)).toEqual({ success: true });
  // Three of the launches succeeded, so the last has index before + 2. Waiting for it lets the
  // cleanup find its processes.
  await nextCall(before + 2);
});

it('joins a friend directly, with the mods for the direct connection', async () => {
  const before = launcher.calls.length;
  const [serverId, other] = [await addServer(), await addServer()];
  const [friend, self] = [userIdOf('mara@example.org'), host.id];
  await cloud.query('insert into friends (requester_user, receiver_user) values ($1, $2)', [friend, self]);
  for (const id of [serverId, other]) {
    const addresses = [id, friend, '25565', '192.0.2.7'];
    await cloud.query(
      'insert into servers_p2p_info (id, published_by, port, ipv4) values ($1, $2, $3, $4)',
      addresses,
    );
  }
  await launch({ ...COVE, serverId, serverAddress: 'bay.example.org' });
  const { args, cwd } = await nextCall(before);
  expect(args).not.toContain('--join-server');
  // The address is not given to the game as a server to join; the mod gets port, node address and
  // tunnel address as system properties instead.
  expect(args).toEqual(
    expect.arrayContaining(
      ['local_port=25565', 'node_ip=192.0.2.7', 'playit_addr=bay.example.org'].map(
        (own) => `--jvm-arg=-Dp2p.${own}`,
      ),
    ),
  );
  const library = join(cwd, 'mods/fabric-api-0.116.7+1.21.1.jar');
  expect(existsSync(library)).toBe(true);

  // Another server's first join uses the same mods, even if the catalogue does not answer.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 600_000 }); // the remembered answers have expired
  catalogue.behave({ refuse: 'connection' });
  await launch({ ...COVE, serverId: other, serverAddress: 'bay.example.org' });
  vi.useRealTimers();
  catalogue.behave();
  expect((await nextCall(before + 1)).args).not.toContain('--join-server');

  // The game would not start with a library for the old version.
  await launch({ ...COVE, serverId, serverAddress: 'bay.example.org', mcVersion: '1.20.1' });
  // For this version the launch returns to the ordinary join by address, and the library that the
  // first launch put into the same folder has to go.
  expect((await nextCall(before + 2)).args).toContain('--join-server');
  expect(existsSync(library)).toBe(false);
});

it('players get the library that the mods of a new server need', async () => {
  const before = launcher.calls.length;
  const fit = { gameVersion: '1.21.1', loader: 'fabric' };
  await host.addServer('owls', { serverType: 'fabric', version: fit.gameVersion });
  expect(await host.runtime.startExistingServer('owls')).toEqual({ success: true });
  const { installFromModrinth } = await import('../services/content/installed');
  await installFromModrinth('owls', { 'night-owls': 'Night Owls' }, fit, 'server');
  // The list of required mods is read after the restart; it should by then hold the installed mod
  // together with the library it depends on.
  expect(await host.runtime.restartExistingServer('owls')).toEqual({ success: true }); // loads the mods
  const { readServerList } = await import('../services/servers/list');
  const requiredMods = (await readServerList()).find(({ id }) => id === 'owls')?.required_mods;
  await launch({ ...COVE, serverId: 'owls', requiredMods });
  const { cwd, game } = await nextCall(before);
  expect(readdirSync(join(cwd, 'mods'))).toEqual(['fabric-api-0.116.7+1.21.1.jar', 'night-owls-1.0.0.jar']);
  // Gives the game time to end over a missing library, as it does in the counter-check below,
  // before it is seen as running.
  await new Promise((resolve) => setTimeout(resolve, 500));
  expect(isAlive(game)).toBe(true);

  // The same mod without its library: the game's complaint proves that the check above can fail.
  const owls = requiredMods?.filter(({ name }) => name === 'Night Owls');
  await launch({ ...COVE, serverId: 'elsewhere', requiredMods: owls });
  await vi.waitFor(() => expect(lines().join()).toContain('requires any version of fabric-api'), 5000);
}, 90_000);

// A row without a loader takes fabric from the base options. Vanilla is written without a prefix,
// fabric with one colon, and the loaders with a version of their own with two. The forge row needs
// the id of the server added at the start, which knows its loader version.
it.each([
  [{ mcVersion: '1.12.2', loader: 'vanilla' }, '1.12.2', 8],
  [{ mcVersion: '1.14 Pre-Release 5' }, 'fabric:1.14 Pre-Release 5', undefined],
  [{ mcVersion: '1.21.10', loader: 'neoforge' }, 'neoforge::21.10.44-beta', undefined],
  [{ mcVersion: '1.20.1', loader: 'forge', serverId: 'anvil' }, 'forge::1.20.1-47.2.0', undefined],
  [{ mcVersion: '26.1-snapshot-1', loader: 'neoforge' }, 'neoforge::26.1.0.0-alpha.3+snapshot-1', undefined],
] as const)('%j starts %s', async (options, version, java) => {
  const before = launcher.calls.length;
  const place = join(host.folder, 'user-data/java/jdk-8/bin');
  mkdirSync(place, { recursive: true });
  writeFileSync(join(place, 'java'), '');
  expect(await launch({ ...COVE, ...options })).toEqual({ success: true });
  const { args } = await nextCall(before);
  expect(optionOf(args, 'start')).toBe(version);
  // Just the first row names a Java version: 1.12.2 must choose the Java 8 placed here, not the
  // Java 21 from the setup.
  if (java) expect(optionOf(args, '--jvm')).toContain(`jdk-${java}`);
});

it('joins a server on this computer by its local address while it is running, with the mods of its folder', async () => {
  const link = { supabaseLocalServerId: 'cloud-mill' };
  const port = await freePort();
  // The game reports 1.20.4 while the list says 1.21.1, so the test can tell which of the two the
  // launch follows.
  const game = { version: '1.20.4', properties: { 'server-port': port } };
  const serverPath = await host.addServer('mill', { ...link, version: '1.21.1' }, game);
  mkdirSync(join(serverPath, 'mods'));
  writeFileSync(join(serverPath, 'mods/wheel.jar'), 'wheel');
  const wheel = { ...LANTERN, source: 'custom', name: 'Wheel', fileName: 'wheel.jar' };
  // There is no local id, so the server on this computer can be found just by its cloud link.
  const options = { ...COVE, serverId: undefined, supabaseServerId: 'cloud-mill', requiredMods: [wheel] };
  const joined = async () => {
    const before = launcher.calls.length;
    expect(await launch({ ...options, serverAddress: 'friend.example.org' })).toEqual({ success: true });
    return nextCall(before);
  };
  // The server is not running yet, so the friend's address is used, but the custom mod already
  // comes from the server's folder.
  const away = await joined();
  expect(optionOf(away.args, '--join-server')).toBe('friend.example.org');
  expect(existsSync(join(away.cwd, 'mods/wheel.jar'))).toBe(true);
  await host.runtime.startExistingServer('mill');
  await vi.waitFor(() => expect(host.runtime.getCachedServerStatus('mill')?.version).toBe('1.20.4'));
  // The start takes another port when a program has the wanted one.
  const used = host.runtime.getCachedServerStatus('mill')?.ports?.java;
  expect(used).toBeGreaterThanOrEqual(port);
  // The running server still uses the old port.
  const { updateServerProperties } = await import('../services/servers/properties');
  // Writes a port that the running server does not use; the launch must still join by the port
  // from its status.
  await updateServerProperties({ id: 'mill', serverPath }, { 'server-port': port - 1 });
  const { args } = await joined();
  expect(optionOf(args, 'start')).toBe('fabric:1.20.4');
  expect(optionOf(args, '--join-server')).toBe('127.0.0.1');
  expect(optionOf(args, '--join-server-port')).toBe(String(used));
}, 90_000);

it("takes mods from the signed-in user's copy of a shared world, not from another user's", async () => {
  const copyOf = (id: string, supabaseUserId: string) =>
    host.addServer(id, { supabaseLocalServerId: 'cloud-forge', supabaseUserId });
  // The other user's copy is added first and has no mods folder. A search by the cloud link alone
  // could stop there and would not find the jar.
  await copyOf('copy-of-other', 'somebody-else');
  mkdirSync(join(await copyOf('own-copy', host.id), 'mods'));
  writeFileSync(join(host.folder, 'own-copy/mods/anvil.jar'), 'anvil');
  const anvil = { ...LANTERN, source: 'custom', name: 'Anvil', fileName: 'anvil.jar' };
  const options = { ...COVE, serverId: 'cloud-forge', serverAddress: 'friend.example.org' };
  expect(await launch({ ...options, requiredMods: [anvil] })).toEqual({ success: true });
});

it('asks a running server of this computer who may join, by the settings with which it runs', async () => {
  const serverPath = await host.addServer('lodge', {}, { properties: { 'white-list': true } });
  const server = { id: 'lodge', serverPath };
  // Writes one of the server's player files: with fields it holds one entry for the player,
  // without them an empty list.
  const list = (file: string, fields?: object) =>
    writeFileSync(join(serverPath, file), JSON.stringify(fields ? [{ uuid: MARA_ID, ...fields }] : []));
  const answer = () => launch({ ...COVE, serverId: 'lodge' });
  await host.runtime.startExistingServer('lodge');
  await vi.waitFor(() => expect(host.runtime.getCachedServerStatus('lodge')?.status).toBe('online'));
  expect(await answer()).toMatchObject({ notWhitelisted: true });
  // An operator may join although the whitelist does not name them. Emptying the file afterwards
  // takes this away again for the next checks.
  list('ops.json', { level: 4 });
  expect(await answer()).toEqual({ success: true });
  list('ops.json');
  const { updateServerProperties } = await import('../services/servers/properties');
  await updateServerProperties(server, { 'white-list': false }); // for the next start
  expect(await answer()).toMatchObject({ notWhitelisted: true });
  await host.runtime.sendCommand('lodge', 'whitelist off');
  // The command takes effect a little later, so the launch is repeated until it is accepted.
  await vi.waitFor(async () => expect(await answer()).toEqual({ success: true }), 5000);
  // The expiry of this ban has passed, so it no longer counts; the one written next never expires
  // and refuses the player.
  list('banned-players.json', { expires: '2024-01-05 12:34:56 +0000' });
  expect(await answer()).toEqual({ success: true });
  list('banned-players.json', { expires: 'forever' });
  expect(await answer()).toMatchObject({ banned: true });
}, 90_000);

// The first value has the form of a launcher option instead of an address, the second adds further
// text to a version. Neither may become an argument of the launcher, so both end with a code for
// the page.
it.each<[string, ClientLaunchOptions, string]>([
  ['an invalid address', { serverAddress: '--mc-dir=/' }, 'joinAddressUnclear'],
  ['an invalid version', { mcVersion: '1.21:0.1 --x' }, 'gameVersionUnclear'],
])('%s is refused with a reason', async (_what, options, code) => {
  const refusal = await launch({ ...COVE, ...options });
  expect(refusal).toMatchObject({ success: false, failure: { code } });
  expect(lines().at(-1)).toMatch(/^Launch failed: /);
  // The reason arrives three ways: as the answer, as the last log line and inside the event that
  // ends the launch.
  expect(ends()).toEqual([{ exitCode: null, refusal }]);
});
