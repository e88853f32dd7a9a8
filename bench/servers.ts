/*
 * Measures how the application copes with many servers: filling a page, starting and stopping, and
 * how long its event loop is held up. A small script loaded into the host records the delays and
 * writes the longest one to a file when it receives a signal. The steps build on each other: the
 * first servers are started one by one, then all of them write output together, and some are
 * stopped at the end. A reading also resets the record, so each measurement begins with a reading
 * that is thrown away.
 */
import { copyFileSync, existsSync, mkdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import type { Page } from 'playwright-core';
import type { StoredServer } from '#shared/types/server-record';
import { GAME_JAR, installGame } from '../sandbox/game';
import { TestUser } from '../tests/application';
import { type Figure, median } from './figure';

const LISTED = 200;
const RUNNING = 20;
/**
 * The first five of the running servers are those whose starts and stops are timed.
 */
const TIMED = 5;

/** Runs inside the host and records the longest delay of its event loop since the last reading. */
const WATCH = `data:text/javascript,${encodeURIComponent(`
import { writeFileSync } from 'node:fs';
import { monitorEventLoopDelay } from 'node:perf_hooks';
const file = process.env.BENCH_DELAY;
delete process.env.NODE_OPTIONS;
const delay = monitorEventLoopDelay({ resolution: 1 });
delay.enable();
process.on('SIGUSR2', () => {
  writeFileSync(file, String(delay.max / 1e6));
  delay.reset();
});
`)}`;

const ids = Array.from({ length: LISTED }, (_, index) => `server-${index}`);

async function addServers(user: TestUser): Promise<void> {
  // The stand-in game expects its jar beside its code, which was built to another folder.
  if (!existsSync(GAME_JAR)) copyFileSync(join('sandbox', 'game', 'game.jar'), GAME_JAR);
  const servers: object[] = [];
  for (const [index, id] of ids.entries()) {
    const serverPath = join(user.home, 'servers', id);
    // Only server-0 to server-19 get a game. The other 180 are just entries with an empty folder.
    if (index < RUNNING) await installGame(serverPath);
    else mkdirSync(serverPath, { recursive: true });
    servers.push({ id, name: id, serverPath, serverType: 'vanilla', ram: 128 });
  }
  mkdirSync(user.userData, { recursive: true });
  // Written before the application opens, which then finds all servers in its list.
  writeFileSync(join(user.userData, 'servers.json'), JSON.stringify(servers));
}

/** The time from the page's ready message to the last message of the initial state. */
const fillPage = (page: Page): Promise<number> =>
  page.evaluate(
    () =>
      new Promise<number>((resolve) => {
        const { ipc } = window.hostBridge;
        const begun = performance.now();
        const done = () => {
          // Without this the listeners of earlier runs would pile up in the page.
          ipc.off('preferences:updated', done);
          resolve(performance.now() - begun);
        };
        // Listens before it sends, so that the answer cannot be missed.
        ipc.on('preferences:updated', done);
        ipc.send('GLOBAL_LISTENERS_READY');
      }),
  );

/** Resolves with the time at which the window received this status, by the clock of the machine. */
const change = (page: Page, channel: 'start-existing-server' | 'stop-existing-server', id: string) =>
  page.evaluate(
    ([channel, id]) =>
      new Promise<{ asked: number; heard: number }>((resolve) => {
        const { ipc } = window.hostBridge;
        // A stop is measured up to its first sign in the window, not up to the end of the server.
        const wanted = channel === 'start-existing-server' ? 'online' : 'stopping';
        const hear = (told: { serverId: string; status: string }) => {
          // Other servers and other states of this one pass through the same channel.
          if (told.serverId !== id || told.status !== wanted) return;
          ipc.off('server-status-store-update', hear);
          // The sum is the time since the epoch in milliseconds, so it can be compared with the
          // time of a file.
          resolve({ asked, heard: performance.timeOrigin + performance.now() });
        };
        ipc.on('server-status-store-update', hear);
        const asked = performance.timeOrigin + performance.now();
        // The answer to the call is not awaited, since the status message ends the wait.
        void ipc.invoke(channel, id);
      }),
    [channel, id] as const,
  );

export async function benchServers(): Promise<readonly Figure[]> {
  const user = new TestUser();
  await addServers(user);
  const file = join(user.home, 'delay');
  // NODE_OPTIONS loads the watching script into the host. The script deletes the variable there,
  // so that processes started by the host do not inherit it.
  const { application, page } = await user.open({
    env: { NODE_OPTIONS: `--import=${WATCH}`, BENCH_DELAY: file },
  });
  await page.getByRole('heading').first().waitFor();
  const longestDelay = async () => {
    // Emptied first, so that the value of an earlier reading is not taken for the new one.
    writeFileSync(file, '');
    application.process.kill('SIGUSR2');
    // The signal is answered at some later moment, so the file is read again until it has content.
    return application.until(() => {
      const delay = readFileSync(file, 'utf8');
      if (!delay) throw new Error('The host has not answered yet');
      return Number(delay);
    });
  };

  const fills: number[] = [];
  for (let run = 0; run < 5; run++) fills.push(await fillPage(page));

  const starts: number[] = [];
  for (const id of ids.slice(0, TIMED)) {
    // The log was last written when the start finished. If that was at 1000 ms and the status is
    // heard at 1040 ms, the start counts as 40 ms.
    const { heard } = await change(page, 'start-existing-server', id);
    // The line about the finished start is the last one until the host greets the players.
    starts.push(heard - statSync(join(user.home, 'servers', id, 'logs', 'latest.log')).mtimeMs);
  }

  // Brings the number of running servers to twenty. These starts are not timed.
  for (const id of ids.slice(TIMED, RUNNING)) await change(page, 'start-existing-server', id);

  // Discards the delays that belong to the starts.
  await longestDelay();
  // Other programs delay this process as much as the host, so its delay is the yardstick.
  const ownDelay = monitorEventLoopDelay({ resolution: 1 });
  ownDelay.enable();
  // Fifty rounds with a pause of 100 ms each take at least five seconds.
  for (let round = 0; round < 50; round++) {
    // As many lines as twenty busy servers write in a tenth of a second.
    await page.evaluate(
      (running) =>
        Promise.all(
          running.map((serverId) =>
            window.hostBridge.ipc.invoke('server-send-command', { serverId, command: 'burst 20' }),
          ),
        ),
      ids.slice(0, RUNNING),
    );
    await new Promise((resolve) => setTimeout(resolve, 100));
  }
  // Read before the own monitor stops, so both cover the same period.
  const heldUp = await longestDelay();
  ownDelay.disable();
  // The monitor counts in nanoseconds, so 12,000,000 becomes 12 ms.
  const yardstickValue = ownDelay.max / 1e6;

  const changes: number[] = [];
  // Ten updates to server-199, which has not been started, so the cost lies in the list and not in
  // a running game.
  for (let ram = 128; ram < 138; ram++) {
    // Resets the record just before the update, so that the next reading covers little else.
    await longestDelay();
    await page.evaluate(
      ([serverId, ram]) => window.hostBridge.ipc.invoke('update-server', { serverId, updates: { ram } }),
      [ids.at(-1) as string, ram] as const,
    );
    changes.push(await longestDelay());
  }

  const stops: number[] = [];
  // The servers are stopped one at a time, in the order in which they were started.
  for (const id of ids.slice(0, TIMED)) {
    const { asked, heard } = await change(page, 'stop-existing-server', id);
    stops.push(heard - asked);
    const record = join(user.userData, 'servers.json');
    // The time of the stop appears in the stored list once the server has ended. Waiting for it
    // keeps the work of one stop out of the next measurement.
    await application.until(() => {
      const servers = JSON.parse(readFileSync(record, 'utf8')) as StoredServer[];
      if (!servers.find((server) => server.id === id)?.lastStoppedAt)
        throw new Error(`${id} is still stopping`);
    });
  }
  application.process.kill('SIGTERM');
  // The user's folders are given up only after the application has ended.
  await application.exited;
  await user.leave();
  return [
    { name: `Filling a page with ${LISTED} servers`, value: median(fills), unit: 'ms', limit: 300 },
    {
      name: 'From the request to stop a server to its status in the window',
      value: median(stops),
      unit: 'ms',
      limit: 20,
    },
    { name: 'From the line that ends a start to "online"', value: median(starts), unit: 'ms', limit: 100 },
    {
      name: `The longest that ${RUNNING} running servers held up the host`,
      value: heldUp,
      unit: 'ms',
      yardstick: 'an almost idle process beside it',
      yardstickValue,
      limit: 50 + yardstickValue,
    },
    {
      name: `How long a change to one of ${LISTED} servers holds up the host`,
      value: median(changes),
      unit: 'ms',
      limit: 50,
    },
  ];
}
