/*
 * Measures the host from outside: how long it takes to show its window, how fast a request crosses
 * the bridge, and how much memory it holds when idle. Start times are taken on a virtual display
 * by looking for a window title, for the bare browser, for the application and for the application
 * with thousands of old logs. The browser's time is the yardstick from which the limits are
 * derived, so they follow the speed of the machine. Afterwards a new user's application serves for
 * the requests and the memory.
 */
import { spawn } from 'node:child_process';
import { mkdirSync, mkdtempSync, readFileSync, utimesSync, writeFileSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { runProgram } from '#node/processes';
import { VirtualDisplay } from '../sandbox/display';
import { TestUser } from '../tests/application';
import { type Figure, median } from './figure';

const RUNS = 15;
const OLD_LOGS = 5000;

/** Waits until a window with this title is visible. */
async function shown(display: VirtualDisplay, title: string): Promise<void> {
  const env = { ...process.env, DISPLAY: display.name };
  // Gives up 30 seconds after the first look; the deadline is set once, when the loop begins.
  for (const end = performance.now() + 30_000; performance.now() < end; ) {
    const found = await runProgram('xdotool', ['search', '--onlyvisible', '--name', title], { env });
    if (found.code === 0) return;
    // Constant polling would slow down the measured program, and equal pauses would round the time.
    await new Promise((resolve) => setTimeout(resolve, 10 + 20 * Math.random()));
  }
  throw new Error(`No window "${title}" came up`);
}

/** The time that the browser alone needs to show an empty window. */
async function bareBrowser(display: VirtualDisplay): Promise<number> {
  // A new profile for each run, so that no run profits from what an earlier one has stored.
  const profile = mkdtempSync(join(tmpdir(), 'vezorivarive-bench-'));
  const begun = performance.now();
  const browser = spawn(
    process.env.VEZORIVARIVE_BROWSER ?? 'chromium',
    [
      `--user-data-dir=${profile}`,
      '--app=data:text/html,<title>Yardstick</title>',
      '--no-first-run',
      '--disable-gpu',
      '--disable-background-networking',
      '--disable-component-update',
      '--disable-sync',
      ...(process.getuid?.() === 0 ? ['--no-sandbox', '--test-type'] : []),
    ],
    { stdio: 'ignore', env: { ...process.env, DISPLAY: display.name } },
  );
  await shown(display, '^Yardstick$');
  const took = performance.now() - begun;
  browser.kill();
  // The listener is added in the same turn as the kill, so the exit event cannot slip by before
  // it.
  await new Promise((resolve) => browser.once('exit', resolve));
  // Deleting is repeated on errors such as ENOTEMPTY, which occur while something still writes
  // into the folder.
  await rm(profile, { recursive: true, force: true, maxRetries: 20, retryDelay: 50 });
  return took;
}

/**
 * The time that the application needs to show its window: the checkout, or the package that `program` starts.
 */
export async function application(
  display: VirtualDisplay,
  program?: string,
  prepare: (user: TestUser) => void = () => {},
): Promise<number> {
  const user = new TestUser();
  // Comes before the clock starts, so that creating thousands of logs is not counted as start
  // time.
  prepare(user);
  const begun = performance.now();
  const running = user.start({ env: { DISPLAY: display.name }, program });
  await shown(display, '^VezorIvarive');
  const took = performance.now() - begun;
  running.process.kill('SIGTERM');
  // The process has to be gone before the user's data is cleared up and the next run begins.
  await running.exited;
  await user.leave();
  return took;
}

/** Logs that have not changed for a week, which the application deletes. */
function addOldLogs({ userData }: TestUser): void {
  mkdirSync(userData, { recursive: true });
  for (let number = 0; number < OLD_LOGS; number++) {
    const path = join(userData, `session-${number}.log`);
    writeFileSync(path, '');
    // Sets both times to the start of 1970, which is far beyond a week.
    utimesSync(path, 0, 0);
  }
}

async function startToWindow(): Promise<readonly Figure[]> {
  const display = await VirtualDisplay.start();
  const ours: number[] = [];
  const withLogs: number[] = [];
  const yardsticks: number[] = [];
  // Alternating runs, so that a busy moment of the machine affects both.
  for (let run = 0; run < RUNS; run++) {
    yardsticks.push(await bareBrowser(display));
    ours.push(await application(display));
    withLogs.push(await application(display, undefined, addOldLogs));
  }
  await display.stop();
  // The limits are multiples of this median: at 400 ms the plain start may take 760 ms, and the
  // one with old logs 1000 ms.
  const yardstickValue = median(yardsticks);
  const against = {
    unit: 'ms',
    yardstick: 'the bare browser with an empty window',
    yardstickValue,
  };
  return [
    {
      name: 'From the start of the host to the shown window',
      value: median(ours),
      ...against,
      limit: 1.9 * yardstickValue,
    },
    {
      name: `The same with ${OLD_LOGS} old logs`,
      value: median(withLogs),
      ...against,
      limit: 2.5 * yardstickValue,
    },
  ];
}

/** The resident memory of a process, in MB. */
function memoryOf(pid: number): number {
  // The kernel gives the value in kB, so 102400 becomes 100 MB. Without a matching line the result
  // is NaN. The file exists on Linux only.
  const resident = readFileSync(`/proc/${pid}/smaps_rollup`, 'utf8').match(/^Rss:\s+(\d+) kB/m);
  return Number(resident?.[1]) / 1024;
}

async function requestsAndMemory(): Promise<readonly Figure[]> {
  const user = new TestUser();
  const { application: running, page } = await user.open();
  await page.getByRole('heading').first().waitFor();
  // The loop runs inside the page and sends one request at a time, so the times contain neither
  // the test's own connection nor a queue.
  const times = await page.evaluate(async () => {
    const taken: number[] = [];
    for (let count = 0; count < 1000; count++) {
      const begun = performance.now();
      await window.hostBridge.ipc.invoke('get-last-seen-version');
      taken.push(performance.now() - begun);
    }
    return taken;
  });
  // Ten seconds of rest, so that the memory is read from an idle host and not right after 1000
  // requests.
  await new Promise((resolve) => setTimeout(resolve, 10_000));
  const memory = memoryOf(running.process.pid ?? 0);
  await user.leave();
  return [
    { name: 'A request through the bridge and back', value: median(times), unit: 'ms', limit: 1 },
    { name: 'Memory of the idle host', value: memory, unit: 'MB', limit: 120 },
  ];
}

export async function benchHost(): Promise<readonly Figure[]> {
  // One after the other, because a second running application would disturb the start times.
  return [...(await startToWindow()), ...(await requestsAndMemory())];
}
