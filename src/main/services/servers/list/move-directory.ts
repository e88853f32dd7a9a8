import { constants } from 'node:fs';
import { cp, mkdir, mkdtemp, rename, rm, rmdir, stat } from 'node:fs/promises';
import { dirname, join, resolve, sep } from 'node:path';
import { codeOf } from '#node/errors';
import { renameWhenFree } from '#node/safe-file';

/** Another disk, or something in the folder that is in use: a copy may still succeed. */
const COPY_INSTEAD = new Set(['EXDEV', 'EPERM', 'EACCES', 'EBUSY']);

/** Which folder a path names, however it is written. Nothing when there is none. */
async function identityOf(path: string): Promise<string | undefined> {
  const found = await stat(path, { bigint: true }).catch(() => undefined);
  return found && `${found.dev}:${found.ino}`;
}

/** Makes way for a folder of that name. An empty one goes; anything else belongs to somebody. */
export async function makeWay(folder: string): Promise<void> {
  try {
    await rmdir(folder);
  } catch (error) {
    if (codeOf(error) === 'ENOENT') return;
    throw new Error(`There is something at ${folder} already`, { cause: error });
  }
}

/** Copies beside the target first: whatever stops the copy, the target is never half a folder. */
async function copyTo(source: string, target: string): Promise<void> {
  const scratch = await mkdtemp(`${target}.moving-`);
  try {
    const whole = join(scratch, 'folder');
    await cp(source, whole, {
      recursive: true,
      preserveTimestamps: true,
      verbatimSymlinks: true,
      mode: constants.COPYFILE_FICLONE,
    });
    await renameWhenFree(whole, target);
  } finally {
    await rm(scratch, { recursive: true, force: true }).catch(() => {});
  }
}

/** Puts a folder to its target, and answers whether that took a copy. */
async function putTo(source: string, target: string): Promise<boolean> {
  try {
    await renameWhenFree(source, target);
    return false;
  } catch (error) {
    if (!COPY_INSTEAD.has(codeOf(error) ?? '')) throw error;
    await copyTo(source, target);
    return true;
  }
}

/**
 * Moves a folder to a place where nothing is yet. `store` notes the new place as soon as the folder stands there: before
 * that, nothing of the source is deleted, so that whoever is interrupted finds a whole folder where the note says. When
 * any of it fails, the source is whole and nothing stands at the target.
 */
export async function moveDirectorySafely<Value>(
  from: string,
  to: string,
  store: () => Promise<Value>,
): Promise<Value> {
  const source = resolve(from);
  const target = resolve(to);
  if (source === target) return store();
  if (target.startsWith(source + sep))
    throw new Error('Cannot move a directory into a subdirectory of itself');
  const identity = await identityOf(source);
  if (!identity) throw new Error(`Source path does not exist: ${source}`);
  let isCopied = false;
  if (identity === (await identityOf(target))) {
    // Many file systems do not tell letter cases apart: there, a new spelling names the folder itself.
    await rename(source, target);
  } else {
    await mkdir(dirname(target), { recursive: true });
    await makeWay(target);
    isCopied = await putTo(source, target);
  }
  let stored: Value;
  try {
    stored = await store();
  } catch (error) {
    const takeBack = isCopied ? rm(target, { recursive: true, force: true }) : rename(target, source);
    await takeBack.catch((left) => console.error(`[ServerList] ${target} was not taken back:`, left));
    throw error;
  }
  if (isCopied) await rm(source, { recursive: true, force: true }).catch(() => {});
  return stored;
}
