import { join } from 'node:path';
import { codeOf } from '#node/errors';
import { hasKnownContent, isUntouched } from './file-content';
import { stamp } from './file-times';
import { forEachFile } from './for-each-file';
import { type KnownFile, type KnownFiles, type LocalFile, statLocalFile, type Versions } from './local-world';
import { eachInSteps, entriesOf, filterInSteps, runInSteps } from './steps';
import type { WorldNoteFile } from './world-note';

/*
 * All files of a batch get the same time. When the user renames files or whole worlds, a file that takes the place of
 * another would therefore look like the uploaded one.
 */

/**
 * Gives a new time to each file that has taken the place of a recorded one, so that comparisons of times see a change.
 * Returns these files with their new times. `listed`: a fresh listing of the folder.
 */
export async function detectReplacedFiles(
  folder: string,
  note: WorldNoteFile,
  listed: ReadonlyMap<string, LocalFile>,
  signal?: AbortSignal,
): Promise<ReadonlyMap<string, LocalFile>> {
  const { files = {}, known: knownFiles = {} } = await note.read();
  const mayBeReplaced = ([path, file]: readonly [string, KnownFile]) => {
    const localFile = listed.get(path);
    return localFile?.ms === file.ms && file.ms === files[path] && !isUntouched(localFile, file);
  };
  const moved = new Map<string, LocalFile>();
  const recognised: Record<string, KnownFile> = {};
  const check = async ([path, file]: readonly [string, KnownFile]) => {
    const localFile = listed.get(path) as LocalFile;
    const isKnown = await hasKnownContent(folder, path, localFile, file);
    if (isKnown) recognised[path] = { ...localFile, content: file.content };
    if (isKnown !== false) return;
    await stamp(join(folder, path), Math.max(Date.now(), file.ms + 1)).catch((error) => {
      if (codeOf(error) !== 'ENOENT') throw error;
    });
    const now = await statLocalFile(folder, path);
    if (now) moved.set(path, now);
  };
  await forEachFile(await runInSteps(filterInSteps(entriesOf(knownFiles), mayBeReplaced)), check, signal);
  if (Object.keys(recognised).length > 0) {
    await note.update((stored) => ({ ...stored, known: { ...stored.known, ...recognised } }));
  }
  return moved;
}

/** The current state of those `files` that the folder has in the given versions. `contents`: hashes of new files. */
export async function knownFilesOf(
  folder: string,
  files: Versions,
  knownFiles: KnownFiles = {},
  contents: ReadonlyMap<string, string>,
): Promise<KnownFiles> {
  const result: Record<string, KnownFile> = {};
  const changed: string[] = [];
  const addUnchanged = eachInSteps(Object.keys(files), (path) => {
    const before = knownFiles[path];
    if (before && before.ms === files[path] && !contents.has(path)) result[path] = before;
    else changed.push(path);
  });
  await runInSteps(addUnchanged);
  await forEachFile(changed, async (path) => {
    const localFile = await statLocalFile(folder, path);
    if (localFile && localFile.ms === files[path])
      result[path] = { ...localFile, content: contents.get(path) };
  });
  return result;
}
