import { posix } from 'node:path';
import { FailureError } from '#node/failure';
import type { CloudWorld } from './cloud-world';
import type { KnownFile, LocalFile, LocalWorld, Versions } from './local-world';
import { isStorable, LEDGER, sameNameOn } from './names';
import type { WorldNote } from './note';
import type { IsShared } from './rules';
import { filterInSteps, runAtOnce, type Steps } from './steps';

/*
 * What a transfer does with each file, by three lists: what the cloud has, what this computer has, and what both had when
 * they were last the same. A world is only whole when all its files are of one version: so an upload makes the cloud
 * like the folder, and a download the folder like the cloud. Nothing here looks at the disk or the network.
 */

export interface WorldLists {
  readonly cloud: CloudWorld;
  readonly local: LocalWorld;
  readonly note: WorldNote;
  readonly isShared: IsShared;
}

/** The versions of one file in the three lists, undefined where it is not on the list. */
interface FileVersions {
  readonly cloud?: number;
  readonly local?: number;
  readonly noted?: number;
}

type Deed = 'keep' | 'send' | 'withdraw' | 'fetch' | 'remove';

/** For an upload, which is only made while the cloud still has the version from which this copy has grown. */
function deedOfUpload({ cloud, local, noted }: FileVersions): Deed {
  if (local !== undefined) return local === cloud ? 'keep' : 'send';
  // What was never here was not deleted here: its name cannot be stored on this system, for example.
  return cloud !== undefined && noted !== undefined ? 'withdraw' : 'keep';
}

/** For a download. `isInWorld`: the file lies in the folder of a world that the cloud has. */
function deedOfDownload({ cloud, local, noted }: FileVersions, isInWorld: boolean): Deed {
  if (cloud !== undefined) return cloud === local ? 'keep' : 'fetch';
  if (local === undefined) return 'keep';
  // Somebody has deleted it. What was only ever here is the user's own, but a world takes nothing from another one.
  return noted !== undefined || isInWorld ? 'remove' : 'keep';
}

/** A file that this computer has made itself, like every other one. */
const isOwnMake = (path: string, { ms }: LocalFile, { local: { ledger }, note }: WorldLists): boolean =>
  note.made?.[path] === ms || (ledger?.paths.has(path) === true && ms <= ledger.baselineMs);

/** Once somebody has edited such a file and sent it, it is like any other. */
const isPrepared = (path: string, file: LocalFile, lists: WorldLists): boolean =>
  !lists.cloud.files.has(path) && isOwnMake(path, file, lists);

const worldsAmong = (paths: Iterable<string>): readonly string[] =>
  [...paths].flatMap((path) => (path.endsWith('/level.dat') ? [path.slice(0, -'level.dat'.length)] : []));

/**
 * Whether some of these files belong to a world. A change of them is play. Everything else in the folder, such as mods or the
 * icon, the application changes by itself too.
 */
export function hasPlay(changed: readonly string[], ...lists: readonly Iterable<string>[]): boolean {
  const worlds = lists.flatMap(worldsAmong);
  return changed.some((path) => worlds.some((world) => path.startsWith(world)));
}

/** Two files of this size are hardly ever of the same length by chance. */
const TELLING_SIZE = 100_000;

interface Remains {
  readonly isNextToNothing: boolean;
  readonly areFilesGone: boolean;
}

/**
 * What is left here of the worlds that were last the same as in the cloud, whose files are `shared`. A file counts as left
 * under any name, and when the game has changed it; after a restored backup, by its size.
 */
function* remainSteps(shared: ReadonlySet<string>, local: LocalWorld, note: WorldNote): Steps<Remains> {
  const worlds = worldsAmong(shared);
  const ids = new Set([...local.files.values()].map(({ id }) => id));
  yield;
  const known = yield* filterInSteps(
    Object.entries(note.known ?? {}),
    ([path]) => shared.has(path) && worlds.some((world) => path.startsWith(world)),
  );
  const left = yield* filterInSteps(known, ([path, { ms, size, id }]) => {
    if (id !== undefined && ids.has(id)) return true;
    const found = local.files.get(path);
    return found?.ms === ms || (size >= TELLING_SIZE && found?.size === size);
  });
  yield;
  return {
    isNextToNothing: left.length < known.length / 50,
    areFilesGone: known.filter(([path]) => !local.files.has(path)).length > known.length / 20,
  };
}

/**
 * When the drive of a world is away, a game makes a new one in the empty folder, which looks as if somebody had played on
 * and deleted the rest.
 */
function* isAnotherWorld({ cloud, local, note }: WorldLists): Steps<boolean> {
  const { isNextToNothing, areFilesGone } = yield* remainSteps(new Set(cloud.files.keys()), local, note);
  return isNextToNothing && areFilesGone;
}

/**
 * Whether somebody has put another world in the place of the noted one, or has removed it to begin anew. A small world can
 * look like that after an evening on a drive that numbers its files anew: good for a question, not for a refusal.
 */
export const isWorldReplaced = (local: LocalWorld, note: WorldNote): boolean =>
  !note.isChosen &&
  runAtOnce(remainSteps(new Set(Object.keys(note.files ?? {})), local, note)).isNextToNothing;

export interface UploadPlan {
  readonly send: ReadonlyMap<string, KnownFile>;
  /** What was deleted here, as the web API wants to be told. */
  readonly withdraw: readonly { readonly relative_path: string; readonly last_uploaded: string }[];
  /** What cloud and folder have in common already. */
  readonly same: Versions;
}

export const hasChanges = ({ send, withdraw }: UploadPlan): boolean => send.size + withdraw.length > 0;

/** What to send, and what to report as deleted. Fails when that would replace what others have played. */
export const planUpload = (lists: WorldLists): UploadPlan => runAtOnce(uploadSteps(lists));

export function* uploadSteps(lists: WorldLists): Steps<UploadPlan> {
  const { cloud, local, note } = lists;
  if (cloud.version !== note.version) throw new FailureError('sharedWorldMovedOn');
  const isFound = [...local.files.keys()].some((path) => path !== LEDGER);
  if (!isFound) throw new FailureError('sharedFolderEmpty', { folder: local.folder });
  if (worldsAmong(cloud.files.keys()).length > 0 && worldsAmong(local.files.keys()).length === 0) {
    throw new FailureError('sharedWorldGone', { folder: local.folder });
  }
  yield;
  if (!note.isChosen && (yield* isAnotherWorld(lists))) {
    throw new FailureError('sharedWorldReplaced', { folder: local.folder });
  }
  yield;
  return yield* changeSteps(lists);
}

/** What the folder has that is not in this version of the cloud, and what it has no longer. */
export const changesOf = (lists: WorldLists): UploadPlan => runAtOnce(changeSteps(lists));

function* changeSteps(lists: WorldLists): Steps<UploadPlan> {
  const { cloud, local, note, isShared } = lists;
  const send = new Map<string, LocalFile>();
  const same: Record<string, number> = {};
  const sendable = yield* filterInSteps([...local.files], ([path, file]) => !isPrepared(path, file, lists));
  for (const [path, file] of sendable) {
    if (deedOfUpload({ cloud: cloud.files.get(path)?.ms, local: file.ms }) === 'send') send.set(path, file);
    else same[path] = file.ms;
  }
  yield;
  const deleted = yield* filterInSteps([...cloud.files], ([path, { ms }]) => {
    const versions = { cloud: ms, local: local.files.get(path)?.ms, noted: note.files?.[path] };
    return deedOfUpload(versions) === 'withdraw' && isShared(path);
  });
  const withdraw = deleted.map(([path, { lastUploaded }]) => ({
    relative_path: path,
    last_uploaded: lastUploaded,
  }));
  return { send, withdraw, same };
}

export interface FetchedFile {
  readonly path: string;
  readonly ms: number;
  /** Nothing is stored for it. */
  readonly isEmpty: boolean;
}

export interface DownloadPlan {
  readonly version?: number;
  readonly fetch: readonly FetchedFile[];
  /** Local files that are replaced or deleted, as they were found. */
  readonly replaced: ReadonlyMap<string, LocalFile>;
  /** Those among them that were never sent, and that are set aside. */
  readonly unsent: readonly string[];
  /** Whether the user is asked before they give way: somebody has played here. */
  readonly hasPlay: boolean;
  /** Files of the cloud that this system cannot store under their names. They stay there, and the user is told. */
  readonly leftOut: readonly string[];
  /** What the note says of the files afterwards. */
  readonly files: Versions;
  readonly made?: Versions;
}

export interface DownloadOptions {
  readonly platform?: NodeJS.Platform;
  /** Fetches everything, also what has the right time. */
  readonly isForced?: boolean;
  /** Leaves files outside of worlds that were changed here alone. The next upload sends them. */
  readonly keepsOwn?: boolean;
  /** Everything in the folder was made by a preparation just now: nothing of it is the user's. */
  readonly isFirst?: boolean;
  /** Restores the state of this time: what lies outside of worlds and is not younger stays. */
  readonly restoredMs?: number;
}

/** All folders above a path. */
function foldersAbove(path: string): readonly string[] {
  const above = posix.dirname(path);
  return above === '.' ? [] : [above, ...foldersAbove(above)];
}

/** What to fetch, and what has to make room for it. */
export const planDownload = (lists: WorldLists, options?: DownloadOptions): DownloadPlan =>
  runAtOnce(downloadSteps(lists, options));

export function* downloadSteps(lists: WorldLists, options: DownloadOptions = {}): Steps<DownloadPlan> {
  const { cloud, local, note, isShared } = lists;
  const { platform = process.platform, isForced = false, isFirst = false, restoredMs } = options;
  const { wanted, leftOut } = yield* storableSteps(cloud, isShared, platform);
  yield;
  const isPlay = (paths: readonly string[]) => hasPlay(paths, wanted.keys(), local.files.keys());
  const isKept = (path: string, ms: number) =>
    options.keepsOwn && local.files.has(path) && note.files?.[path] === ms && !isPlay([path]);
  const fetch = [...wanted].flatMap(([path, { ms, isEmpty }]) => {
    const deed = deedOfDownload({ cloud: ms, local: local.files.get(path)?.ms }, false);
    return isForced || (deed === 'fetch' && !isKept(path, ms)) ? [{ path, ms, isEmpty }] : [];
  });

  yield;

  const worlds = worldsAmong(wanted.keys());
  const nameOf = sameNameOn(platform);
  const names = new Set([...wanted.keys()].map(nameOf));
  const folders = new Set([...wanted.keys()].flatMap(foldersAbove).map(nameOf));
  yield;
  const isInTheWay = (path: string) =>
    [path, ...foldersAbove(path)].some((one) => names.has(nameOf(one))) || folders.has(nameOf(path));

  const replaced = new Map<string, LocalFile>();
  for (const { path } of fetch) {
    const file = local.files.get(path);
    if (file) replaced.set(path, file);
  }
  const made: Record<string, number> = {};
  for (const [path, file] of local.files) {
    if (wanted.has(path) || (cloud.files.has(path) && !isInTheWay(path))) continue;
    const isInWorld = worlds.some((world) => path.startsWith(world));
    const isOld = !isInWorld && restoredMs !== undefined && file.ms <= restoredMs;
    const deed = deedOfDownload({ local: file.ms, noted: note.files?.[path] }, isInWorld);
    const isRemoved = deed === 'remove' && !isOld && !isPrepared(path, file, lists);
    if (isRemoved || isInTheWay(path)) replaced.set(path, file);
    else if (isFirst || note.made?.[path] === file.ms) made[path] = file.ms;
  }

  yield;

  // A cloud without any world takes none away unasked: nobody deletes the last one on purpose.
  const lastWorlds = worlds.length > 0 ? [] : worldsAmong(local.files.keys());
  const unsent = [...replaced].flatMap(([path, file]) => {
    const isLast = lastWorlds.some((world) => path.startsWith(world));
    const isKnown = !isLast && (note.files?.[path] === file.ms || isOwnMake(path, file, lists));
    return isFirst || isKnown || path === LEDGER ? [] : [path];
  });
  const files = Object.fromEntries([...wanted].map(([path, { ms }]) => [path, ms]));
  return { version: cloud.version, fetch, replaced, unsent, hasPlay: isPlay(unsent), leftOut, files, made };
}

/**
 * The files that this system can have. Of names that are one here, the newest file gets it. Where one file would have to
 * lie inside another, that one is left out, unless a whole world lies there.
 */
export const chooseStorable = (cloud: CloudWorld, isShared: IsShared, platform?: NodeJS.Platform) =>
  runAtOnce(storableSteps(cloud, isShared, platform));

interface Storable {
  readonly wanted: CloudWorld['files'];
  readonly leftOut: readonly string[];
}

function* storableSteps(cloud: CloudWorld, isShared: IsShared, platform = process.platform): Steps<Storable> {
  const nameOf = sameNameOn(platform);
  const shared = yield* filterInSteps([...cloud.files], ([path]) => isShared(path));
  const newestFirst = shared.toSorted(
    ([one, { ms }], [other, { ms: otherMs }]) => otherMs - ms || (one < other ? -1 : 1),
  );
  yield;
  const worldFolders = new Set(
    newestFirst.flatMap(([path]) => (path.endsWith('/level.dat') ? foldersAbove(path) : [])).map(nameOf),
  );
  const isFile = (path: string) => !worldFolders.has(nameOf(path));
  const files = new Set(newestFirst.flatMap(([path]) => (isFile(path) ? [nameOf(path)] : [])));
  yield;
  const isInFile = (path: string) => foldersAbove(path).some((folder) => files.has(nameOf(folder)));
  const taken = new Set<string>();
  const leftOut: string[] = [];
  const wanted = yield* filterInSteps(newestFirst, ([path]) => {
    const isPossible = isStorable(path, platform) && isFile(path) && !isInFile(path);
    const isFree = isPossible && !taken.has(nameOf(path));
    if (isFree) taken.add(nameOf(path));
    else leftOut.push(path);
    return isFree;
  });
  return { wanted: new Map(wanted), leftOut: leftOut.sort() };
}
