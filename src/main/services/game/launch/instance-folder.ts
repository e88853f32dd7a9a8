import { rmdir } from 'node:fs/promises';
import { exists } from '#node/paths';
import { renameWhenFree } from '#node/safe-file';
import type { ClientLaunchOptions } from '#shared/types/contract/game/launch';
import { clientInstanceDir } from '../instances';
import { clientProcessesIn } from './game-processes';

/**
 * The game folder of a server. When a server is linked to the cloud, its folder gets another name, and the
 * existing folder is renamed once no game uses it. `localId` is the server's id in the list of this
 * computer.
 */
export async function prepareInstanceDir(
  options: ClientLaunchOptions,
  localId: string | undefined,
): Promise<string> {
  const folder = clientInstanceDir(options);
  const oldFolder = localId ? clientInstanceDir({ serverId: localId }) : folder;
  if (oldFolder === folder || !(await exists(oldFolder))) return folder;
  await rmdir(folder).catch(() => {}); // deletes the folder only if it is empty
  if (await exists(folder)) return folder;
  try {
    if ((await clientProcessesIn(oldFolder)).length > 0) return oldFolder;
    await renameWhenFree(oldFolder, folder);
    return folder;
  } catch (error) {
    console.warn('[LaunchClient] Could not rename the game folder yet:', error);
    return oldFolder;
  }
}
