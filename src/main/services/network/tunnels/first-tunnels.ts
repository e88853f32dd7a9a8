import { messageOf } from '#node/errors';
import type { ConsolePhrase } from '#shared/types/contract/servers/live';
import { getServerRecord } from '../../servers/list';
import { provideTunnels } from './provision';
import { openTunnels } from './server-tunnels';

/**
 * Opens the tunnels of a shared world that this user hosts. At the first time, the server gets new tunnels,
 * as a new server does. If the user has removed its tunnels, it stays without.
 */
export async function openHostTunnels(
  serverId: string,
  signal?: AbortSignal,
): Promise<ConsolePhrase | undefined> {
  if ((await getServerRecord(serverId))?.tunnels) return openTunnels(serverId, signal);
  try {
    const { missing } = await provideTunnels(serverId, {}, signal);
    if (missing) console.warn('[Tunnels] Could not create a tunnel for Bedrock players:', messageOf(missing));
    return undefined;
  } catch (error) {
    if (signal?.aborted) return undefined;
    console.warn('[Tunnels] Could not create tunnels for a hosted world:', messageOf(error));
    return { failure: { code: 'hostWithoutTunnel', values: {} } };
  }
}
