import { existsSync } from 'node:fs';
import { readFile, readlink } from 'node:fs/promises';
import { hostname } from 'node:os';
import { join } from 'node:path';
import { endGroup, isAlive, runProgram } from '#node/processes';

/** Whether a run of the browser has left its settings in this profile. */
export const isNewProfile = (profileDir: string): boolean =>
  !existsSync(join(profileDir, 'Default', 'Preferences'));

/** The command line of a process; a blank stands between its arguments. */
async function commandLineOf(pid: number): Promise<string> {
  if (process.platform === 'linux') {
    return (await readFile(`/proc/${pid}/cmdline`, 'utf8').catch(() => '')).replaceAll('\0', ' ');
  }
  return (await runProgram('/bin/ps', ['-ww', '-o', 'args=', '-p', String(pid)])).stdout;
}

/**
 * Ends a browser of an earlier run that still holds the profile: a new one would hand its window over to it and leave.
 * Such a browser ends by itself when its host is gone, unless it hangs. Windows keeps no name of the holder.
 */
export async function freeProfile(profileDir: string): Promise<void> {
  if (process.platform === 'win32') return;
  const holder = await readlink(join(profileDir, 'SingletonLock')).catch(() => '');
  const dash = holder.lastIndexOf('-');
  const pid = Number(holder.slice(dash + 1));
  if (dash < 0 || holder.slice(0, dash) !== hostname() || !isAlive(pid)) return;
  // The number may belong to another program by now.
  if (!`${await commandLineOf(pid)} `.includes(` --user-data-dir=${profileDir} `)) return;
  console.log('[Window] Ending the browser that an earlier run left behind.');
  await endGroup(pid, { graceMs: 2000 });
}
