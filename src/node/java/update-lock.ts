import { randomBytes } from 'node:crypto';
import { mkdir, readFile, rename, rm, stat, utimes, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { codeOf } from '../errors';
import { isAlive } from '../processes';
import { SCRATCH_PREFIX } from './scratch';

const POLL_MS = 250;
const LONGEST_WAIT_MS = 300_000;
/** The holder shows that it still works. */
const REFRESH_MS = 15_000;
/** Nobody waits for one that has fallen silent: it may be asleep, or gone and its process number somebody else's. */
const SILENT_MS = 60_000;
const ABANDONED_MS = 15 * 60_000;

/**
 * Runs work that changes the runtimes of one major version, while no other process of this user does. Fails when
 * another one is not done before long.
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
    if ((await ownerOf(lock)) === process.pid)
      await rm(lock, { recursive: true, force: true }).catch(() => {});
  }
}

async function take(lock: string): Promise<void> {
  const begin = performance.now();
  while (performance.now() - begin < LONGEST_WAIT_MS) {
    if (await create(lock)) return;
    const state = await stateOf(lock);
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
    await writeFile(join(lock, 'owner.json'), JSON.stringify({ pid: process.pid }));
    return true;
  } catch (error) {
    await rm(lock, { recursive: true, force: true }).catch(() => {});
    throw error;
  }
}

async function ownerOf(lock: string): Promise<number | undefined> {
  try {
    const { pid }: { pid?: unknown } = JSON.parse(await readFile(join(lock, 'owner.json'), 'utf8'));
    return Number.isSafeInteger(pid) && Number(pid) > 0 ? Number(pid) : undefined;
  } catch {
    return undefined;
  }
}

async function stateOf(lock: string): Promise<'held' | 'silent' | 'abandoned'> {
  const { mtimeMs } = await stat(lock).catch(() => ({ mtimeMs: 0 })); // it may have gone this moment
  const age = Date.now() - mtimeMs;
  const owner = await ownerOf(lock);
  if (owner === undefined) return age > SILENT_MS ? 'abandoned' : 'held';
  if (!isAlive(owner) || age > ABANDONED_MS) return 'abandoned';
  return age > SILENT_MS ? 'silent' : 'held';
}

/** Of several that find a lock abandoned, one removes it; the next one may hold a new lock by then, which stays. */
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
      // A newer one is there already, and two at work do no harm.
    }
  }
  await rm(aside, { recursive: true, force: true }).catch(() => {});
  return true;
}
