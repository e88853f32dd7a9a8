import { rmdir } from 'node:fs/promises';
import { exists } from '#node/places';
import { renameWhenFree } from '#node/safe-file';
import type { ClientLaunchOptions } from '#shared/types/contract/game/launch';
import { clientInstanceDir } from '../instances';
import { clientProcessesIn } from './game-processes';

/**
 * The game folder of a server. One of this computer gets another name when it is linked to the cloud: what the player has
 * set up until then moves along, as soon as nobody plays there. `localId` is the server's id in the list of this computer.
 */
export async function settleInstanceDir(
  options: ClientLaunchOptions,
  localId: string | undefined,
): Promise<string> {
  const folder = clientInstanceDir(options);
  const former = localId ? clientInstanceDir({ serverId: localId }) : folder;
  if (former === folder || !(await exists(former))) return folder;
  await rmdir(folder).catch(() => {}); // goes only when it is empty
  if (await exists(folder)) return folder;
  try {
    if ((await clientProcessesIn(former)).length > 0) return former;
    await renameWhenFree(former, folder);
    return folder;
  } catch (error) {
    console.warn('[LaunchClient] The game folder keeps its name for now:', error);
    return former;
  }
}
