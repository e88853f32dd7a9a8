import { dirname } from 'node:path';
import { messageOf } from '#node/errors';
import { endInterruptedExchanges, interruptedIn } from '#node/folders/exchange';
import { withFolderTimeout } from '#node/folders/folder-timeout';
import { withFolderLock } from './runtime';
import type { ServerList } from './server-list';

/**
 * Completes or undoes interrupted restores. The control service would do the same, but cannot start in a missing
 * folder.
 */
export async function finishInterruptedRestores(list: ServerList): Promise<void> {
  const servers = await list.stored();
  const parents = new Set(servers.flatMap(({ serverPath }) => (serverPath ? dirname(serverPath) : [])));
  const found = await Promise.all(
    Array.from(parents, (parent) => withFolderTimeout(parent, () => interruptedIn(parent)).catch(() => [])),
  );
  const interrupted = new Set(found.flat());
  for (const server of servers) {
    const { serverPath } = server;
    if (!serverPath || !interrupted.has(serverPath)) continue;
    await withFolderLock(server, () => endInterruptedExchanges(serverPath), 'serverBeingRestored').catch(
      (error) =>
        console.error(
          `[ServerList] The interrupted restore of ${server.name} could not be completed:`,
          messageOf(error),
        ),
    );
  }
}
