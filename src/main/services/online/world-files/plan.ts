import { posix } from 'node:path';
import { FailureError } from '#node/failure';
import type { CloudFile, CloudWorld } from './cloud-world';
import type { Ledger } from './ledger';
import {
  isLevel,
  type KnownFile,
  type LocalFile,
  type LocalWorld,
  mainLevelsOf,
  type Versions,
} from './local-world';
import { fileNameKeyFor, isPackContent, isStorable, LEDGER } from './names';
import type { IsSharedFile } from './rules';
import { eachInSteps, emptyRecord, entriesOf, filterInSteps, runSynchronously, type Steps } from './steps';
import type { WorldNote } from './world-note';

/*
 * Decides what a transfer does with each file by comparing three lists: the cloud, the local folder, and their last common
 * state. A world only works when all its files are of one version: so an upload makes the cloud equal to the folder, and a
 * download the folder equal to the cloud. This file uses neither the disk nor the network.
 */

export interface WorldLists {
  readonly cloud: CloudWorld;
  readonly local: LocalWorld;
  readonly note: WorldNote;
  readonly isSharedFile: IsSharedFile;
}

/** The versions of one file in the three lists. Undefined where a list does not have the file. */
interface FileVersions {
  readonly cloud?: number;
  readonly local?: number;
  readonly noted?: number;
}

type FileAction = 'keep' | 'send' | 'delete' | 'fetch' | 'remove';

/** An upload is only made while the cloud still has the version that this copy is based on. */
function uploadActionFor({ cloud, local, noted }: FileVersions): FileAction {
  if (local !== undefined) return local === cloud ? 'keep' : 'send';
  // A file that was never here, because this system cannot store its name for example, was not deleted here.
  return cloud !== undefined && noted !== undefined ? 'delete' : 'keep';
}

/** `isInWorld`: the file is in the folder of a world that the cloud has. */
function downloadActionFor({ cloud, local, noted }: FileVersions, isInWorld: boolean): FileAction {
  if (cloud !== undefined) return cloud === local ? 'keep' : 'fetch';
  if (local === undefined) return 'keep';
  // A member deleted the file. Files that only this computer had stay, except inside a world, which must match the cloud.
  return noted !== undefined || isInWorld ? 'remove' : 'keep';
}

/** Whether this file comes unchanged from the preparation, which every member's computer does itself. */
const isMadeByPreparation = (
  path: string,
  { ms }: LocalFile,
  { local: { ledger }, note }: WorldLists,
): boolean => note.made?.[path] === ms || (ledger?.paths.has(path) === true && ms <= ledger.baselineMs);

/** A prepared file that a member has edited and uploaded is treated like any other. */
const isPrepared = (path: string, file: LocalFile, lists: WorldLists): boolean =>
  !lists.cloud.files.has(path) && isMadeByPreparation(path, file, lists);

function worldFoldersIn(paths: Iterable<string>): readonly string[] {
  const folders: string[] = [];
  for (const path of paths) if (isLevel(path)) folders.push(path.slice(0, -'level.dat'.length));
  return folders;
}

/**
 * Whether any changed file belongs to a world, which only changes when a player plays. The application itself changes other
 * files, such as mods or the icon. `lists`: the files that show where the worlds are.
 */
export function hasWorldChanges(changed: readonly string[], ...lists: readonly Iterable<string>[]): boolean {
  const worlds = lists.flatMap(worldFoldersIn);
  return changed.some((path) => worlds.some((world) => path.startsWith(world)));
}

/** Different files of at least this size rarely have the same length by chance. */
const DISTINCTIVE_SIZE = 100_000;
/** All files of a smaller world can change in one session. Such a world is recognised by its folder. */
const MIN_FILES = 10;

interface RemainingWorld {
  readonly isNearlyAllGone: boolean;
  readonly areFilesMissing: boolean;
  /** The folder contains an old copy, for example from a backup or from a drive that was disconnected for a while. */
  readonly isOld: boolean;
}

/**
 * Measures how much of the last synced or chosen worlds is still in the folder. A renamed or edited file counts as present,
 * by its inode; after a restored backup, by its time or size.
 */
function* remainingWorldSteps(local: LocalWorld, note: WorldNote): Steps<RemainingWorld> {
  const noted = note.chosen ?? note.known ?? {};
  const worlds = worldFoldersIn(Object.keys(noted));
  yield;
  const notedFiles = yield* filterInSteps(entriesOf(noted), ([path]) =>
    worlds.some((world) => path.startsWith(world)),
  );
  const ids = new Set([...local.files.values()].map(({ id }) => id));
  yield;
  const left = yield* filterInSteps(notedFiles, ([path, { ms, size, id }]) => {
    if (id !== undefined && ids.has(id)) return true;
    const localFile = local.files.get(path);
    return localFile?.ms === ms || (size >= DISTINCTIVE_SIZE && localFile?.size === size);
  });
  yield;
  const levels = notedFiles.filter(([path]) => isLevel(path));
  const isSameFolder = levels.some(
    ([path, { worldId }]) => worldId !== undefined && local.files.get(path)?.worldId === worldId,
  );
  return {
    isNearlyAllGone: left.length < notedFiles.length / 50 && !(notedFiles.length < MIN_FILES && isSameFolder),
    areFilesMissing: notedFiles.filter(([path]) => !local.files.has(path)).length > notedFiles.length / 20,
    // Plugins reset their own worlds from older templates, so only the main world counts.
    isOld:
      !note.isPlayed &&
      mainLevelsOf(local.levelName).some((path) => isSavedBefore(local.files.get(path), noted[path])),
  };
}

/** Compares with `changedMs` too, because this computer's clock may be behind those of other members. */
const isSavedBefore = (localFile: LocalFile | undefined, noted: LocalFile | undefined): boolean =>
  localFile !== undefined &&
  noted !== undefined &&
  localFile.ms < Math.min(noted.ms, noted.changedMs || noted.ms);

/**
 * Whether the user seems to have replaced or removed the last synced or chosen world. A world can look replaced after one
 * session on a drive without stable inode numbers: ask the user, do not refuse.
 */
export function isWorldReplaced(local: LocalWorld, note: WorldNote): boolean {
  const { isNearlyAllGone, isOld } = runSynchronously(remainingWorldSteps(local, note));
  return isNearlyAllGone || isOld;
}

export interface UploadPlan {
  readonly send: ReadonlyMap<string, KnownFile>;
  /** Files that were deleted here, in the format of the web API. */
  readonly deletions: readonly { readonly relative_path: string; readonly last_uploaded: string }[];
  /** Files that are the same in the cloud and the folder. */
  readonly same: Versions;
}

export const hasChanges = ({ send, deletions }: UploadPlan): boolean => send.size + deletions.length > 0;

/** Fails when the upload would overwrite the progress of other members. */
export const planUpload = (lists: WorldLists): UploadPlan => runSynchronously(uploadSteps(lists));

export function* uploadSteps(lists: WorldLists): Steps<UploadPlan> {
  const { cloud, local, note } = lists;
  if (cloud.version !== note.version) throw new FailureError('sharedWorldMovedOn');
  const isFound = [...local.files.keys()].some((path) => path !== LEDGER);
  if (!isFound) throw new FailureError('sharedFolderEmpty', { folder: local.folder });
  if (worldFoldersIn(cloud.files.keys()).length > 0 && worldFoldersIn(local.files.keys()).length === 0) {
    throw new FailureError('sharedWorldGone', { folder: local.folder });
  }
  yield;
  const { isNearlyAllGone, areFilesMissing, isOld } = yield* remainingWorldSteps(local, note);
  if (isOld) throw new FailureError('sharedCopyOld', { folder: local.folder });
  // When the drive of a world is disconnected, the game creates a new world in the empty folder.
  if (isNearlyAllGone && areFilesMissing) {
    throw new FailureError('sharedWorldReplaced', { folder: local.folder });
  }
  yield;
  return yield* changeSteps(lists);
}

/** The differences between the folder and this cloud version, without the safety checks of `planUpload`. */
export const changesOf = (lists: WorldLists): UploadPlan => runSynchronously(changeSteps(lists));

function* changeSteps(lists: WorldLists): Steps<UploadPlan> {
  const { cloud, local, note, isSharedFile } = lists;
  const send = new Map<string, LocalFile>();
  const same: Record<string, number> = {};
  yield* eachInSteps(local.files, ([path, file]) => {
    if (isPrepared(path, file, lists)) return;
    if (uploadActionFor({ cloud: cloud.files.get(path)?.ms, local: file.ms }) === 'send')
      send.set(path, file);
    else same[path] = file.ms;
  });
  const isBehindLink = (path: string) =>
    local.skippedFiles.some((link) => path === link || path.startsWith(`${link}/`));
  const deleted = yield* filterInSteps(cloud.files, ([path, { ms }]) => {
    const versions = { cloud: ms, local: local.files.get(path)?.ms, noted: note.files?.[path] };
    return uploadActionFor(versions) === 'delete' && isSharedFile(path) && !isBehindLink(path);
  });
  const deletions = deleted.map(([path, { lastUploaded }]) => ({
    relative_path: path,
    last_uploaded: lastUploaded,
  }));
  return { send, deletions, same };
}

export interface FetchedFile {
  readonly path: string;
  readonly ms: number;
  /** The storage has no object for an empty file. */
  readonly isEmpty: boolean;
}

export interface DownloadPlan {
  readonly version?: number;
  readonly fetch: readonly FetchedFile[];
  /** Local files that the download replaces or deletes, with their current metadata. */
  readonly replaced: ReadonlyMap<string, LocalFile>;
  /** Those of them that were never uploaded, and are kept in another folder. */
  readonly unsent: readonly string[];
  /** Whether `unsent` contains changes of a world. The user is asked before they are replaced. */
  readonly hasWorldChanges: boolean;
  /** Cloud files that this system cannot store under their names. They are not downloaded, and the user is told. */
  readonly skippedFiles: readonly string[];
  /** The file versions to record after the download. */
  readonly files: Versions;
  /** As in `WorldNote`. */
  readonly made?: Versions;
}

export interface DownloadPlanOptions {
  readonly platform?: NodeJS.Platform;
  /** Downloads all files, even those with the right time. */
  readonly isForced?: boolean;
  /** Keeps files outside of worlds that only this computer changed. The next upload sends them. */
  readonly keepsLocalChanges?: boolean;
  /** The ledger of the new version, once it was fetched. */
  readonly ledger?: Ledger;
  /** The time of a restored backup: files outside of worlds that are not newer stay. */
  readonly restoredMs?: number;
}

/** All folders above a path. */
function foldersAbove(path: string): readonly string[] {
  const above = posix.dirname(path);
  return above === '.' ? [] : [above, ...foldersAbove(above)];
}

/** Decides which files to download, and which local ones they replace. */
export const planDownload = (lists: WorldLists, options?: DownloadPlanOptions): DownloadPlan =>
  runSynchronously(downloadSteps(lists, options));

export function* downloadSteps(lists: WorldLists, options: DownloadPlanOptions = {}): Steps<DownloadPlan> {
  const { cloud, local, note, isSharedFile } = lists;
  const { platform = process.platform, isForced = false, restoredMs, ledger = local.ledger } = options;
  const { wanted: storableFiles, skippedFiles } = yield* storableSteps(cloud, isSharedFile, platform);
  const worlds = worldFoldersIn(storableFiles.keys());
  const allWorlds = [...worlds, ...worldFoldersIn(local.files.keys())];
  yield;
  const isInAnyWorld = (path: string) => allWorlds.some((world) => path.startsWith(world));
  const isKept = (path: string, ms: number) =>
    options.keepsLocalChanges && local.files.has(path) && note.files?.[path] === ms && !isInAnyWorld(path);

  const nameOf = fileNameKeyFor(platform);
  const names = new Set<string>();
  const folders = new Set<string>();
  const files = emptyRecord<number>();
  const fetch: FetchedFile[] = [];
  const replaced = new Map<string, LocalFile>();
  yield* eachInSteps(storableFiles, ([path, { ms, isEmpty }]) => {
    names.add(nameOf(path));
    for (const folder of foldersAbove(path)) folders.add(nameOf(folder));
    files[path] = ms;
    const file = local.files.get(path);
    const action = downloadActionFor({ cloud: ms, local: file?.ms }, false);
    if (!isForced && (action !== 'fetch' || isKept(path, ms))) return;
    fetch.push({ path, ms, isEmpty });
    if (file) replaced.set(path, file);
  });
  const isInTheWay = (path: string) =>
    [path, ...foldersAbove(path)].some((one) => names.has(nameOf(one))) || folders.has(nameOf(path));

  const made: Record<string, number> = {};
  const newLists = { ...lists, local: { ...local, ledger } };
  yield* eachInSteps(local.files, ([path, file]) => {
    if (storableFiles.has(path) || (cloud.files.has(path) && !isInTheWay(path))) return;
    const isInWorld = worlds.some((world) => path.startsWith(world));
    const isOld = !isInWorld && restoredMs !== undefined && file.ms <= restoredMs;
    const isMade = note.made?.[path] === file.ms;
    const action = downloadActionFor({ local: file.ms, noted: note.files?.[path] }, isInWorld);
    const isListed = ledger?.paths.has(path) === true;
    const isNeeded = isPrepared(path, file, newLists) && (isListed || !isInWorld);
    // A member has deleted this prepared file, which the cloud never had.
    const isDropped =
      ledger !== undefined &&
      !isListed &&
      (local.ledger?.paths.has(path) === true || (isMade && isPackContent(path)));
    const isRemoved = isDropped || (action === 'remove' && !isOld && !isNeeded);
    if (isRemoved || isInTheWay(path)) replaced.set(path, file);
    else if (isMade) made[path] = file.ms;
  });

  // An empty cloud is rarely intended, so the user is asked before the last local world is deleted.
  const lastWorlds = worlds.length > 0 ? [] : worldFoldersIn(local.files.keys());
  const unsent: string[] = [];
  yield* eachInSteps(replaced, ([path, file]) => {
    const isLast = lastWorlds.some((world) => path.startsWith(world));
    const isKnown = !isLast && (note.files?.[path] === file.ms || isMadeByPreparation(path, file, lists));
    if (!isKnown && path !== LEDGER) unsent.push(path);
  });
  return {
    version: cloud.version,
    fetch,
    replaced,
    unsent,
    hasWorldChanges: unsent.some(isInAnyWorld),
    skippedFiles,
    files,
    made,
  };
}

/**
 * Chooses the cloud files that this system can store. Where several names are the same here, the newest file wins. A file
 * whose parent folder is also a file is skipped, unless that folder contains a world: then the other file is skipped.
 */
export const chooseStorable = (cloud: CloudWorld, isSharedFile: IsSharedFile, platform?: NodeJS.Platform) =>
  runSynchronously(storableSteps(cloud, isSharedFile, platform));

interface Storable {
  readonly wanted: CloudWorld['files'];
  readonly skippedFiles: readonly string[];
}

function* storableSteps(
  cloud: CloudWorld,
  isSharedFile: IsSharedFile,
  platform = process.platform,
): Steps<Storable> {
  const nameOf = fileNameKeyFor(platform);
  const shared = yield* filterInSteps(cloud.files, ([path]) => isSharedFile(path));
  const worldFolders = new Set(
    shared.flatMap(([path]) => (isLevel(path) ? foldersAbove(path) : [])).map(nameOf),
  );
  const isFile = (path: string) => !worldFolders.has(nameOf(path));
  const files = new Set<string>();
  yield* eachInSteps(shared, ([path]) => {
    if (isFile(path)) files.add(nameOf(path));
  });
  const isInFile = (path: string) => foldersAbove(path).some((folder) => files.has(nameOf(folder)));
  const newest = new Map<string, readonly [path: string, file: CloudFile]>();
  const skippedFiles: string[] = [];
  yield* eachInSteps(shared, (entry) => {
    const [path, { ms }] = entry;
    const other = newest.get(nameOf(path));
    const isPossible = isStorable(path, platform) && isFile(path) && !isInFile(path);
    const isNewest = !other || ms > other[1].ms || (ms === other[1].ms && path < other[0]);
    if (isPossible && isNewest) newest.set(nameOf(path), entry);
    const [skipped] = isPossible && isNewest ? (other ?? []) : [path];
    if (skipped !== undefined) skippedFiles.push(skipped);
  });
  return { wanted: new Map(newest.values()), skippedFiles: skippedFiles.sort() };
}
