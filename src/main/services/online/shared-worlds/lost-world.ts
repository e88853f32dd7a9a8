import { readdir } from 'node:fs/promises';
import { FailureError } from '#node/failure';
import {
  changesOf,
  hasPlay,
  isWorldReplaced,
  listWorld,
  lookAt,
  notedWorld,
  type WorldNote,
} from '../world-files';
import { fetchCloudWorld, type SharedWorld } from '../world-transfer';

const isWorld = (path: string): boolean => path.endsWith('/level.dat');

/**
 * Whether the folder has lost every world that it had after the last transfer, as when its drive is away. One that was
 * renamed is still there.
 */
export async function isWorldLost({ folder, isShared, note }: SharedWorld): Promise<boolean> {
  const noted = Object.keys((await note.read()).files ?? {}).filter(isWorld);
  if (noted.length === 0) return false;
  for (const path of noted) if (await lookAt(folder, path)) return false;
  const { files } = await listWorld(folder, isShared);
  return ![...files.keys()].some(isWorld);
}

/** What the application writes by itself, also into the empty folder of a drive that is away. */
const isOwnWork = (name: string): boolean => /^\.|\.(?:json|properties)$/.test(name);

/**
 * Whether files of the noted worlds are gone, and nobody has played without them since. What a game has gone on without is
 * the newest there is.
 */
export async function isWorldTorn({ folder, isShared, note }: SharedWorld): Promise<boolean> {
  const { files = {}, known = {} } = await note.read();
  const local = (await listWorld(folder, isShared)).files;
  const ids = new Set([...local.values()].flatMap(({ id }) => id ?? []));
  const isGone = (path: string) => !local.has(path) && !ids.has(known[path]?.id ?? '');
  return Object.keys(files)
    .filter(isWorld)
    .some((level) => {
      const isPlayed = (local.get(level)?.ms ?? files[level]) !== files[level];
      const world = level.slice(0, -'level.dat'.length);
      return !isPlayed && Object.keys(files).some((path) => path.startsWith(world) && isGone(path));
    });
}

/**
 * Fails when the whole server is gone with its world: a game would make a new one there, which would then replace the one
 * of the group.
 */
export async function checkServerIsHere(copy: SharedWorld): Promise<void> {
  if (!(await isWorldLost(copy)) || !(await readdir(copy.folder)).every(isOwnWork)) return;
  throw new FailureError('sharedWorldLost', { folder: copy.folder });
}

/** Whether nobody else can play before this copy has been sent. */
export const isFirstDue = ({ isFirst, version }: WorldNote): boolean =>
  isFirst === true && version === undefined;

/** "settings": only files outside of worlds, which the application changes by itself too. */
type Unsent = 'play' | 'settings' | 'other world';

/**
 * What the copy has that was never sent: files that an upload would change in the cloud, or even another world in the place
 * of the one there. Where the note is lost, the copy is held against the cloud.
 */
export async function unsentOf({
  cloudServerId,
  folder,
  isShared,
  note,
}: SharedWorld): Promise<Unsent | undefined> {
  const noted = await note.read();
  if (isFirstDue(noted)) return 'play';
  const local = await listWorld(folder, isShared);
  if (isWorldReplaced(local, noted)) return 'other world';
  const known = notedWorld(noted);
  // One that was only set up: nobody has played there.
  if (!known && ![...local.files.keys()].some(isWorld)) return undefined;
  const cloud = known ?? (await fetchCloudWorld(cloudServerId).catch(() => undefined));
  if (!cloud) return 'play';
  const { send, withdraw } = changesOf({ cloud, local, note: noted, isShared });
  const changed = [...send.keys(), ...withdraw.map(({ relative_path }) => relative_path)];
  if (changed.length === 0) return undefined;
  return hasPlay(changed, cloud.files.keys(), local.files.keys()) ? 'play' : 'settings';
}

/** The same without what nobody has played. */
export async function unsentPlayOf(world: SharedWorld): Promise<Exclude<Unsent, 'settings'> | undefined> {
  const unsent = await unsentOf(world);
  return unsent === 'settings' ? undefined : unsent;
}

/** Whether the player has put another world in the place of the one of the group, as far as the folder can be read. */
export async function isOther({ folder, isShared, note }: SharedWorld): Promise<boolean> {
  const noted = await note.read();
  if (!noted.known || noted.isChosen) return false;
  const local = await listWorld(folder, isShared).catch(() => undefined);
  return local !== undefined && isWorldReplaced(local, noted);
}
