import { readdir, readFile, readlink, realpath, rename } from 'node:fs/promises';
import { join, sep } from 'node:path';
import { runPs } from '../processes';
import { isUpdateOf, readCurrentPointer } from './managed-folder';
import { removeAbandonedScratch, withScratchFolder } from './scratch';

/** The paths and command lines of everything that runs. */
async function runningPrograms(): Promise<string> {
  if (process.platform !== 'linux') {
    return runPs('-A', '-o', 'args=');
  }
  const pids = (await readdir('/proc')).filter((name) => /^\d+$/.test(name));
  const texts = pids.flatMap((pid) => [
    readlink(`/proc/${pid}/exe`),
    readFile(`/proc/${pid}/cmdline`, 'utf8'),
  ]);
  return (await Promise.all(texts.map((text) => text.catch(() => '')))).join('\n');
}

/**
 * Whether something runs from a runtime's folder: it would lose what it has not loaded yet. Windows is not asked, since
 * it keeps such a folder in its place by itself.
 */
export async function isInUse(folder: string): Promise<boolean> {
  if (process.platform === 'win32') return false;
  const names = [folder, await realpath(folder).catch(() => folder)]; // by which others may have started it
  const running = await runningPrograms().catch(() => undefined);
  return running === undefined || names.some((name) => running.includes(name + sep));
}

/**
 * Removes what is left of work that was cut short, and the updates of a major version that newer ones have replaced.
 * The current one stays, that of the executable `kept`, and whatever something still runs from. The caller holds the
 * update lock.
 */
export async function removeUnused(root: string, major: number, kept: string): Promise<void> {
  const used = [kept, await readCurrentPointer(root, major)];
  for (const name of await readdir(root)) {
    const path = join(root, name);
    if (!isUpdateOf(major, name) || used.some((file) => file?.startsWith(path + sep))) continue;
    if (await isInUse(path)) continue;
    await withScratchFolder(root, (scratch) => rename(path, join(scratch, 'old'))).catch(() => {});
  }
  await removeAbandonedScratch(root);
}
