import { join } from 'node:path';
import { codeOf, messageOf } from '#node/errors';
import { readdir, realpath, stat } from '#node/folders/disk';
import { isWithin } from '#node/paths';
import { logWarn } from '../log';
import { canBeArchived, isExcludedFromBackups } from './exclusions';

const MAX_ARCHIVE_DEPTH = 600;

/** A file to be archived. */
export interface SourceFile {
  readonly path: string;
  /** The path in the server folder with forward slashes, made valid for an archive. */
  readonly name: string;
}

interface Folder {
  readonly path: string;
  /** Empty, or ends with a slash. */
  readonly name: string;
  readonly depth: number;
  /** The places and targets of all links on the path to this folder. */
  readonly trail: readonly string[];
}

/** An archive gets a manifest of its own. */
const isManifest = (name: string) => name.startsWith('.vezorivarive/backup-manifest');

/** Returns a valid archive name that resembles the real one and is unique in its folder. */
function nameInArchive(name: string, taken: Set<string>): string {
  // Bytes that are no valid Unicode arrive as these characters, see `#node/folders/disk`.
  const letters = name.replace(/[\udc80-\udcff]/gu, (byte) =>
    String.fromCharCode(byte.charCodeAt(0) - 0xdc00),
  );
  let free = letters.replace(/[\\:\ufffd\p{Cc}\p{Surrogate}]/gu, '_');
  while (taken.has(free)) free += '_';
  taken.add(free);
  return free;
}

/**
 * Every file that belongs into a backup. Links are followed: a world that was moved to another disk still belongs to
 * this server. `realNames` receives the names that are not possible in an archive, by the paths that replace them.
 */
export async function* filesForBackup(
  serverDir: string,
  world: string,
  realNames: Map<string, string>,
): AsyncGenerator<SourceFile, void> {
  const folders: Folder[] = [{ path: serverDir, name: '', depth: 0, trail: [await realpath(serverDir)] }];
  for (let folder = folders.pop(); folder; folder = folders.pop()) {
    const below: Folder[] = [];
    const entries = await entriesOf(folder);
    const taken = new Set(entries.map(({ name }) => name));
    for (const entry of entries) {
      const path = join(folder.path, entry.name);
      let name = folder.name + entry.name;
      const link = entry.isSymbolicLink() ? await follow(path, folder) : undefined;
      const { isFolder, isFile, trail } = link ?? {
        isFolder: entry.isDirectory(),
        isFile: entry.isFile(),
        trail: folder.trail,
      };
      if (
        !(isFolder || isFile) ||
        isExcludedFromBackups(isFolder ? `${name}/` : name, world) ||
        isManifest(name)
      )
        continue;
      if (!canBeArchived(name)) {
        name = folder.name + nameInArchive(entry.name, taken);
        realNames.set(name, entry.name);
      }
      if (isFile) yield { path, name };
      else below.push({ path, name: `${name}/`, depth: folder.depth + 1, trail });
    }
    folders.push(...below.reverse());
  }
}

async function entriesOf({ path, name, depth }: Folder) {
  if (depth > MAX_ARCHIVE_DEPTH) {
    logWarn('[Backup][mc_server] archive walk: max depth exceeded, skipping subtree', { dir: path, depth });
    return [];
  }
  try {
    return await readdir(path);
  } catch (error) {
    if (codeOf(error) === 'ENOENT' && name !== '') return []; // deleted since its own folder was read
    throw error;
  }
}

const NOWHERE = { isFolder: false, isFile: false, trail: [] };

async function follow(path: string, { path: above, trail }: Folder) {
  try {
    const target = await realpath(path);
    const here = [...trail, await realpath(above)];
    if (here.some((place) => isWithin(place, target))) return NOWHERE; // a circle of links
    const stats = await stat(target);
    return { isFolder: stats.isDirectory(), isFile: stats.isFile(), trail: [...here, target] };
  } catch (error) {
    logWarn('[Backup][mc_server] skipped a broken link:', path, messageOf(error));
    return NOWHERE;
  }
}
