/*
 * Runs the live services end to end against a sandbox game in a real folder, with a window that
 * records what it receives. A test adds a server, then starts its game, its file watchers or both,
 * and acts through channels, console commands or file changes. Results arrive asynchronously, so
 * most checks poll with waitFor. The host, the imported modules and their caches are shared by all
 * tests, which is why each test uses its own server id and folder.
 */
import { existsSync } from 'node:fs';
import { appendFile, mkdir, readFile, rename, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, beforeEach, expect, it, vi } from 'vitest';
import type { StoredServer } from '#shared/types/server-record';
import { type InstalledGame, installGame } from '../../../../../sandbox/game';
import { setUpHost } from '../../../testing/host';
import type { WatchingWindow } from '../running/testing/window';

let host: Awaited<ReturnType<typeof setUpHost>>;
let page: WatchingWindow;
let live: typeof import('.');
let services: typeof import('../control-service');
let list: typeof import('../list');
let serverId: string;
let dir: string;

// The service modules are loaded here, after the host is set up; the `typeof import` types above
// load nothing at run time.
beforeAll(async () => {
  host = await setUpHost();
  page = host.page;
  live = await import('.');
  services = await import('../control-service');
  list = await import('../list');
  live.registerServerLiveHandlers();
});
// The servers are stopped while the host still exists.
afterAll(async () => {
  await services.stopAllMcServers();
  await host.leave();
});

// Emptying the recorded messages lets each test count from zero. The id also names the folder, so
// tests share neither cached data nor files.
beforeEach(({ task }) => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  page.messages.length = 0;
  serverId = task.id;
  dir = join(host.folder, task.id);
});
// Runs after a failed test too, so its watchers do not outlive it.
afterEach(() => live.stopWatchersAsync(serverId));

/** The console messages that the window has received. */
const consoleText = () =>
  page
    .received<{ message: string; cleared?: boolean }>('server-console-output')
    .map(({ message, cleared }) => (cleared ? 'cleared' : message))
    .join('\n');

/**
 * The game is installed before the server is listed. `fields` is spread last, so it can add a
 * server type or replace a default.
 */
async function addServer(game: InstalledGame = {}, fields: Partial<StoredServer> = {}): Promise<void> {
  await installGame(dir, game);
  await list.upsertServerInList({ id: serverId, name: serverId, serverPath: dir, ...fields });
}

/** Connects the console like the start of a server. */
async function startGame(): Promise<void> {
  const service = await services.getOrSpawnMcConnectionForServerId(serverId);
  services.relayConsoleWs(service, {
    serverId,
    onLine: (line) => live.addLogLineToCache(serverId, line),
    onPlayers: (players) => live.onPlayerListUpdate(serverId, players),
    onStatus: (status) => live.setCachedServerStatus({ serverId, status: status as 'online' }),
    // The game is started only once the console connection is open, so its first lines are not
    // missed.
    onOpen: () =>
      void services.askService(service, 'POST /start', { body: { ramMB: 64, allowUnprotectedJava: true } }),
  });
  services.relayPerformanceWs(service, serverId, (point) => live.broadcastPerformanceUpdate(serverId, point));
  // Either text marks a finished start, so the same helper serves Java and Bedrock games.
  await vi.waitFor(
    () => expect(live.getLogCacheForServer(serverId).join()).toMatch(/Done \(|Server started/),
    20_000,
  );
  // Entered by hand, because refreshing the online players refuses a server that is not in this
  // set.
  live.activeProcesses.add(serverId);
}

it('sends the complete console in order to subscribed windows, and tracks online players', async () => {
  await addServer();
  await page.ask('subscribe-logs', serverId);
  // The second subscription must not double the lines, but it counts: it takes two unsubscriptions
  // below to end the messages. Monitoring twice, in contrast, still counts as one.
  await page.ask('subscribe-logs', serverId);
  await page.ask('monitor-server-performance', serverId);
  expect(await page.ask('monitor-server-performance', serverId)).toEqual({ success: true, count: 1 });
  await startGame();
  expect(await live.sendCommand(serverId, '/join Mara')).toBe(true);
  await live.sendCommand(serverId, 'burst 5000');
  await live.sendCommand(serverId, 'join .Bo');
  await vi.waitFor(() => expect(live.getOnlinePlayersForServer(serverId)).toEqual(['Mara', '.Bo']), 20_000);
  // The game names a player once before this line.
  await vi.waitFor(() => expect(consoleText()).toContain('.Bo joined the game'), 20_000);
  const numbers = Array.from(consoleText().matchAll(/Line (\d+) of/g), ([, number]) => Number(number));
  // Any lost, repeated or swapped line of the burst would break the sequence from 1 to 5000.
  expect(numbers).toEqual(Array.from({ length: 5000 }, (_, index) => index + 1));
  const lines = (await page.ask('get-log-content', serverId)) as { content: string[] };
  // The window received every line live, but asking for the content afterwards returns just the
  // last 200.
  expect(lines.content).toHaveLength(200);
  expect(lines.content.at(-1)).toMatch(/\.Bo joined the game$/);

  // Empties only the cached status; both players are still in the game, so the refresh has to
  // bring them back.
  live.onPlayerListUpdate(serverId, []);
  expect(await page.ask('refresh-online-players', serverId)).toEqual({
    success: true,
    players: ['.Bo', 'Mara'],
    count: 2,
    max: 20,
  });
  // The status lists the players as they joined, unlike the answer above, and is updated
  // separately from it, hence the wait.
  const updated = { status: 'online', onlinePlayers: ['Mara', '.Bo'] };
  await vi.waitFor(() => expect(live.getCachedServerStatus(serverId)).toMatchObject(updated), 10_000);

  await vi.waitFor(() => expect(page.received('server-performance-update')).not.toEqual([]), 20_000);
  expect(page.received('server-performance-update')[0]).toMatchObject({
    serverId,
    timestamp: expect.any(Number),
  });
  // "2h" is not a known scale, so the history falls back to "5m" instead of failing.
  expect(await page.ask('request-server-history', serverId, '2h')).toMatchObject({
    success: true,
    data: expect.arrayContaining([expect.objectContaining({ timestamp: expect.any(Number) })]),
  });
  expect(await page.ask('stop-monitor-server-performance', serverId)).toEqual({
    success: true,
    remaining: 0,
  });

  await page.ask('unsubscribe-logs', serverId);
  live.clearLogCacheForServer(serverId);
  // One of the two subscriptions is left, so the window still hears that the log was cleared.
  expect(consoleText().endsWith('cleared')).toBe(true);
  await page.ask('unsubscribe-logs', serverId);
  const before = page.messages.length;
  live.addLogLineToCache(serverId, 'after unsubscribing');
  expect(page.messages).toHaveLength(before);
});

it('sends nothing to a server that does not run', async () => {
  await addServer();
  expect(await live.sendCommand(serverId, 'list')).toBe(false);
  expect(await page.ask('refresh-online-players', serverId)).toEqual({
    success: false,
    error: 'Server is not running',
  });
  // Without a service the history is empty, which counts as success, while the refresh above is
  // refused.
  expect(await page.ask('request-server-history', serverId)).toEqual({ success: true, data: [] });
});

it('saves the players of a Bedrock server, and updates them with "list"', async () => {
  await addServer({ edition: 'bedrock' }, { serverType: 'bedrock' });
  await writeFile(join(dir, 'usercache.json'), '[{"xuid":"7","name":"Ann"}]');
  await live.startWatchers(serverId);
  await page.ask('subscribe-player-data', serverId);
  await startGame();
  await live.sendCommand(serverId, 'join Some Player');
  const rows = () => page.received<{ players: unknown }>('player-data-updated').at(-1)?.players;
  // Ann comes from the file written before the start, and the new player from the join. The name
  // contains a space, which must survive the way from console line to row.
  await vi.waitFor(() => expect(rows()).toMatchObject([{ name: 'Ann' }, { name: 'Some Player' }]), 20_000);
  expect(JSON.parse(await readFile(join(dir, 'usercache.json'), 'utf8'))).toEqual([
    { xuid: '7', name: 'Ann' },
    { xuid: expect.stringMatching(/^\d+$/), name: 'Some Player' },
  ]);
  const answer = await page.ask('refresh-online-players', serverId);
  // Only connected players count here, so Ann is missing although she has a row.
  expect(answer).toMatchObject({ players: ['Some Player'], count: 1, max: 10 });
});

it('gets the players of a Paper server even if a plugin replaces "list"', async () => {
  // The server type in the list is what hasPlugins looks up, so it is set in addition to the
  // installed version.
  await addServer({ version: 'paper-1.21.4' }, { serverType: 'paper' });
  await mkdir(join(dir, 'plugins'));
  // The file is empty, so only its name and place can matter.
  await writeFile(join(dir, 'plugins/EssentialsX.jar'), '');
  await startGame();
  await live.sendCommand(serverId, 'join Mara');
  const answer = await page.ask('refresh-online-players', serverId);
  expect(answer).toMatchObject({ players: ['Mara'], count: 1, max: 20 });
});

it('watches the new folder of a server that was moved while its files were opened', async () => {
  await addServer();
  await live.startWatchers(serverId);
  const moved = `${dir}-moved`;
  await rename(dir, moved);
  await list.updateServerInList(serverId, { serverPath: moved });
  // Called without stopping the first watchers: a second start must notice the changed path and
  // follow the new folder.
  await live.startWatchers(serverId);
  const changes: unknown[] = [];
  const unfollow = live.onServerFileChange(({ text }) => void changes.push(text));
  await writeFile(join(moved, 'server.properties'), 'motd=Moved\n');
  await vi.waitFor(() => expect(changes).toEqual(['motd=Moved\n']), 20_000);
  unfollow();
});

it('watches the files of a server, and reports only complete ones', async () => {
  await addServer();
  // Written before the watchers start, so it belongs to the first snapshot and is not reported as
  // a change.
  await writeFile(join(dir, 'scheduled-tasks.json'), '[{"id":"old"}]');
  const changes: unknown[] = [];
  const unfollow = live.onServerFileChange(({ file, text }) => void changes.push([file, text]));
  await live.startWatchers(serverId);
  expect(await readFile(join(dir, 'banned-players.json'), 'utf8')).toBe('[]');
  expect(live.getSnapshotRawText(serverId, live.SCHEDULED_TASKS_FILE)).toBe('[{"id":"old"}]');
  await page.ask('subscribe-player-data', serverId);

  const mara = '[{"uuid":"1","name":"Mara"}]';
  // The first 20 characters end after `"name":`, which is not valid JSON, like a file caught in
  // the middle of being written.
  await writeFile(join(dir, 'whitelist.json'), mara.slice(0, 20));
  await vi.waitFor(() => expect(page.received('player-data-updated')).toHaveLength(1), 20_000);
  // Gives the watchers time to notice the half-written file, so that the empty list below means it
  // was held back.
  await new Promise((done) => setTimeout(done, 400));
  expect(changes).toEqual([]);
  await appendFile(join(dir, 'whitelist.json'), mara.slice(20));
  await vi.waitFor(() => expect(changes).toEqual([['whitelist.json', mara]]), 20_000);
  // The game replaces files instead of changing them.
  await writeFile(join(dir, 'ops.json.new'), mara);
  await rename(join(dir, 'ops.json.new'), join(dir, 'ops.json'));
  // An emptied file must not be reported. The three changes are the whitelist, ops.json and
  // server.properties, and the last two may come in either order.
  await writeFile(join(dir, live.SCHEDULED_TASKS_FILE), '');
  await writeFile(join(dir, 'server.properties'), 'motd=Hi\n');
  await vi.waitFor(() => expect(changes).toHaveLength(3), 20_000);
  expect(changes).toEqual(
    expect.arrayContaining([
      ['ops.json', mara],
      ['server.properties', 'motd=Hi\n'],
    ]),
  );
  // The entries from both lists share the uuid "1", so they become one row with both flags.
  expect(page.received('player-data-updated').at(-1)).toEqual({
    serverId,
    players: [{ id: '1', uuid: '1', name: 'Mara', isOp: true, isWhitelisted: true, isBanned: false }],
  });

  await live.stopWatchersAsync(serverId);
  await writeFile(join(dir, 'whitelist.json'), '[]');
  await new Promise((done) => setTimeout(done, 400));
  unfollow();
  expect(changes).toHaveLength(3);
});

it('updates the players when a ban ends or a list is deleted', async () => {
  await addServer();
  const player = { uuid: '1', name: 'Mara' };
  // Turns the ISO time into the format of the ban list: "2999-01-05T12:34:56.789Z" becomes
  // "2999-01-05 12:34:56 +0000". Cutting the milliseconds makes the ban end two to three seconds
  // from now.
  const expires = new Date(Date.now() + 3000).toISOString().replace(/T(.*)\..*/, ' $1 +0000');
  await writeFile(join(dir, 'banned-players.json'), JSON.stringify([{ ...player, expires }]));
  await writeFile(join(dir, 'whitelist.json'), JSON.stringify([player]));
  await live.startWatchers(serverId);
  await page.ask('subscribe-player-data', serverId);
  const shown = () => page.received('player-data-updated').at(-1);
  // Needs no waiting, because the subscription sends the current rows before it answers.
  expect(shown()).toMatchObject({ players: [{ isBanned: true, isWhitelisted: true }] });
  // No file changes when the ban ends, so the new rows can only come from the timer set for that
  // moment.
  await vi.waitFor(() => expect(shown()).toMatchObject({ players: [{ isBanned: false }] }), 20_000);
  await rm(join(dir, 'whitelist.json'));
  // With the ban over and the whitelist gone, nothing lists the player any more, so the row
  // disappears.
  await vi.waitFor(() => expect(shown()).toMatchObject({ players: [] }), 20_000);
  await live.stopWatchersAsync(serverId);
});

it('follows the files of a server again whenever its drive is connected', async () => {
  await addServer();
  const changes: unknown[] = [];
  const unfollow = live.onServerFileChange(({ text }) => void changes.push(text));
  const unplugged = `${dir}-unplugged`;
  // Renaming the folder away stands for unplugging the drive, and renaming it back for connecting
  // it.
  await rename(dir, unplugged);
  await live.startWatchers(serverId);
  expect(await page.ask('subscribe-player-data', serverId)).toMatchObject({ success: false });
  // The second round shows that the folder is awaited again after it has vanished while being
  // watched. Messages add up, so round 2 expects two of them.
  for (const times of [1, 2]) {
    expect(existsSync(dir)).toBe(false);
    await rename(unplugged, dir);
    await vi.waitFor(() => expect(page.received('server-folder-returned')).toHaveLength(times), 20_000);
    // The uuid differs by round, so the text of round 1 cannot pass for the change of round 2.
    const whitelist = `[{"uuid":"${times}","name":"Mara"}]`;
    await writeFile(join(dir, 'whitelist.json'), whitelist);
    await vi.waitFor(() => expect(changes.at(-1)).toBe(whitelist), 20_000);
    await rename(dir, unplugged);
  }
  unfollow();
});

it('does not create a deleted folder again', async () => {
  await addServer();
  await live.startWatchers(serverId);
  await startGame();
  await rm(dir, { recursive: true });
  await vi.waitFor(() => expect(live.getCachedServerStatus(serverId)?.status).toBe('offline'), 20_000);
  await live.stopWatchersAsync(serverId);
  // Starting watchers normally leaves list files such as banned-players.json in the folder, so
  // this call could easily bring a deleted folder back.
  await live.startWatchers(serverId);
  await services.stopMcServerForDir(dir);
  expect(existsSync(dir)).toBe(false);
});
