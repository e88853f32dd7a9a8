/*
 * Follows the measurements of a sandbox game through the service, as a client sees them. One test
 * compares the live stream with the stored history across a start, a stop and a second start. The
 * other compares the reported memory with what `jstat` says about the Java process behind a
 * script. Each test assigns `service` itself, because the game has to be installed in `folder`
 * before the service starts there.
 */
import { once } from 'node:events';
import { mkdtempSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { WebSocket } from 'ws';
import { runProgram } from '#node/processes';
import type { PerformancePoint } from '#shared/types/contract/servers/live';
import { installGame } from '../../../sandbox/game';
import { TestService } from '../testing/service';

let folder: string;
let service: TestService;
beforeEach(() => {
  // The game gets a subfolder with a space in its name, so paths have to survive that too.
  folder = join(mkdtempSync(join(tmpdir(), 'performance-test-')), 'My server');
});
afterEach(async () => {
  // The service ends before its folder is deleted, since a running one could still use the files.
  await service.end();
  await rm(dirname(folder), { recursive: true, force: true, maxRetries: 20, retryDelay: 50 });
});

type Message = { type: 'history'; history: PerformancePoint[] } | { type: 'update'; point: PerformancePoint };

/** Opens the stream and returns a function that reads its next message. */
async function follow() {
  const socket = new WebSocket(`${service.url.replace('http', 'ws')}/performance/stream`, {
    headers: service.headers,
  });
  const messages: Message[] = [];
  socket.on('message', (data) => messages.push(JSON.parse(String(data))));
  await once(socket, 'open');
  return {
    messages,
    // Messages are queued from before the connection opens, so one that arrives between two calls
    // is not lost. They come out in the order of arrival.
    async next(): Promise<Message> {
      while (messages.length === 0) await once(socket, 'message');
      return messages.shift() as Message;
    },
  };
}

async function latest(): Promise<PerformancePoint> {
  return (await service.get('/performance')).body.latest;
}

test('measures a running game every second, and keeps its last points until the next start', async () => {
  await installGame(folder);
  service = await TestService.start(folder);
  // A scale that does not exist falls back to five minutes.
  expect((await service.get('/performance?scale=2h')).body).toEqual({
    scale: '5m',
    latest: null,
    history: [],
  });
  // The stream opens before the first start. The history is empty then, so the first message is
  // already an update.
  const stream = await follow();
  const console = await service.watch();
  await service.post('/start', { ramMB: 256 });
  await console.until(/Done \(/);
  await service.post('/command', { command: 'join Mara' });
  await console.until(/joined/);
  await service.post('/command', { command: 'burst 100000' }); // keeps the game's processor busy for a moment

  const points: PerformancePoint[] = [];
  // Collects until the last point counts the joined player, there are at least three points, and
  // one of them shows processor time.
  while (points.at(-1)?.players !== 1 || points.length < 3 || !points.some(({ cpuUsage }) => cpuUsage > 0)) {
    const message = await stream.next();
    if (message.type !== 'update') throw new Error('There was no history yet');
    points.push(message.point);
  }
  const timestamps = points.map(({ timestamp }) => timestamp);
  // The set removes duplicates and the sort puts the times in order, so equality means that each
  // time is later than the one before.
  expect(timestamps).toEqual([...new Set(timestamps)].sort((a, b) => a - b));
  // Uptime is rounded down to seconds: a game started at 0 has uptime 2 at 2999 ms and 3 at 3000
  // ms, which gives the begins 999 and 0.
  const begins = points.map(({ timestamp, uptime }) => timestamp - uptime * 1000);
  expect(Math.max(...begins) - Math.min(...begins)).toBeLessThanOrEqual(1000); // the start time has a precision of one second
  expect(Math.min(...points.map(({ memoryUsage }) => memoryUsage))).toBeGreaterThan(0);

  await service.post('/stop');
  const { body } = await service.get('/performance?scale=5m');
  // The five-minute history takes a point of any second, so it has to contain the streamed points
  // without a gap. More may follow, measured before the stop.
  expect(body.history.slice(0, points.length)).toEqual(points);
  expect(body.latest).toEqual(body.history.at(-1));
  // A stream opened now begins with the history, although the game has ended.
  expect(await (await follow()).next()).toEqual({ type: 'history', history: body.history });
  await service.post('/start', { ramMB: 256 });
  // The uptime falls back to 1 only when the second start has begun a new measurement. In between
  // there may be no latest point.
  await expect.poll(async () => (await latest())?.uptime, { timeout: 60_000 }).toBe(1);
});

/** The used heap in megabytes according to `jstat`. */
async function heapOf(pid: number): Promise<number> {
  // The second line has the values. Columns 2, 3, 5 and 7 are the used parts of both survivor
  // spaces, eden and the old generation, in kilobytes. A missing column makes the sum NaN, which
  // fails the comparisons.
  const { stdout } = await runProgram('jstat', ['-gc', String(pid)]);
  const columns = stdout.trim().split('\n')[1]?.trim().split(/\s+/).map(Number) ?? [];
  return [2, 3, 5, 7].reduce((sum, index) => sum + (columns[index] ?? Number.NaN), 0) / 1024;
}

test('measures the Java process that a start script has started', async () => {
  // This garbage collector updates its heap counters all the time.
  await installGame(folder, {
    start: 'start.sh',
    script: 'java -XX:+UseSerialGC -jar libraries/game.jar nogui; true',
  });
  service = await TestService.start(folder);
  const console = await service.watch();
  const { pid: script } = (await service.post('/start', { allowUnprotectedJava: true })).body;
  await console.until(/Done \(/);
  // The script goes on with `true` after Java, so the shell remains as the parent and Java is its
  // child.
  const java = Number((await runProgram('pgrep', ['-P', String(script)])).stdout);
  // With a smaller heap, a point that measured the shell by mistake could also come within one
  // megabyte.
  expect(await heapOf(java)).toBeGreaterThan(5); // more than the shell uses
  // The heap changes between the two readings, so the test polls until they are close.
  const difference = async () => Math.abs((await latest()).memoryUsage - (await heapOf(java)));
  await expect.poll(difference, { timeout: 60_000 }).toBeLessThan(1);
});
