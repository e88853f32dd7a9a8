import { dirname, join } from 'node:path';
import { RESTORED_CONTENT } from '#node/backup-files';
import { messageOf } from '#node/errors';
import { endInterruptedExchanges, interruptedIn } from '#node/folders/exchange';
import { withFolderTimeout } from '#node/folders/folder-timeout';
import { exists } from '#node/paths';
import type { StoredServer } from '#shared/types/server-record';
import { type ServerRuntime, withFolderLock } from './runtime';
import type { ServerList } from './server-list';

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
  const found = await Promise.all(
    Array.from(parents, (parent) => withFolderTimeout(parent, () => interruptedIn(parent)).catch(() => [])),
  );
  const interrupted = new Set(found.flat());
  const isLeft = (folder: string) =>
    interrupted.has(folder) ||
    withFolderTimeout(folder, () => exists(join(folder, RESTORED_CONTENT))).catch(() => false);
  const finish = async (server: StoredServer) => {
    const { serverPath } = server;
    if (!serverPath || !(await isLeft(serverPath))) return;
    const work = async () => {
      await endInterruptedExchanges(serverPath);
      await runtime?.finishInterruptedRestore(server);
    };
    await withFolderLock(server, work, 'serverBeingRestored');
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
