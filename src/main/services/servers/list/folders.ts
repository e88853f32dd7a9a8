import { homedir } from 'node:os';
import { dirname, isAbsolute } from 'node:path';
import { FailureError } from '#node/failure';
import { canonicalPathWithTimeout } from '#node/folders/folder-timeout';
import { normalizeDir } from '#node/folders/journal';
import { isWithin } from '#node/paths';
import type { StoredServer } from '#shared/types/server-record';
import { application } from '../../../application';
import type { ServerList } from './server-list';

/** Whether two paths lead to the same folder, also if it no longer exists. */
export const isSameFolder = async (path: string, other: string): Promise<boolean> =>
  normalizeDir(path) === normalizeDir(other) ||
  (await canonicalPathWithTimeout(path)) === (await canonicalPathWithTimeout(other));

/** The folders and backup folders of all other servers, including folders that do not exist yet. */
async function foldersOfOtherServers(list: ServerList, serverId?: string): Promise<readonly string[]> {
  const others = (await list.others(serverId)).flatMap(({ serverPath, backupPath }) =>
    [serverPath ?? [], backupPath ?? []].flat(),
  );
  return Promise.all(others.filter(isAbsolute).map(canonicalPathWithTimeout));
}

/**
 * Whether a path neither contains nor lies in a folder of another server. Two servers with the same backup folder would
 * delete each other's backups.
 */
export async function isPlaceFree(path: string, list: ServerList, serverId?: string): Promise<boolean> {
  const place = await canonicalPathWithTimeout(path);
  const others = await foldersOfOtherServers(list, serverId);
  return !others.some((other) => isWithin(place, other) || isWithin(other, place));
}

/** Finds another server with the same backup folder, which earlier versions could give to two servers. */
export async function findServerWithBackupsIn(
  folder: string,
  list: ServerList,
  serverId: string,
): Promise<StoredServer | undefined> {
  const place = await canonicalPathWithTimeout(folder);
  const others = (await list.others(serverId)).filter(({ backupPath }) => backupPath);
  const places = await Promise.all(others.map(({ backupPath = '' }) => canonicalPathWithTimeout(backupPath)));
  return others[places.indexOf(place)];
}

/** Whether a path is or contains a folder of a listed server, even one that no longer exists. */
export async function containsServer(path: string, list: ServerList): Promise<boolean> {
  const place = await canonicalPathWithTimeout(path);
  return (await foldersOfOtherServers(list)).some((other) => isWithin(other, place));
}

/**
 * Throws if a folder contains another server, or files that belong to no server. Must be called before a folder is
 * deleted or moved, because the paths come from the window and from a file that the user can edit.
 */
export async function checkFolderIsOwn(path: string, list: ServerList, serverId?: string): Promise<void> {
  const folder = await canonicalPathWithTimeout(path);
  const isRoot = dirname(folder) === folder;
  const kept = [homedir(), list.userDataDir, dirname(application.resourcesDir)];
  const places = await foldersOfOtherServers(list, serverId);
  const foreign = [...(await Promise.all(kept.map(canonicalPathWithTimeout))), ...places];
  if (!isAbsolute(path) || isRoot || foreign.some((other) => isWithin(other, folder))) {
    throw new FailureError('folderNotOfServerAlone', { folder: path });
  }
  // An unlisted folder inside the folder of a server belongs to that server.
  if (serverId === undefined && places.some((other) => isWithin(folder, other))) {
    throw new FailureError('folderOfOtherServer', { folder: path });
  }
}
