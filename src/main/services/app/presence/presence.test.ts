/*
 * Checks the status texts by calling the functions directly, and the connection against a local
 * socket server that plays the Discord program. Before each test, a temporary folder is made, the
 * environment is pointed at it and the modules are reset, which is why the tests import the
 * presence code inside their bodies. The played program records what it receives in sentActivities
 * and answers the handshake, without which connecting would fail after its time limit. It can be
 * reached only once a test lets it listen.
 */
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { createServer, type Server, type Socket } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { activityOf, maxPlayersOf, type OnlineServer } from './activity';

const LOBBY: OnlineServer = {
  name: 'Lobby',
  serverType: 'paper',
  version: '1.21.1',
  players: 3,
  maxPlayers: 10,
};
const QUIET = { ...LOBBY, players: 0 };
const HIDDEN = { discordShowServers: false };

// Each row holds the servers, the preferences, then the expected details, state, small image and
// small text. The server of type "x" with an empty version shows both fallbacks: the label
// "Minecraft" and no version part.
it.each<[readonly OnlineServer[], object, ...(string | undefined)[]]>([
  [[], {}, 'Browsing VezorIvarive', undefined, undefined, undefined],
  [[LOBBY], {}, 'Running Server', 'Lobby • (3/10)', 'online_icon', 'Paper • v1.21.1'],
  [
    [{ ...LOBBY, isModpack: true }],
    {},
    'Running Server',
    'Lobby • (3/10)',
    'online_icon',
    'Modpack • v1.21.1',
  ],
  [
    [
      { ...QUIET, serverType: 'fabric' },
      { ...QUIET, serverType: 'forge', players: 1 },
    ],
    {},
    'Running 2 Servers',
    'Fabric, Forge • 1 player',
    'online_icon',
    'Multiple Servers',
  ],
  [[QUIET, QUIET], {}, 'Running 2 Servers', 'Paper • 0 players', 'online_icon', 'Multiple Servers'],
  [
    [{ ...QUIET, serverType: 'x', version: '' }],
    {},
    'Running Server',
    'Lobby • (0/10)',
    'online_icon',
    'Minecraft',
  ],
  [[], HIDDEN, 'VezorIvarive', undefined, undefined, undefined],
  [[LOBBY], HIDDEN, 'VezorIvarive', undefined, 'online_icon', undefined],
])('shows the servers %j with the preferences %j', (servers, preferences, details, state, image, text) => {
  const activity = activityOf(servers, preferences, { startedAt: 1, site: 'https://x' });
  expect(activity).toMatchObject({ details, timestamps: { start: 1 } });
  expect([activity?.state, activity?.assets.small_image, activity?.assets.small_text]).toEqual([
    state,
    image,
    text,
  ]);
  // No row sets discordShowSiteLink, and the button needs an explicit true.
  expect(activity).not.toHaveProperty('buttons');
});

it('shortens a long name to the length that Discord accepts', () => {
  const activity = activityOf([{ ...LOBBY, name: 'x'.repeat(200) }], {}, { startedAt: 1, site: '' });
  // The count takes 9 of the 128 characters, so the name is cut to 119: 118 times "x" and the
  // ellipsis.
  expect(activity?.state).toMatch(/^x+… • \(3\/10\)$/);
  expect(activity?.state).toHaveLength(128);
});

// In order: a number given as text, a value that is no number, a missing key that falls back to
// the record, and nothing at all.
it.each([
  [{ 'max-players': '10' }, 5, 10],
  [{ 'max-players': 'many' }, 5, 20],
  [{}, 5, 5],
  [undefined, undefined, 20],
])('with the properties %j and the record %s, the limit is %i players', (properties, recorded, most) => {
  expect(maxPlayersOf(properties, recorded)).toBe(most);
});

let folder: string;
let server: Server;
let program: Socket | undefined;
/** The messages to Discord: the handshake, then the activities. */
let sentActivities: unknown[];

const answer = (kind: number, text: string) => {
  const head = Buffer.alloc(8);
  head.writeUInt32LE(kind, 0);
  // Counting characters is enough because the answer is plain ASCII; other text would need its
  // length in bytes.
  head.writeUInt32LE(text.length, 4);
  // In pieces, as a socket may deliver it.
  program?.write(Buffer.concat([head.subarray(0, 3)]));
  // The first write ends inside the 8-byte head, so the reader has to keep 3 bytes until the rest
  // arrives.
  setTimeout(() => program?.write(Buffer.concat([head.subarray(3), Buffer.from(text)])), 5);
};

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'presence-'));
  sentActivities = [];
  server = createServer((socket) => {
    program = socket;
    socket.on('data', (data) => {
      // One piece of data can hold several messages, so the loop steps from head to head. It
      // relies on a piece never ending in the middle of a message.
      for (let at = 0; at < data.length; ) {
        const end = at + 8 + data.readUInt32LE(at + 4);
        const message = JSON.parse(data.toString('utf8', at + 8, end));
        // JSON leaves out an undefined activity, so a removed status is recorded as "nothing". The
        // handshake has no cmd and is kept whole.
        sentActivities.push(message.cmd ? (message.args.activity?.details ?? 'nothing') : message);
        // Of the messages sent, the handshake alone has a v. READY is what lets the connection
        // attempt resolve.
        if (message.v) answer(1, '{"cmd":"DISPATCH","evt":"READY"}');
        at = end;
      }
    });
    // Without a listener, a socket error would be thrown as an uncaught exception and end the test
    // run.
    socket.on('error', () => {});
  });
  await writeFile(join(folder, 'services.json'), '{"discordApplicationId":"123"}');
  // Outside Windows, this folder is the first one searched for Discord's sockets.
  vi.stubEnv('XDG_RUNTIME_DIR', folder);
  vi.stubEnv('VEZORIVARIVE_SERVICES', join(folder, 'services.json'));
  process.argv.push(`--user-data=${folder}`);
  // The connection, its generation and the preferences live in module state. After the reset, the
  // next import starts with fresh ones.
  vi.resetModules();
});
afterEach(async () => {
  process.argv.pop();
  vi.unstubAllEnvs();
  program?.destroy();
  server.close();
  await rm(folder, { recursive: true, force: true });
});

it.skipIf(process.platform === 'win32')(
  'shows running servers on Discord, as far as the player allows it',
  async () => {
    // Index 1 instead of 0 makes the search go past a path where nothing listens.
    await new Promise<void>((resolve) => server.listen(join(folder, 'discord-ipc-1'), resolve));
    const { initializeDiscordRPC, shutdownDiscordRPC } = await import('.');
    const { userPreferencesService } = await import('../preferences');
    // Messages arrive some time after the call that causes them, so the comparison is repeated
    // until it holds. It covers the whole list, hence also the order.
    const hears = (...expected: unknown[]) => vi.waitFor(() => expect(sentActivities).toEqual(expected));
    await userPreferencesService.initialize();
    await initializeDiscordRPC();
    const greeting = { v: 1, client_id: '123' };
    await hears(greeting, 'Browsing VezorIvarive');
    await userPreferencesService.set('discordShowServers', false);
    await hears(greeting, 'Browsing VezorIvarive', 'VezorIvarive');
    await userPreferencesService.set('discordPresenceEnabled', false);
    await hears(greeting, 'Browsing VezorIvarive', 'VezorIvarive', 'nothing');
    await shutdownDiscordRPC();
    // The first "nothing" comes from the preference, the second from closing, which removes the
    // activity before it disconnects.
    await hears(greeting, 'Browsing VezorIvarive', 'VezorIvarive', 'nothing', 'nothing');

    sentActivities = [];
    // The shutdown has removed the listener for preferences, so this change sends nothing by
    // itself.
    await userPreferencesService.set('discordPresenceEnabled', true);
    await initializeDiscordRPC();
    // discordShowServers is still false from above, so the new connection starts with the bare
    // product name.
    await hears(greeting, 'VezorIvarive');
    program?.destroy(); // Discord is closed
    await userPreferencesService.set('discordShowServers', true);
    await shutdownDiscordRPC();
    // After the loss, neither the changed preference nor the shutdown adds a message.
    expect(sentActivities).toEqual([greeting, 'VezorIvarive']);
  },
);

// The server does not listen here, so the search for a socket in the folder finds none. Both calls
// must still resolve, since a rejection would fail the test.
it('works without Discord', async () => {
  const { initializeDiscordRPC, updateDiscordActivity } = await import('.');
  await initializeDiscordRPC();
  await updateDiscordActivity();
  expect(sentActivities).toEqual([]);
});
