import { randomBytes } from 'node:crypto';
import { mkdir, readFile, rename, rm, stat, utimes, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { codeOf } from '../errors';
import { isRunning, ownMark, type ProcessMark } from '../process-mark';
import { SCRATCH_PREFIX } from './scratch';

const POLL_MS = 250;
const LONGEST_WAIT_MS = 300_000;
/** How often the holder renews its lock. */
const REFRESH_MS = 15_000;
/** A lock without renewal for this long is not waited for, since its process may be suspended. */
const SILENT_MS = 60_000;
const ABANDONED_MS = 15 * 60_000;

/**
 * Runs work that changes the runtimes of one major version, while no other process of this user does so. Throws when
 * another process does not finish in time.
 */
export async function withUpdateLock<Value>(
  root: string,
  major: number,
  work: () => Promise<Value>,
): Promise<Value> {
  const lock = join(root, `.update-${major}.lock`);
  await take(lock);
  const refresh = setInterval(() => {
    const now = new Date();
    utimes(lock, now, now).catch(() => {});
  }, REFRESH_MS);
  refresh.unref();
  try {
    return await work();
  } finally {
    clearInterval(refresh);
    if ((await ownerOf(lock))?.pid === process.pid)
      await rm(lock, { recursive: true, force: true }).catch(() => {});
  }
}

async function take(lock: string): Promise<void> {
  const begin = performance.now();
  while (performance.now() - begin < LONGEST_WAIT_MS) {
    if (await create(lock)) return;
    const state = await stateOf(lock);
    if (state === 'released') continue;
    if (state === 'silent') break;
    if (state !== 'abandoned' || !(await removeAbandoned(lock))) await sleep(POLL_MS);
  }
  throw new Error('Another server is still updating this Java major');
}

async function create(lock: string): Promise<boolean> {
  try {
    await mkdir(lock);
  } catch (error) {
    if (codeOf(error) === 'EEXIST') return false;
    throw error;
  }
  try {
    await writeFile(join(lock, 'owner.json'), JSON.stringify(await ownMark()));
    return true;
  } catch (error) {
    await rm(lock, { recursive: true, force: true }).catch(() => {});
    throw error;
  }
}

async function ownerOf(lock: string): Promise<ProcessMark | undefined> {
  try {
    const owner: Partial<ProcessMark> = JSON.parse(await readFile(join(lock, 'owner.json'), 'utf8'));
    const { pid = 0, port } = owner;
    return Number.isSafeInteger(pid) && pid > 0 ? { pid, port } : undefined;
  } catch {
    return undefined;
  }
}

async function stateOf(lock: string): Promise<'released' | 'held' | 'silent' | 'abandoned'> {
  const stats = await stat(lock).catch(() => undefined);
  if (!stats) return 'released';
  const age = Date.now() - stats.mtimeMs;
  const owner = await ownerOf(lock);
  if (owner === undefined) return age > SILENT_MS ? 'abandoned' : 'held';
  if (age > ABANDONED_MS || !(await isRunning(owner))) return 'abandoned';
  return age > SILENT_MS ? 'silent' : 'held';
}

/**
 * Several processes may find the same abandoned lock. Only the first one may delete it, since a later one could
 * delete a new lock.
 */
async function removeAbandoned(lock: string): Promise<boolean> {
  const aside = join(dirname(lock), SCRATCH_PREFIX + randomBytes(3).toString('hex'));
  try {
    await rename(lock, aside);
  } catch (error) {
    return codeOf(error) === 'ENOENT';
  }
  if ((await stateOf(aside)) !== 'abandoned') {
    try {
      await rename(aside, lock);
      return false;
    } catch {
      // A newer lock exists already. Two processes at work are harmless here.
    }
  }
  await rm(aside, { recursive: true, force: true }).catch(() => {});
  return true;
}
