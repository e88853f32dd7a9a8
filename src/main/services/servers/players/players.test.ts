/*
 * Sends player requests through the test page and checks the answers, the player files on disk and
 * the list of online players. The tests share one setup, so they keep apart by using the server
 * ids `a`, `new` and `b`. The first test takes `a` through three states in order: stopped, control
 * service without a game, and game running. Its steps build on the lists and players left by
 * earlier ones, so their order matters. The last test also uses the content handlers and writes
 * properties directly.
 */
import { existsSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { playerId } from '../../../../../sandbox/stand-ins/player-id';
import { setUpServers } from '../running/testing/setup';

// The first test starts a server and waits up to 10 seconds at several points, which does not fit
// into the default limit of vitest.
vi.setConfig({ testTimeout: 120_000 });

let setup: Awaited<ReturnType<typeof setUpServers>>;
beforeAll(async () => {
  setup = await setUpServers();
  // Imported dynamically, so that this file does not load the handlers before the setup has
  // finished.
  (await import('.')).registerPlayerHandlers();
});
afterAll(() => setup.leave());

/**
 * The request is spread last, so a `serverId` in it replaces the default `a`. The later tests
 * reach `new` and `b` that way.
 */
const ask = (channel: string, request: object) => setup.page.ask(channel, { serverId: 'a', ...request });
const log = () => setup.runtime.getLogCacheForServer('a').join('\n');

it('changes the player lists of a stopped and a running server, and adds no other commands to the console', async () => {
  const folder = await setup.addServer('a', {}, { properties: { 'level-name': 'w' } });
  const read = (name: string) => readFileSync(join(folder, name), 'utf8');
  // Inserts dashes after 8, 12, 16 and 20 characters of the id, which gives the usual 8-4-4-4-12
  // form of a UUID.
  const cached = ['Mara', 'Bo'].map((name) => ({
    uuid: playerId(name).replace(/^(.{8})(.{4})(.{4})(.{4})/, '$1-$2-$3-$4-'),
    name,
  }));
  writeFileSync(join(folder, 'usercache.json'), JSON.stringify(cached));
  // The double space and `2.0` would not survive parsing and serializing as JSON. They show below
  // that adding an operator leaves the text of existing entries alone.
  writeFileSync(join(folder, 'ops.json'), '[\n  {"name": "Steve",  "level": 2.0}\n]\n');

  const notRunning = (purpose: string) => ({
    success: false,
    error: `Server is not running. Please start the server first to ${purpose}.`,
    failure: { code: 'serverMustRun', values: { server: 'a' } },
  });
  expect(await ask('make-operator', { playerName: 'Mara' })).toEqual(notRunning('manage operators'));
  // The same change that `make-operator` refuses works here without a game, because it goes into
  // `ops.json`.
  expect(await ask('modify-player', { command: 'op Mara' })).toEqual({ success: true });
  expect(read('ops.json')).toContain('[\n  {"name": "Steve",  "level": 2.0},\n');
  // The control service is running now, but no game.
  expect(await ask('kick-non-whitelisted', {})).toEqual({ success: true });
  expect(await ask('ban-player', { playerName: 'Mara' })).toEqual(notRunning('ban players'));
  // The lower-case `steve` has to remove the entry `Steve`, so names are matched regardless of
  // case. What remains is Mara, with the UUID from `usercache.json`.
  expect(await ask('modify-player', { command: 'deop steve' })).toEqual({ success: true });
  expect(JSON.parse(read('ops.json'))).toEqual([expect.objectContaining(cached[0])]);

  await setup.runtime.startExistingServer('a');
  expect(await ask('modify-player', { command: 'whitelist add Bo' })).toEqual({ success: true });
  // The game in this setup lets a player join on the command `join`. Mara is an operator, Bo is on
  // the whitelist and Zoe is neither, so Zoe alone may be kicked.
  for (const name of ['Mara', 'Bo', 'Zoe']) await setup.runtime.sendCommand('a', `join ${name}`);
  await vi.waitFor(() => expect(setup.runtime.getOnlinePlayersForServer('a')).toHaveLength(3), 10_000);
  expect(await ask('kick-non-whitelisted', {})).toEqual({ success: true });
  // Polls, because the online list follows the game with a delay. The comparison includes the
  // order of the names.
  const online = (names: string[]) =>
    vi.waitFor(() => expect(setup.runtime.getOnlinePlayersForServer('a')).toEqual(names), 10_000);
  await online(['Mara', 'Bo']); // an operator and a guest
  expect(log()).toContain('Zoe lost connection: You are not on the whitelist');
  expect(await ask('ban-player', { playerName: 'Bo', reason: 'too loud' })).toEqual({ success: true });
  // The request itself is valid, but the game refuses it. Its reply must arrive as `answer`
  // instead of being reported as a success.
  expect(await ask('ban-player', { playerName: 'No.Body' })).toMatchObject({
    success: false,
    failure: { code: 'gameRefused', values: { server: 'a', answer: 'That player does not exist' } },
  });
  expect(await ask('add-whitelist-player', { playerName: 'Zoe' })).toEqual({ success: true });
  expect(await ask('modify-player', { command: 'ban Mara', reason: 'too late' })).toEqual({ success: true });
  await online([]);
  expect(JSON.parse(read('banned-players.json'))).toMatchObject([
    { name: 'Bo', reason: 'too loud' },
    { name: 'Mara', reason: 'too late' },
  ]);

  // These requests must fail before they reach the console. A line break would end the command
  // there and start another: `op Mara\nstop` would also stop the server. The reason of a ban has
  // the same rule as the name, in both channels that accept one.
  for (const [channel, request, error] of [
    ['modify-player', { command: 'op Mara\nstop' }, /cannot be the name/],
    ['modify-player', { command: 'kick Mara' }, /^Unsupported command for modification$/],
    ['modify-player', { command: 'op' }, /^Missing player name$/],
    ['make-operator', { playerName: 'Mara\rstop' }, /cannot be the name/],
    ['ban-player', { playerName: 'Mara', reason: 'bad\nop Zoe' }, /in one line/],
    ['modify-player', { command: 'ban Mara', reason: 'bad\nop Zoe' }, /in one line/],
    ['delete-player-data', { playerName: 'Mara' }, /^Could not resolve player ID \(UUID\/XUID\) for 'Mara'$/],
    ['delete-player-data', { playerName: '@a', playerId: '1' }, /cannot be the name/],
  ] as const) {
    expect(await ask(channel, request)).toMatchObject({
      success: false,
      error: expect.stringMatching(error),
    });
  }
  // If a `stop` from the table had reached the game, the last status would no longer be `online`.
  expect(setup.page.statuses('a').at(-1)).toBe('online');

  // The name alone could not be resolved in the table above, so this request passes the UUID.
  const mara = cached[0]?.uuid;
  expect(await ask('delete-player-data', { playerId: mara })).toEqual({
    success: true,
    message: `Successfully deleted data files for player ${mara}`,
  });
  expect(JSON.parse(read('ops.json'))).toEqual([]);
});

it('refuses changes that the other members of a shared server would not get', async () => {
  // The same kind of whitelist command succeeded on `a`. The pending setup is what makes the
  // difference here.
  await setup.addServer('new', { multihostSetupPending: true });
  const command = 'whitelist add Mara';
  expect(await ask('modify-player', { serverId: 'new', command })).toMatchObject({
    failure: { code: 'playersOfNewCopy', values: { server: 'new' } },
  });
});

it('reports why a moving or missing folder cannot be changed', async () => {
  const { writeServerProperties } = await import('../properties');
  (await import('../../content/installed')).registerInstalledContentHandlers();
  const serverPath = await setup.addServer('b', { serverType: 'fabric' });
  const server = { id: 'b', name: 'b', serverPath };
  const filePaths = [join(setup.folder, 'a', 'server.jar')];
  // The handlers answer with a failure, whereas `writeServerProperties` rejects. Its error is
  // caught and used as the answer, since both carry `failure.code`.
  const checkAreRefused = async (code: string) => {
    const answers = await Promise.all([
      ask('modify-player', { serverId: 'b', command: 'whitelist add Mara' }),
      ask('delete-player-data', { serverId: 'b', playerId: '1' }),
      ask('import-server-mod-files', { serverId: 'b', filePaths }),
      writeServerProperties(server, 'motd=changed\n').catch((error) => error),
    ]);
    for (const answer of answers) expect(answer).toMatchObject({ failure: { code } });
  };
  // The requests are awaited while the lock is held. A change that waited for the lock would
  // therefore never finish, so they have to be refused at once.
  await setup.list.withFolderLock(server, () => checkAreRefused('serverFolderHeld'));
  renameSync(serverPath, `${serverPath}-elsewhere`);
  await checkAreRefused('serverFolderMissing');
  // A refused change must not create the folder again, for example to put a new
  // `server.properties` into it.
  expect(existsSync(serverPath)).toBe(false);
});
