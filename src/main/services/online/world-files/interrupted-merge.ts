import { randomUUID } from 'node:crypto';
import { readFile, rm, rmdir } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { flushFolder } from '#node/durable';
import { messageOf } from '#node/errors';
import { FailureError } from '#node/failure';
import { ParallelWork } from '#node/folders/parallel-work';
import { removeTree } from '#node/folders/remove';
import { isThere, lstatIfExists, walkTree } from '#node/folders/tree';
import { makeFolder } from '#node/paths';
import { renameWhenFree } from '#node/safe-file';
import { forEachFile } from './for-each-file';
import { MERGE_FOLDER, MERGE_JOURNAL, statLocalFile } from './local-world';
import { isSafePath } from './names';
import type { WorldNoteFile } from './world-note';

interface Journal {
  readonly id: string;
  /** Files of the new version. */
  readonly brought: readonly string[];
  /** Files of the old version that are replaced or deleted. */
  readonly replaced: readonly string[];
  /** Folders that only the new version has. */
  readonly folders: readonly string[];
}

export const mergePathsOf = (folder: string) => {
  const work = join(folder, MERGE_FOLDER);
  return { work, incoming: join(work, 'new'), old: join(work, 'old'), journal: join(folder, MERGE_JOURNAL) };
};

/** Undefined for a damaged journal. The paths of a finished merge are not needed any more, and are not checked. */
function parseJournal(text: string, finishedId?: string): Journal | undefined {
  try {
    const { id, brought, replaced, folders } = Object(JSON.parse(text));
    const isList = (paths: unknown) =>
      Array.isArray(paths) && paths.every((path) => typeof path === 'string' && isSafePath(path));
    const isWhole = id === finishedId || [brought, replaced, folders].every(isList);
    return isWhole && typeof id === 'string' ? { id, brought, replaced, folders } : undefined;
  } catch {
    return undefined;
  }
}

/** Running downloads by folder, which are not interrupted. A download that moves files has a promise for its end. */
export const runningMerges = new Map<string, Promise<unknown> | undefined>();

/**
 * Finishes or rolls back an interrupted download. Must run before anything else uses the folder. Waits while a running
 * download moves files.
 */
export async function resolveInterruptedMerge(folder: string, note: WorldNoteFile): Promise<void> {
  if (runningMerges.has(folder)) await runningMerges.get(folder)?.catch(() => {});
  else await cleanUpMerge(folder, note);
}

/** Like `resolveInterruptedMerge`, for the download itself. */
export async function cleanUpMerge(folder: string, note: WorldNoteFile): Promise<void> {
  const { work, journal } = mergePathsOf(folder);
  if (!(await isThere(work))) return;
  if (await isThere(journal)) {
    const { merge } = await note.read();
    const started = parseJournal(await readFile(journal, 'utf8'), merge);
    if (!started) await restoreWithoutJournal(folder, note);
    else if (started.id !== merge) await undoMerge(folder, started);
    // The journal goes first: without the files in the work folder it would describe a wrong state.
    await (started ? rm(journal) : renameWhenFree(journal, `${work}-journal.damaged-${Date.now()}`));
    await flushFolder(work);
  }
  await removeTree(work);
}

/** Can be interrupted and repeated, because each step checks which files were really moved. */
async function undoMerge(folder: string, { brought, replaced, folders }: Journal): Promise<void> {
  const { incoming, old } = mergePathsOf(folder);
  await forEachFile(brought, async (path) => {
    if (!(await isThere(join(incoming, path))) && (await isThere(join(folder, path)))) {
      await move(join(folder, path), join(incoming, path), join(folder, path));
    }
  });
  for (const place of [...folders].reverse()) await rmdir(join(folder, place)).catch(() => {});
  await forEachFile(replaced, async (path) => {
    if (!(await isThere(join(old, path)))) return;
    await makeFolder(dirname(join(folder, path)));
    await move(join(old, path), join(folder, path), join(folder, path));
  });
  for (const place of foldersOf([...brought, ...replaced])) {
    if (await isThere(join(folder, place))) await flushFolder(join(folder, place));
  }
}

/**
 * Moves the old files back without a journal. New files may remain between them, so the next start has to compare
 * everything with the cloud.
 */
async function restoreWithoutJournal(folder: string, note: WorldNoteFile): Promise<void> {
  const { work, old } = mergePathsOf(folder);
  console.error(
    `[Files] The journal of a download into ${folder} is damaged. The next start downloads the world again.`,
  );
  const { files = {} } = await note.update((stored) => ({
    ...stored,
    version: undefined,
    role: stored.role && 'claimed',
  }));
  const replaced: string[] = [];
  if (await isThere(old)) {
    for await (const { name, kind } of walkTree(old, () => true)) if (kind === 'file') replaced.push(name);
  }
  for (const path of replaced) {
    const localFile = await statLocalFile(folder, path);
    // The download was finished and recorded.
    if (localFile && localFile.ms === files[path] && (await statLocalFile(old, path))?.ms !== localFile.ms)
      return;
  }
  const aside = join(work, 'aside');
  await makeFolder(aside);
  for (const place of foldersOf(replaced).slice(1)) {
    const target = join(folder, place);
    if ((await lstatIfExists(target))?.isFile()) await move(target, join(aside, randomUUID()), target);
    await makeFolder(target);
  }
  for (const path of replaced) {
    const target = join(folder, path);
    if ((await lstatIfExists(target))?.isDirectory()) await move(target, join(aside, randomUUID()), target);
    await move(join(old, path), target, target);
  }
  for (const place of foldersOf(replaced)) await flushFolder(join(folder, place));
}

export async function move(from: string, to: string, path: string): Promise<void> {
  try {
    await renameWhenFree(from, to);
  } catch (error) {
    throw new FailureError('sharedFileBusy', { path, detail: messageOf(error) }, { cause: error });
  }
}

/** Moves files to the same paths in another folder. `folder`: the server folder, for error messages. */
export async function moveAll(
  paths: readonly string[],
  from: string,
  to: string,
  folder: string,
): Promise<void> {
  const files = new ParallelWork();
  const begin = async () => {
    for (const path of paths) {
      const fromTo = { from: join(from, path), to: join(to, path) };
      await files.begin(() => move(fromTo.from, fromTo.to, join(folder, path)), { kind: 'move', ...fromTo });
    }
  };
  await begin().finally(() => files.end());
}

/** All parent folders of some files, parents first, starting with the server folder. */
export function foldersOf(paths: Iterable<string>): string[] {
  const folders = new Set(['.']);
  const add = (folder: string) => {
    if (folders.has(folder)) return;
    add(dirname(folder));
    folders.add(folder);
  };
  for (const path of paths) add(dirname(path));
  return [...folders];
}

export async function makeFolders(root: string, paths: readonly string[]): Promise<void> {
  for (const folder of foldersOf(paths)) await makeFolder(join(root, folder));
}
