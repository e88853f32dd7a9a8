import { basename, join, posix, resolve } from 'node:path';
import { entryPath } from '#node/archive';
import { FailureError } from '#node/failure';
import { readdir } from '#node/folders/disk';
import { folderState } from '#node/folders/folder-state';
import { isThere } from '#node/folders/tree';
import { readServerPropertiesIn } from '#node/game-text';
import { exists, isWithin } from '#node/paths';
import { findLaunchFile } from '#shared/rules/launch-files';
import { levelNameOf, parseServerPropertiesRobust } from '#shared/rules/server-properties';
import { dimensionFolders, worldFolders } from './exclusions';
import { BACKUP_MANIFEST_PATH } from './manifest';

/** The world folder according to the server's settings, with forward slashes. */
export async function worldNameOf(serverDir: string): Promise<string> {
  const settings = await readServerPropertiesIn(serverDir);
  const name = levelNameOf(parseServerPropertiesRobust(settings)).replaceAll('\\', '/');
  return posix.normalize(name).replace(/\/$/, '');
}

/** The place of a world outside the server folder, which backups do not include. */
export async function findWorldOutside(serverDir: string): Promise<string | undefined> {
  const world = await worldNameOf(serverDir);
  for (const folder of worldFolders(world).map((name) => resolve(serverDir, name))) {
    if (isWithin(folder, resolve(serverDir))) continue;
    const state = await folderState(folder);
    // On a disconnected drive, the world is missing in the backup too.
    if (state === 'filled' ? await exists(join(folder, 'level.dat')) : state !== 'deleted') return folder;
  }
  return undefined;
}

/** The name or folder of a world without the suffix of its other dimensions. */
const mainWorldOf = (world: string): string => world.replace(/_(?:nether|the_end)(?=\/?$)/, '');

/**
 * The world that a server uses after a restore: the one it used at the time of the backup, if the archive contains
 * that. Backups of earlier versions do not record it and may contain only one world.
 */
export function worldAfterRestore(archived: readonly string[], present: string, noted?: unknown): string {
  const isArchived = (world: string) =>
    worldFolders(world).some((folder) => archived.includes(`${folder}level.dat`));
  if (typeof noted === 'string') return isArchived(noted) ? noted : present;
  if (isArchived(present)) return present;
  const worlds = archived.flatMap((name) => /^(?:worlds\/)?([^/]+)\/level\.dat$/.exec(name)?.[1] ?? []);
  const isDimension = (world: string) => world !== mainWorldOf(world) && worlds.includes(mainWorldOf(world));
  const [only, ...others] = worlds.filter((world) => !isDimension(world));
  return only === undefined || others.length > 0 ? present : only;
}

/** World folders of the server, each with a trailing slash, of which the archive contains nothing. */
export async function missingWorldFolders(
  archived: readonly string[],
  serverDir: string,
  present: string,
): Promise<readonly string[]> {
  const foldersIn = async (above: string) => {
    const place = join(serverDir, above);
    return (await isThere(place)) ? (await readdir(place)).map(({ name }) => `${above}${name}/`) : [];
  };
  const folders = [...worldFolders(present), ...(await foldersIn('')), ...(await foldersIn('worlds/'))];
  const isArchived = (folder: string) => archived.some((name) => name.startsWith(folder));
  const missing = new Set<string>();
  for (const folder of folders) {
    const isWorld = await isThere(join(serverDir, folder, 'level.dat'));
    if (isWorld && !isArchived(folder) && !isArchived(mainWorldOf(folder))) missing.add(folder);
  }
  return [...missing];
}

interface Archive {
  readonly path: string;
  /** The names of all entries. */
  readonly names: readonly string[];
}

/**
 * The folders, each with a trailing slash, that a restore is limited to because the archive contains only a world.
 * Undefined for the backup of a whole server, which has a manifest or, if it is old, a program beside a world. Throws for
 * any other archive: its content would replace the server.
 */
export function worldOnlyFolders({ path, names }: Archive, world: string): readonly string[] | undefined {
  if (names.includes(BACKUP_MANIFEST_PATH)) return undefined;
  const files = new Set(names.map((name) => entryPath(name)));
  const tops = new Set(Array.from(files, (name) => name.split('/', 1)[0]));
  const has = (name: string) => tops.has(name);
  const hasProgram = ['bedrock_server', 'bedrock_server.exe'].some(has) || findLaunchFile(has, '');
  const hasWorld = [...files].some((name) => name.endsWith('/level.dat'));
  if (hasProgram && hasWorld) return undefined;
  const worldFolder = worldFolders(world).find((folder) => files.has(`${folder}level.dat`));
  if (!worldFolder) throw new FailureError('noBackupOfServer', { file: basename(path), world });
  return dimensionFolders(worldFolder).filter((folder) => [...files].some((name) => name.startsWith(folder)));
}

/** The paths in a part of the server outside these folders. The part's name is empty or ends with a slash. */
export async function pathsOutside(
  folders: readonly string[],
  serverDir: string,
  part: string,
): Promise<readonly string[]> {
  const beside: string[] = [];
  const look = async (above: string) => {
    for (const entry of await readdir(join(serverDir, part, above))) {
      const path = above + entry.name + (entry.isFile() ? '' : '/');
      if (folders.some((folder) => (part + path).startsWith(folder))) continue;
      const isAround = path.endsWith('/') && folders.some((folder) => folder.startsWith(part + path));
      await (isAround ? look(path) : beside.push(path));
    }
  };
  await look('');
  return beside;
}
