/*
 * Runs the service with a sandbox Bedrock game and checks what console readers receive over their
 * connections. The tests share one service and one game, and they build on each other: the second
 * expects the players that the first has written. `watch` stays connected throughout, while
 * further readers join late to see what a new connection is sent first.
 */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { installGame } from '../../../sandbox/game';
import { type ConsoleWatch, TestService } from '../testing/service';

let folder: string;
let service: TestService;
let watch: ConsoleWatch;

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'stream-'));
  await installGame(folder, { edition: 'bedrock' });
  service = await TestService.start(folder);
  await service.post('/start');
  watch = await service.watch();
  await watch.until(/Server started/);
});
afterAll(async () => {
  await service.end();
  await rm(folder, { recursive: true, force: true });
});

/**
 * Hex keeps line breaks and half characters intact on their way through a command, which is text
 * on a single line.
 */
const write = (text: string | Buffer) =>
  service.post('/command', { command: `write ${Buffer.from(text).toString('hex')}` });

test('returns whole lines, however they were written', async () => {
  watch.messages.length = 0;
  const zoe = Buffer.from('Player connected: Zo\u00eb, xuid: 1\n  indented  \n\n');
  // 21 bytes end after the first of the two bytes of "ë", so decoding each piece on its own would
  // garble the name.
  await write(zoe.subarray(0, 21));
  await write(zoe.subarray(21));
  await write('Player connec');
  await write('ted: Mara, xuid: 2\r\nPlayer connected: Bo, xuid: 3\n');
  await watch.until(/Bo/);
  expect(watch.lines).toEqual([
    'Player connected: Zo\u00eb, xuid: 1',
    '  indented',
    '',
    'Player connected: Mara, xuid: 2',
    'Player connected: Bo, xuid: 3',
  ]);
  // The name with "ë" is shown in the console but is not expected among the players.
  expect((await service.get('/players/online')).body.players).toEqual(['Mara', 'Bo']);
});

test('tells all readers who is online, and corrects that with the answer to "list"', async () => {
  const late = await service.watch();
  while (late.players.length === 0) await late.change();
  expect(late.players).toEqual([['Mara', 'Bo']]);
  await service.post('/command', { command: 'join Zoe' });
  while (late.players.length === 1) await late.change();
  // The game knows only Zoe: the other lines were written by a command.
  const answer = { success: true, players: ['Zoe'], count: 1, max: 10 };
  expect((await service.post('/players/online', { hasPlugins: false })).body).toEqual(answer);
  // The answer to the request and the message to the reader travel on different connections, so
  // the third list may arrive later.
  while (late.players.length === 2) await late.change();
  expect(late.players.slice(1)).toEqual([['Mara', 'Bo', 'Zoe'], ['Zoe']]);
  late.close();
});

test('a burst reaches a reader completely and in order while another one has stopped reading', async () => {
  const stalled = await service.watch();
  stalled.socket.pause();
  watch.messages.length = 0;
  await service.post('/command', { command: 'burst 100000' });
  while (watch.messages.length < 100_000) await watch.change();
  const numbers = watch.lines.map((line) => Number(/Line (\d+) of a burst/.exec(line)?.[1]));
  expect(numbers.every((number, at) => number === at + 1)).toBe(true);

  const { lines } = (await service.get('/console/history')).body;
  // Of 100000 lines the last 500 are kept, so the oldest is 100000 - 500 + 1 = 99501.
  expect([lines.length, lines[0].line]).toEqual([500, expect.stringContaining('Line 99501 ')]);
  const late = await service.watch();
  while (late.players.length === 0) await late.change();
  // `subscribe` sends the players after the buffered entries, so the last message is cut off
  // before the comparison.
  expect(late.messages.slice(0, -1).map(({ type, ...entry }) => entry)).toEqual(lines);
});
