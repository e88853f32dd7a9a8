import { messageOf } from '#node/errors';
import type { ConsolePhrase } from '#shared/types/contract/servers/live';
import { getServerRecord } from '../../servers/list';
import { tunnelFailureOf } from './failure';
import { provideTunnels } from './provision';
import { openTunnels } from './server-tunnels';

/**
 * Opens the tunnels of a shared world that this user hosts. At the first time, the server gets new tunnels, as a new
 * server does; those that could not be created are tried again each time. If the user has removed its tunnels, it stays
 * without.
 */
export async function openHostTunnels(
  serverId: string,
  signal?: AbortSignal,
): Promise<ConsolePhrase | undefined> {
  const notice = await openTunnels(serverId, signal);
  const server = await getServerRecord(serverId);
  if (signal?.aborted || (server?.tunnels && !server.missingTunnels)) return notice;
  try {
    const { missing } = await provideTunnels(serverId, {}, signal);
    return missing === undefined ? openTunnels(serverId, signal) : { failure: tunnelFailureOf(missing) };
  } catch (error) {
    if (signal?.aborted) return undefined;
    console.warn('[Tunnels] Could not create tunnels for a hosted world:', messageOf(error));
    return { failure: { code: 'hostWithoutTunnel', values: {} } };
  }
}
