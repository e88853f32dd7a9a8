import { randomUUID } from 'node:crypto';
import { constants } from 'node:fs';
import { chmod, copyFile, readdir, readFile, rmdir, writeFile } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { throwIfAborted } from '#node/cancellation';
import { flushFile, flushFolder } from '#node/durable';
import { messageOf } from '#node/errors';
import { FailureError } from '#node/failure';
import { flushTree } from '#node/folders/flush';
import { isShortName } from '#node/folders/short-names';
import { isThere, lstatIfExists } from '#node/folders/tree';
import { checkWorldsAreFree } from '#node/open-worlds';
import { makeFolder } from '#node/paths';
import { renameWhenFree, replaceFile } from '#node/safe-file';
import { hashFile } from './file-content';
import { stamp, stampUnchanged } from './file-times';
import { forEachFile } from './for-each-file';
import {
  cleanUpMerge,
  foldersOf,
  makeFolders,
  mergePathsOf,
  moveAll,
  resolveInterruptedMerge,
  runningMerges,
} from './interrupted-merge';
import { knownFilesOf } from './known-files';
import { parseLedger } from './ledger';
import { isSameFile, type LocalFile, type LocalWorld, listWorld, statLocalFile } from './local-world';
import { LEDGER } from './names';
import {
  type DownloadPlan,
  type DownloadPlanOptions,
  downloadSteps,
  type FetchedFile,
  type WorldLists,
} from './plan';
import { runInSteps } from './steps';
import { holdsTunnelKey, insertOwnTunnelKey } from './tunnel-key';
import type { WorldNoteFile } from './world-note';

/*
 * Installs a downloaded version in a server folder completely or not at all. New files are collected in a work folder
 * inside the server folder. A journal there lists the planned moves; then the old files move in and the new ones out. The
 * commit is one write: the server's note stores the new version together with the id of the journal. A journal whose id is
 * not in the note is rolled back.
 */

/** For more files than this, flushing the whole disk is faster than flushing each file. */
const MAX_SINGLE_FLUSHES = 200;

interface WorldMerge {
  /** The lists from which `plan` was made. */
  readonly lists: WorldLists;
  readonly options?: DownloadPlanOptions;
  readonly plan: DownloadPlan;
  readonly note: WorldNoteFile;
  /**
   * Downloads the files of `plan.fetch` to their paths in another folder. Empty files may be missing. Returns the content
   * hashes that were calculated on the way.
   */
  readonly fetch: (folder: string) => Promise<ReadonlyMap<string, string> | undefined>;
  /** Called for each downloaded file that is ready to be installed. */
  readonly onReady?: () => void;
  readonly signal?: AbortSignal;
}

export interface Merged {
  /** The folder with copies of local files that were never uploaded. */
  readonly unsentCopy?: string;
}

/** Applies the plan to the folder. After a failure the old state is back, at the latest after `resolveInterruptedMerge`. */
export async function mergeWorld(merge: WorldMerge): Promise<Merged> {
  const { folder } = merge.lists.local;
  await resolveInterruptedMerge(folder, merge.note);
  runningMerges.set(folder, undefined);
  const merging = fetchAndInstall(merge, () => runningMerges.set(folder, merging));
  try {
    return await merging;
  } finally {
    runningMerges.delete(folder);
  }
}

async function fetchAndInstall(merge: WorldMerge, onInstall: () => unknown): Promise<Merged> {
  const { lists, options, plan, note, fetch, signal } = merge;
  const { folder } = lists.local;
  const { incoming } = mergePathsOf(folder);
  const cleanUp = () =>
    cleanUpMerge(folder, note).catch((error) =>
      console.error(
        `[Files] Could not clean up the download in ${folder}, the next use tries again:`,
        messageOf(error),
      ),
    );
  try {
    await makeFolder(incoming);
    const contents = await finishFetchedFiles(merge, await fetch(incoming));
    await checkWorldsAreFree(folder);
    const ledger = parseLedger(await readFile(join(incoming, LEDGER), 'utf8').catch(() => ''));
    const planAgain = async () => {
      const local = await listWorld(folder, lists.isSharedFile, { signal });
      const newOptions = { ...options, ledger: ledger ?? local.ledger };
      return { local, current: await runInSteps(downloadSteps({ ...lists, local }, newOptions)) };
    };
    // A download can take an hour, in which the user may have changed something.
    const { local, current } = await planAgain();
    checkPlan(current, plan, lists.local);
    // A world works only with all its files, so its copy contains the whole folder.
    const lost = current.hasWorldChanges
      ? local.files
      : await filesWithoutCopy(local, current.unsent, contents, note);
    let unsentCopy: string | undefined;
    if (lost.size > 0) {
      const copy = await copyFiles({ ...local, files: lost }, signal);
      // Copying a large world takes long too, so the folder is compared again.
      checkPlan((await planAgain()).current, { ...current, unsent: [] }, local);
      unsentCopy = await moveBeside(folder, copy);
    }
    throwIfAborted(signal);
    onInstall();
    await replaceFiles(folder, current, contents, note);
    return { unsentCopy };
  } finally {
    await cleanUp();
  }
}

/**
 * Gives the new files their versions and the permissions of the files they replace, and flushes them to the disk. Returns
 * their content hashes.
 */
async function finishFetchedFiles(
  { lists, plan: { fetch }, onReady, signal }: WorldMerge,
  knownContents: ReadonlyMap<string, string> = new Map(),
): Promise<ReadonlyMap<string, string>> {
  const { folder } = lists.local;
  const { incoming } = mergePathsOf(folder);
  const hasMany = fetch.length > MAX_SINGLE_FLUSHES;
  const contents = new Map<string, string>();
  const complete = async ({ path, ms, isEmpty }: DownloadPlan['fetch'][number]) => {
    const place = join(incoming, path);
    if (isEmpty) {
      await makeFolder(dirname(place));
      await writeFile(place, '');
    }
    // A file with a known hash was just written.
    if (!knownContents.has(path) && !(await lstatIfExists(place))?.isFile())
      throw new FailureError('sharedFileNotFetched', { path });
    const hasKey = holdsTunnelKey(path);
    if (hasKey) await insertOwnTunnelKey(join(folder, path), place);
    const old = lists.local.files.has(path) ? await lstatIfExists(join(folder, path)) : undefined;
    if (old?.isFile()) await chmod(place, (old.mode & 0o777) | 0o600);
    await stamp(place, ms);
    if (!hasMany) await flushFile(place);
    contents.set(path, (!hasKey && knownContents.get(path)) || (await hashFile(place)));
    onReady?.();
  };
  await forEachFile(fetch, complete, signal);
  if (hasMany) await flushTree(incoming);
  return contents;
}

/** Fails when a file to be replaced has changed since the user was asked, or when more files are needed than were fetched. */
function checkPlan(current: DownloadPlan, plan: DownloadPlan, { folder, files }: LocalWorld): void {
  const agreed = new Set(plan.unsent);
  const fetched = new Set(plan.fetch.map(({ path }) => path));
  const changed = [...current.replaced].find(
    ([path, file]) => !agreed.has(path) && !isSameFile(file, files.get(path)),
  )?.[0];
  const path = changed ?? current.fetch.find((file) => !fetched.has(file.path))?.path;
  if (path !== undefined) throw new FailureError('sharedFolderChanged', { path: join(folder, path) });
}

/** Finds the files whose content is neither in the new version nor in the one before, and would be lost. */
async function filesWithoutCopy(
  { folder, files }: LocalWorld,
  unsent: readonly string[],
  contents: ReadonlyMap<string, string>,
  note: WorldNoteFile,
): Promise<LocalWorld['files']> {
  const { known: knownFiles = {} } = await note.read();
  const lost = new Map<string, LocalFile>();
  for (const path of unsent) {
    const content = await hashFile(join(folder, path));
    const file = files.get(path);
    if (file && content !== contents.get(path) && content !== knownFiles[path]?.content) lost.set(path, file);
  }
  return lost;
}

/** Copies files that were never uploaded and are about to be replaced. */
async function copyFiles({ folder, files }: LocalWorld, signal?: AbortSignal): Promise<string> {
  const copy = join(mergePathsOf(folder).work, 'copy');
  for (const [path, { ms }] of files) {
    throwIfAborted(signal);
    const target = join(copy, path);
    await makeFolder(dirname(target));
    await copyFile(join(folder, path), target, constants.COPYFILE_FICLONE);
    await stamp(target, ms);
    await flushFile(target);
  }
  return copy;
}

async function moveBeside(folder: string, copy: string): Promise<string> {
  const time = new Date().toISOString().slice(0, 19).replace(/[T:]/g, '-');
  const name = `${basename(folder)}-unsent-${time}-${randomUUID().slice(0, 4)}`;
  const beside = join(dirname(folder), name);
  try {
    await renameWhenFree(copy, beside, []); // without retries
    return beside;
  } catch {
    // The folder is the root of a drive, or the user has no write permission beside it.
    const inside = join(folder, 'backups', name);
    await makeFolder(dirname(inside));
    await renameWhenFree(copy, inside);
    return inside;
  }
}

async function replaceFiles(
  folder: string,
  plan: DownloadPlan,
  contents: ReadonlyMap<string, string>,
  note: WorldNoteFile,
): Promise<void> {
  const { incoming, old, journal } = mergePathsOf(folder);
  const brought = plan.fetch.map(({ path }) => path);
  const replaced = [...plan.replaced.keys()];
  const { missing, inTheWay } = await compareFolders(folder, plan);
  const newJournal = { id: randomUUID(), brought, replaced, folders: missing };
  await replaceFile(journal, JSON.stringify(newJournal));

  await makeFolders(old, replaced);
  await moveAll(replaced, folder, old, folder);
  for (const path of inTheWay) await removeEmptyFolders(join(folder, path));
  await makeFolders(folder, brought);
  const maybeShort = brought.filter((path) => path.includes('~')); // checked only for these few, because the check is slow
  for (const inner of [...foldersOf(maybeShort), ...maybeShort]) {
    const path = join(folder, inner);
    if (await isShortName(path)) throw new FailureError('sharedPathBlocked', { path });
  }
  await moveAll(brought, incoming, folder, folder);
  await forEachFile(foldersOf([...brought, ...replaced]), async (place) => {
    if (await isThere(join(folder, place))) await flushFolder(join(folder, place));
  });

  const made = { ...plan.made };
  for (const path of await markPrepared(folder, plan)) delete made[path];
  const { version, files } = plan;
  const knownFiles = await knownFilesOf(folder, files, (await note.read()).known, contents);
  const current = { version, files, known: knownFiles, made, merge: newJournal.id };
  await note.update((stored) => ({
    ...stored,
    ...current,
    chosen: undefined,
    isFirst: undefined,
    isPlayed: undefined,
    isRestored: undefined,
    post: undefined,
  }));
  for (const place of foldersOf(replaced).reverse()) await rmdir(join(folder, place)).catch(() => {});
}

/** Files that this computer prepared itself, and that the group's ledger lists, count as unchanged from now on. */
async function markPrepared(folder: string, { made = {} }: DownloadPlan): Promise<readonly string[]> {
  const ledger = parseLedger(await readFile(join(folder, LEDGER), 'utf8').catch(() => ''));
  if (!ledger) return [];
  const listed = Object.keys(made).filter((path) => ledger.paths.has(path));
  for (const path of listed) {
    const file = await statLocalFile(folder, path);
    if (file && file.ms === made[path]) await stampUnchanged(folder, [[path, file]], ledger.baselineMs);
  }
  return listed;
}

/**
 * Finds the folders to create, and existing folders where the new version has a file. Fails when a link or something else
 * is in the way, so that nothing is written through a link.
 */
async function compareFolders(folder: string, { fetch, replaced }: DownloadPlan) {
  const missing: string[] = [];
  for (const place of foldersOf(fetch.map(({ path }) => path)).slice(1)) {
    const stats = await lstatIfExists(join(folder, place));
    if (stats?.isDirectory()) continue;
    if (stats && !replaced.has(place))
      throw new FailureError('sharedPathBlocked', { path: join(folder, place) });
    missing.push(place);
  }
  const inTheWay: string[] = [];
  const newFolders = new Set(missing);
  const isInOldFolder = ({ path }: FetchedFile) => !newFolders.has(dirname(path));
  await forEachFile(fetch.filter(isInOldFolder), async ({ path }) => {
    const stats = await lstatIfExists(join(folder, path));
    if (stats?.isDirectory()) inTheWay.push(path);
    else if (stats && !stats.isFile()) {
      throw new FailureError('sharedPathBlocked', { path: join(folder, path) });
    }
  });
  return { missing, inTheWay };
}

/** The new version may have a file where an empty folder is left. */
async function removeEmptyFolders(path: string): Promise<void> {
  if (!(await lstatIfExists(path))?.isDirectory()) return;
  for (const entry of await readdir(path, { withFileTypes: true })) {
    if (entry.isDirectory()) await removeEmptyFolders(join(path, entry.name));
  }
  await rmdir(path).catch((error) => {
    throw new FailureError('sharedPathBlocked', { path }, { cause: error });
  });
}
