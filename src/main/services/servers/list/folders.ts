import { realpath } from 'node:fs/promises';
import { homedir } from 'node:os';
import { dirname, isAbsolute, resolve, sep } from 'node:path';
import { application } from '../../../application';
import type { ServerList } from './server-list';

const ignoresCase = process.platform === 'win32' || process.platform === 'darwin';

/** One spelling for each folder, links followed. */
async function placeOf(path: string): Promise<string> {
  const place = await realpath(path).catch(() => resolve(path));
  return ignoresCase ? place.toLowerCase() : place;
}

const holds = (folder: string, path: string): boolean =>
  path === folder || path.startsWith(folder.endsWith(sep) ? folder : folder + sep);

/** Whether two paths name one folder, also when it is gone. */
export const isSameFolder = async (path: string, other: string): Promise<boolean> =>
  (await placeOf(path)) === (await placeOf(other));

/**
 * Fails when more than one server would go with a folder, or something that is no server's at all. Everything that
 * deletes or moves a folder asks here first: paths come from a file that anybody can edit, and from the window.
 */
export async function checkFolderIsOwn(path: string, list: ServerList, serverId?: string): Promise<void> {
  const folder = await placeOf(path);
  const isRoot = dirname(folder) === folder;
  const kept = [homedir(), list.userDataDir, dirname(application.resourcesDir)];
  const others = (await list.stored())
    .filter(({ id }) => id !== serverId)
    .flatMap(({ serverPath, backupPath }) => [serverPath ?? [], backupPath ?? []].flat());
  const foreign = await Promise.all([...kept, ...others.filter(isAbsolute)].map(placeOf));
  if (!isAbsolute(path) || isRoot || foreign.some((other) => holds(folder, other))) {
    throw new Error(`${path} is not the folder of this server alone`);
  }
  // A folder that is on no list cannot be a server's when it lies in one.
  const places = foreign.slice(kept.length);
  if (serverId === undefined && places.some((other) => holds(other, folder))) {
    throw new Error(`${path} belongs to another server`);
  }
}
