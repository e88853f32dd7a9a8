import { readdir } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { FailureError, knownFailureOf } from '#node/failure';
import { folderReturn } from '#node/folders/folder-state';
import {
  changesOf,
  hasWorldChanges,
  isLevel,
  isWorldReplaced,
  type ListOptions,
  type LocalWorld,
  lastSyncedWorld,
  listWorld,
  statLocalFile,
} from '../world-files';
import { fetchCloudWorld, type SharedWorld } from '../world-transfer';
import { isFirstUploadDue } from './note-rules';

/**
 * Returns true when the folder has lost every world of the last transfer, for example because its drive is
 * disconnected. A renamed world still counts as present.
 */
export async function isWorldLost({ folder, isSharedFile, note }: SharedWorld): Promise<boolean> {
  const noted = Object.keys((await note.read()).files ?? {}).filter(isLevel);
  if (noted.length === 0) return false;
  for (const path of noted) if (await statLocalFile(folder, path)) return false;
  const { files } = await listWorld(folder, isSharedFile);
  return ![...files.keys()].some(isLevel);
}

/** Files that the application itself writes, even into the empty folder of a disconnected drive. */
const isApplicationFile = (name: string): boolean => /^\.|\.(?:json|properties)$/.test(name);

/**
 * Returns true when files of the last synced worlds are missing and no game has saved the world since. A world that
 * was played without these files is the newest one.
 */
export async function isWorldIncomplete({ folder, isSharedFile, note }: SharedWorld): Promise<boolean> {
  const { files = {}, known: knownFiles = {} } = await note.read();
  const local = (await listWorld(folder, isSharedFile)).files;
  const ids = new Set([...local.values()].flatMap(({ id }) => id ?? []));
  const isGone = (path: string) => !local.has(path) && !ids.has(knownFiles[path]?.id ?? '');
  return Object.keys(files)
    .filter(isLevel)
    .some((level) => {
      const isPlayed = (local.get(level)?.ms ?? files[level]) !== files[level];
      const world = level.slice(0, -'level.dat'.length);
      return !isPlayed && Object.keys(files).some((path) => path.startsWith(world) && isGone(path));
    });
}

/**
 * Throws when the server's files are missing: a game would create a new world, and its upload would replace the
 * group's world.
 */
export async function checkServerIsHere(copy: SharedWorld): Promise<void> {
  if (!(await isWorldLost(copy)) || !(await readdir(copy.folder)).every(isApplicationFile)) return;
  throw new FailureError('sharedWorldLost', { folder: copy.folder });
}

/** Resolves when the files of a missing world are back, for example after its drive was connected. */
export async function worldReturn({ folder, note }: SharedWorld, signal: AbortSignal): Promise<void> {
  const level = Object.keys((await note.read()).files ?? {}).find(isLevel) ?? '';
  await folderReturn(join(folder, dirname(level)), signal);
}

/** "play": changes of a world. "settings": only of other files, which the application changes too. */
type Unsent = 'play' | 'settings' | 'other world';

/**
 * Returns which local changes the cloud does not have yet. Without a note about the last transfer, the copy is
 * compared with the cloud.
 */
export async function unsentChangesOf({
  cloudServerId,
  folder,
  isSharedFile,
  note,
}: SharedWorld): Promise<Unsent | undefined> {
  const noted = await note.read();
  if (isFirstUploadDue(noted)) return 'play';
  const local = await listWorld(folder, isSharedFile);
  if (isWorldReplaced(local, noted)) return 'other world';
  const syncedWorld = lastSyncedWorld(noted);
  // A copy that was set up but never played has nothing to upload.
  if (!syncedWorld && ![...local.files.keys()].some(isLevel)) return undefined;
  const cloud = syncedWorld ?? (await fetchCloudWorld(cloudServerId).catch(() => undefined));
  if (!cloud) return 'play';
  const { send, deletions } = changesOf({ cloud, local, note: noted, isSharedFile });
  const changed = [...send.keys(), ...deletions.map(({ relative_path }) => relative_path)];
  if (changed.length === 0) return undefined;
  return hasWorldChanges(changed, cloud.files.keys(), local.files.keys()) ? 'play' : 'settings';
}

/** Like `unsentChangesOf`, but ignores changes to settings. */
export async function unsentPlayOf(world: SharedWorld): Promise<Exclude<Unsent, 'settings'> | undefined> {
  const unsent = await unsentChangesOf(world);
  return unsent === 'settings' ? undefined : unsent;
}

/** Only the user can end these failures. Until then every upload fails, and no other member can host. */
const UNSHAREABLE = new Set(['sharedWorldLinked', 'sharedWorldOutOfSight']);

/** Returns undefined if the folder cannot be read now. Throws if the world cannot be shared as it is. */
const listShareable = (
  { folder, isSharedFile }: SharedWorld,
  options?: ListOptions,
): Promise<LocalWorld | undefined> =>
  listWorld(folder, isSharedFile, options).catch((error) => {
    if (UNSHAREABLE.has(knownFailureOf(error)?.code ?? '')) throw error;
    return undefined;
  });

/** Throws when the world has a link or a name with which it cannot be shared completely. */
export async function checkWorldIsShareable(copy: SharedWorld): Promise<void> {
  await listShareable(copy, { refusesAllLinks: true });
}

/**
 * Returns true when the player has replaced the group's world with a different one. False if the folder cannot be
 * read now.
 */
export async function isDifferentWorld(copy: SharedWorld): Promise<boolean> {
  const noted = await copy.note.read();
  if (!noted.known) return false;
  const local = await listShareable(copy);
  return local !== undefined && isWorldReplaced(local, noted);
}
