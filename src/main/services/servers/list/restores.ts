import { dirname } from 'node:path';
import { messageOf } from '#node/errors';
import { inAnsweringFolder } from '#node/folders/answering';
import { endInterruptedExchanges, interruptedIn } from '#node/folders/exchange';
import { holdingFolder } from './runtime';
import type { ServerList } from './server-list';

/**
 * Brings back the folders of servers whose restore was cut short in the middle. Their control services would do so too,
 * but nobody starts one for a folder that is missing.
 */
export async function settleRestores(list: ServerList): Promise<void> {
  const servers = await list.stored();
  const parents = new Set(servers.flatMap(({ serverPath }) => (serverPath ? dirname(serverPath) : [])));
  const found = await Promise.all(
    Array.from(parents, (parent) => inAnsweringFolder(parent, () => interruptedIn(parent)).catch(() => [])),
  );
  const interrupted = new Set(found.flat());
  for (const server of servers) {
    const { serverPath } = server;
    if (!serverPath || !interrupted.has(serverPath)) continue;
    await holdingFolder(server, () => endInterruptedExchanges(serverPath), 'serverBeingRestored').catch(
      (error) =>
        console.error(`[ServerList] The restore of ${server.name} was not settled:`, messageOf(error)),
    );
  }
}
