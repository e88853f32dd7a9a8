import { dirname, join } from 'node:path';
import { RESTORED_CONTENT } from '#node/backup-files';
import { abortableSleep } from '#node/cancellation';
import { messageOf } from '#node/errors';
import { endInterruptedExchanges, interruptedIn, isBeingExchanged } from '#node/folders/exchange';
import { folderState } from '#node/folders/folder-state';
import { withFolderTimeout } from '#node/folders/folder-timeout';
import { exists } from '#node/paths';
import type { StoredServer } from '#shared/types/server-record';
import { endInterruptedRestore, serversWithInterruptedRestore } from './restore-states';
import { type ServerRuntime, withFolderLock } from './runtime';
import type { ServerList } from './server-list';

const CHECK_MS = 500;

/**
 * Completes or undoes interrupted restores when the application starts, so that the window and new backups use the
 * version and the mods of the restored servers.
 */
export async function finishInterruptedRestores(
  list: ServerList,
  runtime: Pick<ServerRuntime, 'finishInterruptedRestore'> | undefined,
): Promise<void> {
  const servers = await list.stored();
  const parents = new Set(servers.flatMap(({ serverPath }) => (serverPath ? dirname(serverPath) : [])));
  const folders = await Promise.all(
    Array.from(parents, (parent) => withFolderTimeout(parent, () => interruptedIn(parent)).catch(() => [])),
  );
  const interrupted = new Set(folders.flat());
  const begun = new Set(await serversWithInterruptedRestore());
  const isLeft = async (folder: string, serverId: string) => {
    // On a disconnected drive, nothing tells yet how the restore ended.
    if (begun.has(serverId)) return !['away', 'silent'].includes(await folderState(folder));
    if (interrupted.has(folder)) return true;
    return withFolderTimeout(folder, () => exists(join(folder, RESTORED_CONTENT))).catch(() => false);
  };
  const finish = async (server: StoredServer) => {
    const { id, serverPath } = server;
    if (!serverPath || !(await isLeft(serverPath, id))) return;
    const work = async () => {
      // A control service of the earlier run may still be ending its work.
      while (await isBeingExchanged(serverPath)) await abortableSleep(CHECK_MS);
      await endInterruptedExchanges(serverPath);
      await runtime?.finishInterruptedRestore(server);
    };
    await withFolderLock(server, work, 'serverBeingRestored');
    await endInterruptedRestore(server);
  };
  await Promise.all(
    servers.map((server) =>
      finish(server).catch((error) =>
        console.error(
          `[ServerList] The interrupted restore of ${server.name} could not be completed:`,
          messageOf(error),
        ),
      ),
    ),
  );
}
