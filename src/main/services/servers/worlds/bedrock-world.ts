/*
 * Decides whether a chosen path is a Bedrock world that can be imported, and reports its path and
 * name. A `.mcworld` path is judged by the entry names in the archive alone, without unpacking it.
 * Any other path is treated as a folder, whose parts, lock and level data are examined on disk.
 * Refusals are thrown as a `FailureError` whose code gives the reason, while other file errors,
 * such as denied access, pass through unchanged.
 */
import { basename, join, posix } from 'node:path';
import { entryPath } from '#node/archive';
import { contentRoot } from '#node/content-root';
import { messageOf } from '#node/errors';
import { FailureError } from '#node/failure';
import { isFileLocked } from '#node/file-lock';
import { ZipReader } from '#node/zip-reader';
import type { AcceptedWorld } from '#shared/types/contract/servers/worlds';
import { isFileAt, isFolderAt, isThereAt } from './untrusted-files';
import { bedrockWorldName, parseBedrockWorld, UNKNOWN_VERSION } from './world-info';

export const isWorldArchive = (path: string): boolean => path.toLowerCase().endsWith('.mcworld');

/** The error messages of the zip library for paths outside the target folder. */
const LEADS_OUT = /^(invalid relative|absolute) path/;

async function namesIn(archive: string): Promise<readonly string[]> {
  try {
    const zip = await ZipReader.open(archive);
    await zip.close();
    return zip.entries.map(({ path }) => entryPath(path)).filter(Boolean);
  } catch (cause) {
    // The library's message text is the only thing that tells the two cases apart. Any other
    // failure to open, such as a damaged zip, counts as an archive without a world.
    const code = LEADS_OUT.test(messageOf(cause)) ? 'archiveLeadsOut' : 'archiveWithoutWorld';
    throw new FailureError(code, { archive: basename(archive) }, { cause });
  }
}

/** Whether an archive contains a world, directly or in a single folder. */
async function holdsWorld(names: readonly string[]): Promise<boolean> {
  // `contentRoot` asks for folder listings, but an archive has only a flat list of paths, so the
  // callback builds each listing from the path prefixes.
  const root = await contentRoot((folder) => {
    const start = folder && `${folder}/`;
    const folders = new Map<string, boolean>();
    for (const path of names) {
      if (!path.startsWith(start)) continue;
      // With `start` as `Keep/`, the path `Keep/db/1.ldb` gives the name `db` and one inner part,
      // so `db` is a folder. `Keep/level.dat` has no inner part and counts as a file.
      const [name = '', ...inner] = path.slice(start.length).split('/', 2);
      // Once a name is known as a folder it stays one, whatever the order of the entries.
      folders.set(name, inner.length > 0 || folders.get(name) === true);
    }
    return Array.from(folders, ([name, isFolder]) => ({ name, isFolder }));
  });
  // Archive paths use `/` on every platform, hence `posix`. The database is recognised by a path
  // below `db/`, because a zip need not have an entry for the folder itself.
  return (
    names.includes(posix.join(root, 'level.dat')) &&
    names.some((name) => name.startsWith(posix.join(root, 'db/')))
  );
}

async function checkArchive(archive: string): Promise<AcceptedWorld> {
  if (!(await isThereAt(archive))) throw new FailureError('archiveNotThere');
  if (!(await isFileAt(archive))) throw new FailureError('archiveNotAFile');
  if (!(await holdsWorld(await namesIn(archive)))) {
    throw new FailureError('archiveWithoutWorld', { archive: basename(archive) });
  }
  return { worldPath: archive, worldName: basename(archive, '.mcworld') };
}

async function missingIn(world: string): Promise<readonly string[]> {
  const db = join(world, 'db');
  const missing: string[] = [];
  if (!(await isThereAt(db))) missing.push('db directory');
  else if (!(await isFolderAt(db))) missing.push('db (not a directory)');
  if (!(await isThereAt(join(world, 'levelname.txt')))) missing.push('levelname.txt');
  // Looked for only when the other parts are present, so an empty folder is reported as `db
  // directory, levelname.txt`.
  if (missing.length === 0 && !(await isThereAt(join(world, 'level.dat')))) missing.push('level.dat');
  return missing;
}

/** Accepts a world folder or an exported archive. Throws a failure that tells the user what to do. */
export async function checkBedrockWorld(chosen: string): Promise<AcceptedWorld> {
  if (isWorldArchive(chosen)) return checkArchive(chosen);
  const missing = await missingIn(chosen);
  if (missing.length > 0) {
    // A `region` folder marks a Java world, so the user learns of the wrong edition instead of
    // reading a list of missing Bedrock files.
    if (await isFolderAt(join(chosen, 'region'))) {
      throw new FailureError('worldOfJava', { world: basename(chosen) });
    }
    throw new FailureError('bedrockWorldIncomplete', { missing: missing.join(', ') });
  }
  const worldName = await bedrockWorldName(chosen);
  if (await isFileLocked(join(chosen, 'db', 'LOCK')))
    throw new FailureError('worldInUse', { world: worldName });
  // An unreadable or unknown version does not refuse the world. The result then has no
  // `minecraftVersion` key at all.
  const version = (await parseBedrockWorld(chosen))?.version ?? UNKNOWN_VERSION;
  return {
    worldPath: chosen,
    worldName,
    ...(version !== UNKNOWN_VERSION && { minecraftVersion: version }),
  };
}
