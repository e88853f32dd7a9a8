import { rmdir } from 'node:fs/promises';
import { exists } from '#node/paths';
import { renameWhenFree } from '#node/safe-file';
import type { ClientLaunchOptions } from '#shared/types/contract/game/launch';
import type { StoredServer } from '#shared/types/server-record';
import { getServerListSnapshot, onServerListChange } from '../../servers/list';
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

/**
 * A server gets another id in the cloud when the user has left its group and shares the kept copy anew. Its game
 * folder is then named after the local id, so that the next launch finds it.
 */
export function keepInstanceOfChangedServers(): void {
  const cloudIdsOf = (servers: readonly StoredServer[]) =>
    new Map(servers.map(({ id, supabaseLocalServerId }) => [id, supabaseLocalServerId]));
  let cloudIds = cloudIdsOf(getServerListSnapshot());
  onServerListChange((servers) => {
    const before = cloudIds;
    cloudIds = cloudIdsOf(servers);
    for (const [id, cloudId] of cloudIds) {
      const formerId = before.get(id);
      const isUsed = [...cloudIds.values()].includes(formerId);
      if (formerId && formerId !== cloudId && !isUsed) void nameAfterLocalId(id, formerId);
    }
  });
}

async function nameAfterLocalId(serverId: string, formerId: string): Promise<void> {
  const [folder, formerFolder] = [clientInstanceDir({ serverId }), clientInstanceDir({ serverId: formerId })];
  try {
    if ((await exists(folder)) || !(await exists(formerFolder))) return;
    if ((await clientProcessesIn(formerFolder)).length === 0) await renameWhenFree(formerFolder, folder);
  } catch (error) {
    console.warn('[LaunchClient] Could not keep the game folder:', error);
  }
}
