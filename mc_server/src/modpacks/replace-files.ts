import { existsSync } from 'node:fs';
import { readFile, rm, rmdir } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { isInnerPath } from '#node/archive';
import { codeOf } from '#node/errors';
import { flushTree } from '#node/folders/flush';
import { moveInto } from '#node/folders/move-into';
import { removeTree } from '#node/folders/remove';
import { isThere } from '#node/folders/tree';
import { makeFolder } from '#node/paths';
import { isRunning, ownMark, type ProcessMark } from '#node/process-mark';
import { replaceFile } from '#node/safe-file';
import { config } from '../configuration';
import { moveJarFile } from '../content';
import { filesIn } from './folders';

/*
 * An update of a pack replaces hundreds of files, and a server with half of them could damage its world. So the old files
 * stay beside the server until all new ones are in place.
 */

interface Update extends ProcessMark {
  /** Files that the server did not have before. */
  readonly added: readonly string[];
}

const placeOfUpdate = () => join(config().serverDir, '.vezorivarive', 'pack-update');
const noteOfUpdate = () => join(placeOfUpdate(), 'update.json');
const oldFiles = () => join(placeOfUpdate(), 'old');

/** Calls `work` with a new folder, in which it prepares the new files. */
export async function inUpdateFolder<Result>(work: (folder: string) => Promise<Result>): Promise<Result> {
  await undoInterruptedUpdate();
  const folder = join(placeOfUpdate(), 'new');
  await makeFolder(folder);
  try {
    return await work(folder);
  } finally {
    await removeTree(folder).catch(() => {});
    await rmdir(placeOfUpdate()).catch(() => {}); // still contains old files that could not be put back
  }
}

/**
 * Moves the files of an unpacked pack into the server folder and removes others. After a failure or an interruption, the
 * server gets all of its old files back, at the latest when its next control service starts.
 */
export async function replaceFiles(pack: string, removed: readonly string[]): Promise<void> {
  const { serverDir } = config();
  const added: string[] = [];
  const replaced = new Set(removed);
  for (const path of await filesIn(pack)) {
    if (await isThere(join(serverDir, path))) replaced.add(path);
    else added.push(path);
  }
  await flushTree(pack);
  await replaceFile(noteOfUpdate(), JSON.stringify({ ...(await ownMark()), added } satisfies Update));
  try {
    for (const path of replaced) await moveJarFile(join(serverDir, path), join(oldFiles(), path));
    await moveInto(pack, serverDir);
    await rm(noteOfUpdate()); // from here on, a crash no longer restores the old files
  } catch (error) {
    await putBack(added);
    throw error;
  }
  await removeTree(oldFiles()).catch(() => {});
  for (const path of removed) await removeEmptyFolders(dirname(path));
}

async function removeEmptyFolders(folder: string): Promise<void> {
  if (folder === '.') return;
  const isRemoved = await rmdir(join(config().serverDir, folder)).then(
    () => true,
    () => false,
  );
  if (isRemoved) await removeEmptyFolders(dirname(folder));
}

async function putBack(added: readonly string[]): Promise<void> {
  const { serverDir } = config();
  for (const path of added) await rm(join(serverDir, path), { force: true });
  if (await isThere(oldFiles())) await moveInto(oldFiles(), serverDir);
  await removeTree(oldFiles());
  await rm(noteOfUpdate());
}

async function readUpdate(): Promise<Update | undefined> {
  try {
    return JSON.parse(await readFile(noteOfUpdate(), 'utf8'));
  } catch (error) {
    if (codeOf(error) === 'ENOENT') return undefined;
    throw error;
  }
}

/** Undoes an update that an earlier service left incomplete. */
export async function undoInterruptedUpdate(): Promise<void> {
  if (!existsSync(placeOfUpdate())) return;
  const update = await readUpdate();
  // The host has ended, but the service of its last run may still be at work.
  if (update && update.pid !== process.pid && (await isRunning(update))) return;
  if (update) await putBack(update.added.filter(isInnerPath));
  await removeTree(placeOfUpdate());
}
