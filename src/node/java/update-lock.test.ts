/*
 * Tests `withUpdateLock` on real temporary folders, with locks built by hand to look like those of
 * other processes. One child process sleeps to supply a live process id, another has already
 * ended. A lock's age is set through its modification time, which the lock code reads as the last
 * renewal.
 */
import { spawn, spawnSync } from 'node:child_process';
import { existsSync, mkdirSync, mkdtempSync, rmSync, statSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, afterEach, beforeEach, expect, test, vi } from 'vitest';
import { withUpdateLock } from './update-lock';

const other = spawn('sleep', ['60']);
const gone = spawnSync('true');
let root: string;
let lock: string;

afterAll(() => other.kill());
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'java-lock-'));
  lock = join(root, '.update-21.lock');
});
afterEach(() => rmSync(root, { recursive: true, force: true }));

const MINUTE = 60_000;

/**
 * The time is set last, since creating `owner.json` changes the folder's modification time. An
 * empty owner leaves the file out, like a process between its `mkdir` and its write.
 */
function leaveLock(owner: string, age: number) {
  mkdirSync(lock);
  if (owner) writeFileSync(join(lock, 'owner.json'), owner);
  const time = new Date(Date.now() - age);
  utimesSync(lock, time, time);
}

const enter = () => withUpdateLock(root, 21, async () => 'entered');

test('one process at a time enters, even after a failed one, and the lock is removed', async () => {
  let inside = 0;
  const work = async () => {
    inside += 1;
    expect(inside).toBe(1);
    await new Promise((resolve) => setTimeout(resolve, 20));
    inside -= 1;
    throw new Error('failed');
  };
  const runs = await Promise.allSettled([1, 2, 3].map(() => withUpdateLock(root, 21, work)));
  expect(runs.map(({ status }) => status)).toEqual(Array(3).fill('rejected'));
  expect(existsSync(lock)).toBe(false);
});

test.each([
  ['of a process that has ended', () => `{"pid":${gone.pid}}`, 0],
  ['whose process id another program has now', () => `{"pid":${other.pid},"port":1}`, 0],
  ['without recent renewals', () => `{"pid":${other.pid}}`, 16 * MINUTE],
  ['that never got an owner', () => '', 1.1 * MINUTE],
  ['with a damaged owner', () => '{"pid":-1}', 1.1 * MINUTE],
])('a lock %s is taken over at once', async (_case, owner, age) => {
  const takeOver = async () => {
    leaveLock(owner(), age);
    const begin = performance.now();
    expect(await enter()).toBe('entered');
    return performance.now() - begin;
  };
  // Repeats the whole takeover until one run stays below 200 ms. A single polling pause takes 250
  // ms, so such a run cannot have slept.
  await expect.poll(takeOver, { timeout: 20_000 }).toBeLessThan(200); // a busy machine may delay some of the processes
});

test.each([
  ['a process that works', () => `{"pid":${other.pid}}`],
  ['a process that has just begun', () => ''],
])('%s is waited for', async (_case, owner) => {
  leaveLock(owner(), 0);
  const entering = enter();
  // 400 ms is longer than one polling pause of 250 ms, so the lock has been found held at least
  // twice.
  const early = await Promise.race([entering, new Promise((resolve) => setTimeout(resolve, 400, 'waits'))]);
  expect(early).toBe('waits');
  rmSync(lock, { recursive: true });
  expect(await entering).toBe('entered');
});

test('does not wait for a suspended process', async () => {
  // Two minutes lie between the limits of 60 seconds and 15 minutes: too silent to wait for, too
  // recent to take over.
  leaveLock(`{"pid":${other.pid}}`, 2 * MINUTE);
  await expect(enter()).rejects.toThrow('Another server is still updating this Java major');
  expect(existsSync(lock)).toBe(true);
});

test('renews the lock during long work', async () => {
  vi.useFakeTimers({ toFake: ['setInterval'] });
  try {
    await withUpdateLock(root, 21, async () => {
      // The time becomes 1970, so only a renewal can bring the age below a minute. The 30 seconds
      // cover two renewal intervals.
      utimesSync(lock, 0, 0);
      vi.advanceTimersByTime(30_000);
      await expect.poll(() => Date.now() - statSync(lock).mtimeMs).toBeLessThan(MINUTE);
    });
  } finally {
    vi.useRealTimers();
  }
});
