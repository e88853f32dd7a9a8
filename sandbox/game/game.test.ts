import { type ChildProcessWithoutNullStreams, spawn } from 'node:child_process';
import { createHash } from 'node:crypto';
import { createSocket } from 'node:dgram';
import { once } from 'node:events';
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { connect } from 'node:net';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { ZipReader } from '#node/zip-reader';
import { freePort } from '../free-port';
import { type InstalledGame, installGame } from '.';

const here = dirname(fileURLToPath(import.meta.url));

test('the packed game matches its sources', async () => {
  const hash = createHash('sha256');
  // The order of the files and the cut to 32 digits must stay as in build.mjs, or the hashes
  // differ although the sources are the same.
  for (const name of ['Game.java', 'PlayerLists.java']) hash.update(await readFile(join(here, name)));
  const jar = await ZipReader.open(join(here, 'game.jar'));
  const manifest = jar.entries.find(({ path }) => path === 'META-INF/MANIFEST.MF');
  // Without a manifest the text is empty, so the expectation below fails with its hint instead of
  // a type error.
  const text = manifest ? String(await jar.read(manifest)) : '';
  jar.close();
  expect(text, 'Run `node sandbox/game/build.mjs` after a change').toContain(
    `Source: ${hash.digest('hex').slice(0, 32)}`,
  );
});

let folder: string;
let game: ChildProcessWithoutNullStreams;
let output = '';

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'stand-in-game-'));
});
// `game` is still unset after a test that starts none, hence the `?.`. The kill matters when a
// test fails before `tell` has stopped its game.
afterEach(async () => {
  game?.kill('SIGKILL');
  await rm(folder, { recursive: true, force: true });
});

/**
 * Clears the output, so that `until` can't match lines of an earlier game. Only standard output is
 * collected.
 */
async function start(settings: InstalledGame, command: string, ...args: string[]) {
  await installGame(folder, settings);
  await writeFile(join(folder, 'eula.txt'), 'eula=true\n');
  game = spawn(command, args, { cwd: folder });
  output = '';
  game.stdout.on('data', (chunk) => {
    output += chunk;
  });
}

/**
 * Looks at what has already arrived before it waits, so a line that came early is not missed. The
 * listener from `start` was added first, so `output` holds the new chunk when the wait ends. Pass
 * no pattern with the "g" flag: `exec` would then go on from its last position.
 */
async function until(text: RegExp): Promise<RegExpExecArray> {
  for (;;) {
    const found = text.exec(output);
    if (found) return found;
    await once(game.stdout, 'data');
  }
}

/**
 * Adds "stop" after the commands, so it can be called once for each game. Returns the exit code,
 * or null if a signal ended the process.
 */
async function tell(...commands: string[]): Promise<number | null> {
  game.stdin.write(`${commands.join('\n')}\nstop\n`);
  return (await once(game, 'exit'))[0];
}

test('the Java game answers the server list and its console', async () => {
  await start({ properties: { motd: 'Hello "you"\nall' } }, 'java', '-jar', 'server.jar', 'nogui');
  // The pattern spans lines up to "Done (", so the port is used only once the game is ready.
  const [, port] = await until(/Starting Minecraft server on \*:(\d+)[\s\S]*Done \(/);
  const socket = connect(Number(port), '127.0.0.1');
  const handshake = Buffer.concat([
    Buffer.from([0, 0xff, 5, 9]),
    Buffer.from('localhost'),
    Buffer.from([1, 2, 1]),
  ]);
  const ping = Buffer.from([1, 0, 0, 0, 0, 0, 0, 0, 7]);
  // Each packet is preceded by its length in one byte: the handshake has 4 + 9 + 3 = 16 bytes, the
  // ping 9.
  for (const packet of [handshake, Buffer.from([0]), ping]) {
    socket.write(Buffer.concat([Buffer.from([packet.length]), packet]));
  }
  let answer = Buffer.alloc(0);
  // The answers may arrive in pieces. The echoed ping comes last, so the status is complete once
  // the final nine bytes equal it.
  while (!answer.subarray(-9).equals(ping)) answer = Buffer.concat([answer, ...(await once(socket, 'data'))]);
  socket.end();
  expect(JSON.parse(answer.toString('utf8', answer.indexOf('{'), answer.lastIndexOf('}') + 1))).toMatchObject(
    {
      players: { max: 20, online: 0 },
      description: { text: 'Hello "you"\nall' },
    },
  );

  expect(
    await tell('whitelist add Mara', 'whitelist on', 'join Bo', 'join Mara', 'list', 'save-off', 'what'),
  ).toBe(0);
  expect(output).toContain('Disconnecting Bo (/127.0.0.1:50000): You are not white-listed on this server!');
  expect(output).toContain('There are 1 of a max of 20 players online: Mara');
  expect(output).toContain('Automatic saving is now disabled');
  expect(output).toContain('what<--[HERE]');
  // The arrays must match in length too, so Bo, who was turned away, may not appear in either
  // file.
  for (const name of ['whitelist.json', 'usercache.json']) {
    expect(JSON.parse(await readFile(join(folder, name), 'utf8'))).toMatchObject([{ name: 'Mara' }]);
  }
});

test('the Java game keeps its lists, kicks affected players and admits no one against them', async () => {
  await start({ properties: { 'enforce-whitelist': true } }, 'java', '-jar', 'server.jar', 'nogui');
  await until(/Done \(/);
  const commands = [
    ...['join Mara 10.0.0.1', 'join Bo 10.0.0.2', 'join Zoe 10.0.0.2', 'kick Nobody', 'kick mara Be "nice"'],
    ...['join Mara', 'ban Mara Three "strikes"', 'ban mara', 'join Mara', 'pardon Mara', 'pardon Mara'],
    ...['ban-ip Bo', 'ban-ip Nobody', 'join Ann 10.0.0.2', 'pardon-ip 10.0.0.2', 'ban-ip 10.0.0.3'],
    ...['op Zoe', 'op Zoe', 'op Ann', 'deop Ann', 'join Bo', 'join Zoe', 'whitelist add Zoe', 'whitelist on'],
    ...['join Ann', 'ban Ann Three "strikes"'],
  ];
  expect(await tell(...commands)).toBe(0);
  // Takes what follows "Done (", strips the log prefix up to the first "]: " of each line, and
  // drops the rest of the "Done" line itself.
  const commandOutput =
    output
      .split('Done (')[1]
      ?.replace(/^\[.*?\]: /gm, '')
      .split('\n')
      .slice(1) ?? [];
  // Lines about logins and shutdown are left out; everything else must match the list below
  // exactly, in order.
  const news = /^UUID of|logged in with|joined the game$|left the game$|^Stopping|^Saving|^Thread/;
  expect(commandOutput.filter((line) => line && !news.test(line))).toEqual([
    'No player was found',
    'Kicked Mara: Be "nice"',
    'Mara lost connection: Be "nice"',
    'Banned Mara: Three "strikes"',
    'Mara lost connection: You are banned from this server',
    'Nothing changed. The player is already banned',
    'Disconnecting Mara (/127.0.0.1:50000): You are banned from this server.',
    'Reason: Three "strikes"',
    'Unbanned Mara',
    "Nothing changed. The player isn't banned",
    'Banned IP 10.0.0.2: Banned by an operator.',
    'This ban affects 2 player(s): Bo, Zoe',
    'Bo lost connection: You have been IP banned from this server',
    'Zoe lost connection: You have been IP banned from this server',
    'Invalid IP address or unknown player',
    'Disconnecting Ann (/10.0.0.2:50000): Your IP address is banned from this server.',
    'Reason: Banned by an operator.',
    'Unbanned IP 10.0.0.2',
    'Banned IP 10.0.0.3: Banned by an operator.',
    'Made Zoe a server operator',
    'Nothing changed. The player already is an operator',
    'Made Ann a server operator',
    'Made Ann no longer a server operator',
    'Added Zoe to the whitelist',
    'Whitelist is now turned on',
    'Bo lost connection: You are not white-listed on this server!',
    'Disconnecting Ann (/127.0.0.1:50000): You are not white-listed on this server!',
    'Banned Ann: Three "strikes"',
  ]);
  const rows = async (name: string) => JSON.parse(await readFile(join(folder, `${name}.json`), 'utf8'));
  const ban = { source: 'Server', expires: 'forever' };
  // Only Ann's ban may remain, since Mara's was pardoned. Fields not named here are ignored.
  expect(await rows('banned-players')).toMatchObject([{ ...ban, name: 'Ann', reason: 'Three "strikes"' }]);
  expect(await rows('banned-ips')).toMatchObject([{ ...ban, ip: '10.0.0.3' }]);
  expect(await rows('ops')).toMatchObject([{ name: 'Zoe', level: 4, bypassesPlayerLimit: false }]);
  expect(await rows('whitelist')).toMatchObject([{ name: 'Zoe' }]);
});

test.each([
  ['nobody', 'RANGE'],
  ['Mara', '203.0.113.7:RANGE:RANGE'],
])('from outside, %s joins a Bedrock game whose ports are %s', async (who, ports) => {
  const port = await freePort();
  // `freePort` reserves four ports in a row, so the two after the game's own are covered: 26000
  // gives "26001-26002".
  const range = ports.replaceAll('RANGE', `${port + 1}-${port + 2}`);
  const properties = { 'server-port': port, transport: 'nethernet', 'server-udp-ports': range };
  // The start script replaces itself with Java through `exec`, so signals and the exit code are
  // those of the game itself.
  await start({ edition: 'bedrock', version: '1.26.60.2', properties }, join(folder, 'bedrock_server'));
  await until(/Server started\./);
  expect(await tell('join Mara 198.51.100.9')).toBe(0);
  // Without a "Player connected" line the result is "nobody", which the first case expects.
  expect(/Player connected: (\w+)/.exec(output)?.[1] ?? 'nobody').toBe(who);
});

test('the Bedrock game answers pings and its console', async () => {
  await start({ edition: 'bedrock' }, join(folder, 'bedrock_server'));
  const [, port] = await until(/IPv4 supported, port: (\d+)[\s\S]*Server started\./);
  const socket = createSocket('udp4');
  const ping = Buffer.alloc(33, 1);
  socket.send(ping, Number(port), '127.0.0.1');
  const [pong] = await once(socket, 'message');
  socket.close();
  // The readable text begins at byte 35 of the reply.
  expect(String(pong.subarray(35))).toMatch(/^MCPE;Dedicated Server;\d+;[\d.]+;0;10;/);

  // Mara leaves before "list", so the count is back at 0.
  expect(await tell('join Mara', 'save hold', 'save query', 'save resume', 'leave Mara', 'list')).toBe(0);
  expect(output).toMatch(/Player connected: Mara, xuid: \d+/);
  expect(output).toContain('Bedrock level/db/CURRENT:16');
  expect(output).toMatch(/Player disconnected: Mara[\s\S]*There are 0\/10 players online:/);
});
