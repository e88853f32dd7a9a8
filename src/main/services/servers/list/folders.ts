import { homedir } from 'node:os';
import { dirname, isAbsolute } from 'node:path';
import { FailureError } from '#node/failure';
import { placeInTime } from '#node/folders/answering';
import { isWithin } from '#node/places';
import { application } from '../../../application';
import type { ServerList } from './server-list';

/** Whether two paths name one folder, also when it is gone. */
export const isSameFolder = async (path: string, other: string): Promise<boolean> =>
  (await placeInTime(path)) === (await placeInTime(other));

/** The folders of all servers but one, and those of their backups, whether anything is there yet or not. */
async function placesOfOthers(list: ServerList, serverId?: string): Promise<readonly string[]> {
  const others = (await list.stored())
    .filter(({ id }) => id !== serverId)
    .flatMap(({ serverPath, backupPath }) => [serverPath ?? [], backupPath ?? []].flat());
  return Promise.all(others.filter(isAbsolute).map(placeInTime));
}

/**
 * Whether a place lies in no folder of another server, nor around one. Two servers that shared a folder for backups would
 * delete each other's.
 */
export async function isPlaceFree(path: string, list: ServerList, serverId?: string): Promise<boolean> {
  const place = await placeInTime(path);
  const others = await placesOfOthers(list, serverId);
  return !others.some((other) => isWithin(place, other) || isWithin(other, place));
}

/**
 * Fails when more than one server would go with a folder, or something that is no server's at all. Everything that
 * deletes or moves a folder asks here first: paths come from a file that anybody can edit, and from the window.
 */
export async function checkFolderIsOwn(path: string, list: ServerList, serverId?: string): Promise<void> {
  const folder = await placeInTime(path);
  const isRoot = dirname(folder) === folder;
  const kept = [homedir(), list.userDataDir, dirname(application.resourcesDir)];
  const places = await placesOfOthers(list, serverId);
  const foreign = [...(await Promise.all(kept.map(placeInTime))), ...places];
  if (!isAbsolute(path) || isRoot || foreign.some((other) => isWithin(other, folder))) {
    throw new FailureError('folderNotOfServerAlone', { folder: path });
  }
  // A folder that is on no list cannot be a server's when it lies in one.
  if (serverId === undefined && places.some((other) => isWithin(folder, other))) {
    throw new FailureError('folderOfOtherServer', { folder: path });
  }
}
