import { dirname, join, resolve } from 'node:path';
import { FailureError } from '#node/failure';
import { readdir, readlink } from '#node/folders/disk';
import { folderState } from '#node/folders/folder-state';
import { lstatIfExists } from '#node/folders/tree';
import { dimensionFolders, worldFolders } from './exclusions';
import { worldNameOf } from './world';

/** The folder that a link leads to, if its files are missing as on a disconnected drive. */
async function awayTargetOf(path: string): Promise<string | undefined> {
  if (!(await lstatIfExists(path))?.isSymbolicLink()) return undefined;
  const isHere = ['filled', 'deleted'].includes(await folderState(path));
  return isHere ? undefined : resolve(dirname(path), await readlink(path));
}

/** Bedrock keeps all worlds in one folder, which may also be a link. */
const placesOfWorld = (world: string): readonly string[] => [
  'worlds',
  ...worldFolders(world)
    .flatMap(dimensionFolders)
    .map((folder) => folder.slice(0, -1)), // with a slash at the end, the system follows a link
];

/** A folder of the world, or of a part of it, whose files are missing as on a disconnected drive. */
export async function findAwayWorld(serverDir: string): Promise<string | undefined> {
  const world = await worldNameOf(serverDir);
  for (const name of placesOfWorld(world)) {
    const folder = join(serverDir, name);
    const target = await awayTargetOf(folder);
    if (target) return target;
    const state = await folderState(folder);
    // A drive may also appear in the world's folder itself.
    if (state === 'empty' && worldFolders(world).includes(`${name}/`)) return folder;
    if (state !== 'filled') continue;
    for (const entry of await readdir(folder)) {
      const part = entry.isSymbolicLink() && (await awayTargetOf(join(folder, entry.name)));
      if (part) return part;
    }
  }
  return undefined;
}

/**
 * Throws if a restore would replace a link to a folder on a disconnected drive: the world there would be lost to the
 * server.
 */
export async function checkLinkedFolders(serverDir: string, archived: Iterable<string>): Promise<void> {
  const names = new Set(placesOfWorld(await worldNameOf(serverDir)));
  for (const name of archived) {
    for (let folder = dirname(name); folder !== '.' && !names.has(folder); folder = dirname(folder)) {
      names.add(folder);
    }
  }
  // Sorted, so that a link comes before the folders behind it.
  for (const name of [...names].sort()) {
    const folder = await awayTargetOf(join(serverDir, name));
    if (folder) throw new FailureError('linkedFolderAway', { folder });
  }
}
