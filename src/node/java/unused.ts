import { readdir, readFile, readlink, realpath, rename } from 'node:fs/promises';
import { join, sep } from 'node:path';
import { runPs } from '../processes';
import { isUpdateOf, readCurrentPointer } from './managed-folder';
import { removeAbandonedScratch, withScratchFolder } from './scratch';

/** The paths and command lines of all running programs. */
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
 * Whether a program runs from a runtime's folder: it would fail when it loads more files. Not necessary on Windows,
 * which locks such a folder itself.
 */
export async function isInUse(folder: string): Promise<boolean> {
  if (process.platform === 'win32') return false;
  const names = [folder, await realpath(folder).catch(() => folder)]; // other programs may use the real path
  const running = await runningPrograms().catch(() => undefined);
  return running === undefined || names.some((name) => running.includes(name + sep));
}

/**
 * Deletes interrupted installations, and updates of a major version that newer ones have replaced. Keeps the current
 * one, that of the executable `kept`, and runtimes in use. The caller must hold the update lock.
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
