import { join } from 'node:path';
import { throwIfAborted } from '#node/cancellation';
import { codeOf } from '#node/errors';
import { forEachFile } from './each-file';
import { isKnownFile, isUntouched } from './file-content';
import { type KnownFile, type KnownFiles, type LocalFile, lookAt, type Versions } from './local-world';
import type { WorldNoteFile } from './note';
import { stamp } from './stamp';

/*
 * All files of a batch get the same time. One that takes the place of another, because somebody has renamed files or
 * whole worlds, would look like the one that was sent.
 */

const AT_ONCE = 64;

/**
 * Gives files a time of their own that have taken the place of known ones. From then on they count as changed, for
 * whoever compares times. Returns them as they are then. Whoever has just listed the folder hands over what was found.
 */
export async function noticeMovedFiles(
  folder: string,
  note: WorldNoteFile,
  signal?: AbortSignal,
  listed?: ReadonlyMap<string, LocalFile>,
): Promise<ReadonlyMap<string, LocalFile>> {
  const moved = new Map<string, LocalFile>();
  const { files = {}, known = {} } = await note.read();
  const recognised: Record<string, KnownFile> = {};
  const check = async ([path, file]: readonly [string, KnownFile]) => {
    const found = listed ? listed.get(path) : await lookAt(folder, path);
    if (found?.ms !== file.ms || file.ms !== files[path]) return;
    if (isUntouched(found, file)) return;
    const isKnown = await isKnownFile(folder, path, found, file);
    if (isKnown) recognised[path] = { ...found, content: file.content };
    if (isKnown !== false) return;
    await stamp(join(folder, path), Math.max(Date.now(), file.ms + 1)).catch((error) => {
      if (codeOf(error) !== 'ENOENT') throw error;
    });
    const now = await lookAt(folder, path);
    if (now) moved.set(path, now);
  };
  const entries = Object.entries(known);
  for (let start = 0; start < entries.length; start += AT_ONCE) {
    throwIfAborted(signal);
    await Promise.all(entries.slice(start, start + AT_ONCE).map(check));
  }
  if (Object.keys(recognised).length > 0) {
    await note.update((stored) => ({ ...stored, known: { ...stored.known, ...recognised } }));
  }
  return moved;
}

/** Of these files, those that are in the folder in the given versions, as they are now. `contents`: hashes of new ones. */
export async function knownFilesOf(
  folder: string,
  files: Versions,
  known: KnownFiles = {},
  contents: ReadonlyMap<string, string>,
): Promise<KnownFiles> {
  const result: Record<string, KnownFile> = {};
  await forEachFile(Object.entries(files), async ([path, ms]) => {
    const content = contents.get(path);
    const before = content === undefined && known[path]?.ms === ms ? known[path] : undefined;
    const found = before ?? (await lookAt(folder, path));
    if (found?.ms === ms) result[path] = before ?? { ...found, content };
  });
  return result;
}
