import { randomUUID } from 'node:crypto';
import { constants } from 'node:fs';
import { chmod, copyFile, readdir, readFile, rmdir, writeFile } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { throwIfAborted } from '#node/cancellation';
import { flushFile, flushFolder } from '#node/durable';
import { messageOf } from '#node/errors';
import { FailureError } from '#node/failure';
import { flushTree } from '#node/folders/flush';
import { isThere, lstatIfExists } from '#node/folders/tree';
import { checkWorldsAreFree } from '#node/open-worlds';
import { makeFolder } from '#node/paths';
import { renameWhenFree, replaceFile } from '#node/safe-file';
import { forEachFile } from './each-file';
import { contentOf } from './file-content';
import { knownFilesOf } from './known-files';
import { parseLedger } from './ledger';
import { isSameFile, type LocalFile, type LocalWorld, listWorld, lookAt } from './local-world';
import { LEDGER } from './names';
import type { WorldNoteFile } from './note';
import {
  type DownloadOptions,
  type DownloadPlan,
  downloadSteps,
  type FetchedFile,
  type WorldLists,
} from './plan';
import { foldersOf, makeFolders, moveAll, placesOf, settleMerge } from './settle-merge';
import { stamp, stampUnchanged } from './stamp';
import { runInSteps } from './steps';
import { holdsTunnelKey, keepOwnKey } from './tunnel-key';

/*
 * Brings a downloaded version into a server folder, as a whole or not at all. New files are gathered in the folder's own
 * work place. A journal there names what is about to change; then the old files move there, and the new ones out. What
 * decides is one write: the note of the server takes over the new version together with the journal's id. Whoever finds
 * a journal whose id is not noted puts everything back.
 */

/** For more files than this, flushing the whole disk is faster than one file after another. */
const MOST_FLUSHES = 200;

export interface WorldMerge {
  /** As they were for the plan. */
  readonly lists: WorldLists;
  readonly options?: DownloadOptions;
  readonly plan: DownloadPlan;
  readonly note: WorldNoteFile;
  /**
   * Puts the files of `plan.fetch` into another folder, under their paths. Empty ones need not be there. Returns the hashes
   * of contents that it knows already.
   */
  readonly fetch: (folder: string) => Promise<ReadonlyMap<string, string> | undefined>;
  /** Called for each fetched file that is ready to take its place. */
  readonly onReady?: () => void;
  readonly signal?: AbortSignal;
}

export interface Merged {
  /** Where a copy of the files lies that were never sent. */
  readonly setAside?: string;
}

/** Makes the folder what the plan says. After any failure it is as it was, at the latest when `settleMerge` has run. */
export async function mergeWorld(merge: WorldMerge): Promise<Merged> {
  const { lists, options, plan, note, fetch, signal } = merge;
  const { folder } = lists.local;
  const { incoming } = placesOf(folder);
  await settleMerge(folder, note);
  const cleanUp = () =>
    settleMerge(folder, note).catch((error) =>
      console.error(`[Files] ${folder} is settled before its next use:`, messageOf(error)),
    );
  try {
    await makeFolder(incoming);
    const contents = await completeFiles(merge, await fetch(incoming));
    await checkWorldsAreFree(folder);
    // A download can take an hour, in which the user may have changed something.
    const local = await listWorld(folder, lists.isShared, { signal });
    const current = await runInSteps(downloadSteps({ ...lists, local }, options));
    checkPlan(current, plan, lists.local);
    const lost = current.hasPlay ? local.files : await lostFiles(local, current.unsent, contents, note);
    const setAside = lost.size > 0 ? await copyAside({ ...local, files: lost }, signal) : undefined;
    throwIfAborted(signal);
    await exchange(folder, current, contents, note);
    return { setAside };
  } finally {
    await cleanUp();
  }
}

/**
 * Gives the new files their versions and the rights of those they replace, and brings them to the disk. Returns the
 * hashes of what they hold.
 */
async function completeFiles(
  { lists, plan: { fetch }, onReady, signal }: WorldMerge,
  known: ReadonlyMap<string, string> = new Map(),
): Promise<ReadonlyMap<string, string>> {
  const { folder } = lists.local;
  const { incoming } = placesOf(folder);
  const hasMany = fetch.length > MOST_FLUSHES;
  const contents = new Map<string, string>();
  const complete = async ({ path, ms, isEmpty }: DownloadPlan['fetch'][number]) => {
    const place = join(incoming, path);
    if (isEmpty) {
      await makeFolder(dirname(place));
      await writeFile(place, '');
    }
    if (!(await lstatIfExists(place))?.isFile()) throw new FailureError('sharedFileNotFetched', { path });
    const hasKey = holdsTunnelKey(path);
    if (hasKey) await keepOwnKey(join(folder, path), place);
    const old = await lstatIfExists(join(folder, path));
    if (old?.isFile()) await chmod(place, (old.mode & 0o777) | 0o600);
    await stamp(place, ms);
    if (!hasMany) await flushFile(place);
    contents.set(path, (!hasKey && known.get(path)) || (await contentOf(place)));
    onReady?.();
  };
  await forEachFile(fetch, complete, signal);
  if (hasMany) await flushTree(incoming);
  return contents;
}

/** Fails when anything that gives way is not what it was when the user was asked, or when more is needed than was fetched. */
function checkPlan(current: DownloadPlan, plan: DownloadPlan, { folder, files }: LocalWorld): void {
  const agreed = new Set(plan.unsent);
  const fetched = new Set(plan.fetch.map(({ path }) => path));
  const changed = [...current.replaced].find(
    ([path, file]) => !agreed.has(path) && !isSameFile(file, files.get(path)),
  )?.[0];
  const path = changed ?? current.fetch.find((file) => !fetched.has(file.path))?.path;
  if (path !== undefined) throw new FailureError('sharedFolderChanged', { path: join(folder, path) });
}

/** Those of the files that would be nowhere any more: neither the new version nor the one before holds the same. */
async function lostFiles(
  { folder, files }: LocalWorld,
  unsent: readonly string[],
  contents: ReadonlyMap<string, string>,
  note: WorldNoteFile,
): Promise<LocalWorld['files']> {
  const { known = {} } = await note.read();
  const lost = new Map<string, LocalFile>();
  for (const path of unsent) {
    const content = await contentOf(join(folder, path));
    const file = files.get(path);
    if (file && content !== contents.get(path) && content !== known[path]?.content) lost.set(path, file);
  }
  return lost;
}

/** Copies files beside the folder that were never sent and now give way. */
async function copyAside({ folder, files }: LocalWorld, signal?: AbortSignal): Promise<string> {
  const copy = join(placesOf(folder).work, 'copy');
  for (const [path, { ms }] of files) {
    throwIfAborted(signal);
    const target = join(copy, path);
    await makeFolder(dirname(target));
    await copyFile(join(folder, path), target, constants.COPYFILE_FICLONE);
    await stamp(target, ms);
    await flushFile(target);
  }
  const time = new Date().toISOString().slice(0, 19).replace(/[T:]/g, '-');
  const name = `${basename(folder)}-unsent-${time}-${randomUUID().slice(0, 4)}`;
  const beside = join(dirname(folder), name);
  try {
    await renameWhenFree(copy, beside, []);
    return beside;
  } catch {
    // The folder is a drive of its own, or the user may not write beside it.
    const inside = join(folder, 'backups', name);
    await makeFolder(dirname(inside));
    await renameWhenFree(copy, inside);
    return inside;
  }
}

async function exchange(
  folder: string,
  plan: DownloadPlan,
  contents: ReadonlyMap<string, string>,
  note: WorldNoteFile,
): Promise<void> {
  const { incoming, old, journal } = placesOf(folder);
  const brought = plan.fetch.map(({ path }) => path);
  const replaced = [...plan.replaced.keys()];
  const { missing, inTheWay } = await compareFolders(folder, plan);
  const begun = { id: randomUUID(), brought, replaced, folders: missing };
  await replaceFile(journal, JSON.stringify(begun));

  await makeFolders(old, replaced);
  await moveAll(replaced, folder, old, folder);
  for (const path of inTheWay) await removeEmptyFolders(join(folder, path));
  await makeFolders(folder, brought);
  await moveAll(brought, incoming, folder, folder);
  await forEachFile(foldersOf([...brought, ...replaced]), async (place) => {
    if (await isThere(join(folder, place))) await flushFolder(join(folder, place));
  });

  const made = { ...plan.made };
  for (const path of await markPrepared(folder, plan)) delete made[path];
  const { version, files } = plan;
  const known = await knownFilesOf(folder, files, (await note.read()).known, contents);
  const current = { version, files, known, made, merge: begun.id };
  await note.update((stored) => ({
    ...stored,
    ...current,
    isChosen: undefined,
    isFirst: undefined,
    isRestored: undefined,
    post: undefined,
  }));
  for (const place of foldersOf(replaced).reverse()) await rmdir(join(folder, place)).catch(() => {});
}

/** What this computer has prepared itself, and the ledger of the group lists, counts as unchanged from now on. */
async function markPrepared(folder: string, { made = {} }: DownloadPlan): Promise<readonly string[]> {
  const ledger = parseLedger(await readFile(join(folder, LEDGER), 'utf8').catch(() => ''));
  if (!ledger) return [];
  const listed = Object.keys(made).filter((path) => ledger.paths.has(path));
  for (const path of listed) {
    const file = await lookAt(folder, path);
    if (file && file.ms === made[path]) await stampUnchanged(folder, [[path, file]], ledger.baselineMs);
  }
  return listed;
}

/**
 * Finds the folders to be made, and those in the place of new files. Fails where something else is in their place: nothing
 * is written through a link.
 */
async function compareFolders(folder: string, { fetch, replaced }: DownloadPlan) {
  const missing: string[] = [];
  for (const place of foldersOf(fetch.map(({ path }) => path)).slice(1)) {
    const found = await lstatIfExists(join(folder, place));
    if (found?.isDirectory()) continue;
    if (found && !replaced.has(place))
      throw new FailureError('sharedPathBlocked', { path: join(folder, place) });
    missing.push(place);
  }
  const inTheWay: string[] = [];
  const newFolders = new Set(missing);
  const isInOldFolder = ({ path }: FetchedFile) => !newFolders.has(dirname(path));
  await forEachFile(fetch.filter(isInOldFolder), async ({ path }) => {
    const found = await lstatIfExists(join(folder, path));
    if (found?.isDirectory()) inTheWay.push(path);
    else if (found && !found.isFile()) {
      throw new FailureError('sharedPathBlocked', { path: join(folder, path) });
    }
  });
  return { missing, inTheWay };
}

/** Where a folder stood whose files have all gone, the new version may have a file. */
async function removeEmptyFolders(path: string): Promise<void> {
  if (!(await lstatIfExists(path))?.isDirectory()) return;
  for (const entry of await readdir(path, { withFileTypes: true })) {
    if (entry.isDirectory()) await removeEmptyFolders(join(path, entry.name));
  }
  await rmdir(path).catch((error) => {
    throw new FailureError('sharedPathBlocked', { path }, { cause: error });
  });
}
