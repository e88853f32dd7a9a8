import { mkdir, readdir } from 'node:fs/promises';
import { isAbsolute, relative, sep } from 'node:path';
import { codeOf, messageOf } from '#node/errors';
import { SerialQueue } from '#node/serial-queue';
import { userPreferencesService } from '../../app/preferences';
import { deleteServerByPathMain, isServerListComplete, readServerList } from '../list';
import { endLeftoverServices } from './leftover-services';
import {
  isUnfinishedServerDirectory,
  normalizeDir,
  prunePendingUnfinishedServerDirectories,
  readUnfinishedServerDirectories,
  registerUnfinishedServerDirectory,
  removeUnfinishedServerDirectory,
} from './unfinished-folders';

/** No folder is begun while leftovers are removed: it could be one of them. */
const queue = new SerialQueue();

/** A folder that cannot be a new server's. The message tells the player what to do about it. */
export class FolderRefusal extends Error {}

/** Whether a path is the folder or lies in it. */
function isWithin(path: string, folder: string): boolean {
  const way = relative(folder, path);
  return way !== '..' && !way.startsWith(`..${sep}`) && !isAbsolute(way);
}

/** A server's folder goes with the server, so nothing else may be in it, and it may be in no other's. */
async function checkPlace(folder: string, begun: readonly string[]): Promise<void> {
  const { defaultServerDirectory } = await userPreferencesService.getAll();
  if (defaultServerDirectory && isWithin(defaultServerDirectory, folder)) {
    throw new FolderRefusal(
      `${folder} is the place for all servers. Choose a folder of its own for the new one.`,
    );
  }
  const servers = await readServerList();
  const taken = [
    ...begun,
    ...servers.flatMap(({ serverPath, backupPath }) => [serverPath ?? [], backupPath ?? []].flat()),
  ];
  if (taken.some((other) => isWithin(folder, other) || isWithin(other, folder))) {
    throw new FolderRefusal(`${folder} belongs to another server. Choose another folder for the new one.`);
  }
}

async function isEmpty(folder: string): Promise<boolean> {
  try {
    return (await readdir(folder)).length === 0;
  } catch (error) {
    return codeOf(error) === 'ENOENT';
  }
}

/** Takes a folder for a new server. `begun` are those of the other creations. */
export const beginServerFolder = (path: string, begun: readonly string[]): Promise<void> =>
  queue.run(async () => {
    if (!isAbsolute(path.trim()))
      throw new FolderRefusal('The new server needs a folder. Choose a place for it.');
    const folder = normalizeDir(path);
    await checkPlace(folder, begun);
    if (await isUnfinishedServerDirectory(folder)) await discardServerFolder(folder); // of an earlier attempt
    if (!(await isEmpty(folder))) {
      throw new FolderRefusal(
        `${folder} exists already and is not empty. Choose another name or place for the server.`,
      );
    }
    await registerUnfinishedServerDirectory(folder);
    await mkdir(folder, { recursive: true });
  });

/** Deletes a begun folder, and ends what still works in it. While something of it is there, it stays written down. */
export async function discardServerFolder(folder: string): Promise<void> {
  const answer = await deleteServerByPathMain(folder);
  const isForeign = !answer.success && isServerListComplete(); // a server has moved in since
  if (isForeign || (await isEmpty(folder))) await removeUnfinishedServerDirectory(folder);
  else console.error(`[WizardCreation] ${folder} was not deleted:`, answer);
}

/** Removes what creations have left behind that the end of the application cut short. */
export const runUnfinishedServerCleanupOnStartup = (): Promise<void> =>
  queue.run(async () => {
    if ((await readUnfinishedServerDirectories()).length === 0) return;
    const servers = await readServerList();
    if (!isServerListComplete()) return; // any of the folders may be a server's
    await prunePendingUnfinishedServerDirectories(servers);
    for (const folder of await readUnfinishedServerDirectories()) {
      await endLeftoverServices(folder).catch((error) =>
        console.error(`[WizardCreation] What still works in ${folder} was not ended:`, messageOf(error)),
      );
      await discardServerFolder(folder);
    }
  });
