import { opendir, readlink } from 'node:fs/promises';
import { dirname, resolve } from 'node:path';
import { abortableSleep, TimeoutError } from '../cancellation';
import { codeOf } from '../errors';
import { FailureError } from '../failure';
import { withFolderTimeout } from './folder-timeout';

/**
 * - `filled`, `empty`: the folder exists.
 * - `deleted`: the folder is missing, and its drive is connected.
 * - `away`: everything beside the folder is missing too, as on a disconnected drive.
 * - `silent`: its drive does not respond.
 *
 * An empty folder may also be the place where a disconnected drive appears.
 */
export type FolderState = 'filled' | 'empty' | 'deleted' | 'away' | 'silent';

async function hasFiles(folder: string): Promise<boolean | undefined> {
  try {
    const entries = await opendir(folder);
    const first = await entries.read();
    await entries.close();
    return first !== null;
  } catch (error) {
    if (['ENOENT', 'ENOTDIR'].includes(codeOf(error) ?? '')) return undefined;
    if (['EACCES', 'EPERM'].includes(codeOf(error) ?? '')) return true;
    throw error;
  }
}

async function look(folder: string): Promise<FolderState> {
  const isFilled = await hasFiles(folder);
  if (isFilled !== undefined) return isFilled ? 'filled' : 'empty';
  const target = await readlink(folder).catch(() => undefined);
  if (target !== undefined) return look(resolve(dirname(folder), target));
  return (await hasFiles(dirname(folder))) ? 'deleted' : 'away';
}

/** Tells a missing folder, an empty one and a disconnected drive apart. Ask before treating anything as deleted. */
export async function folderState(folder: string, limitMs?: number): Promise<FolderState> {
  try {
    return await withFolderTimeout(folder, () => look(folder), limitMs);
  } catch (error) {
    if (error instanceof TimeoutError) return 'silent';
    // A network drive that has lost its connection answers with errors such as EIO or EHOSTDOWN.
    console.warn(`[Folders] ${folder} cannot be read:`, error);
    return 'away';
  }
}

/** Throws a failure that names the folder unless the folder exists and responds. */
export async function checkFolderExists(folder: string, limitMs?: number): Promise<void> {
  const state = await folderState(folder, limitMs);
  if (state === 'silent') throw new FailureError('folderSilent', { folder });
  if (state === 'deleted' || state === 'away') throw new FailureError('folderMissing', { folder });
}

/** How often a missing folder is looked for. */
const RETURN_MS = 5000;

/** Resolves once a missing or silent folder has files again, for example after its drive was connected. */
export async function folderReturn(
  folder: string,
  signal?: AbortSignal,
  intervalMs = RETURN_MS,
): Promise<void> {
  const isBack = () => withFolderTimeout(folder, () => hasFiles(folder)).catch(() => false);
  while (!(await isBack())) await abortableSleep(intervalMs, signal);
}
