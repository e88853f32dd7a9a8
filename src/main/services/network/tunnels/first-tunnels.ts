import { messageOf } from '#node/errors';
import type { ConsolePhrase } from '#shared/types/contract/servers/live';
import { getServerRecord } from '../../servers/list';
import { provideTunnels } from './provision';
import { openTunnels } from './server-tunnels';

/**
 * Lets players into the world of a friend that this user hosts. The first time, the server gets tunnels of its own, as a
 * new server does; a server whose tunnels the user has removed stays without.
 */
export async function openHostTunnels(
  serverId: string,
  signal?: AbortSignal,
): Promise<ConsolePhrase | undefined> {
  if ((await getServerRecord(serverId))?.tunnels) return openTunnels(serverId, signal);
  try {
    const { missing } = await provideTunnels(serverId, {}, signal);
    if (missing) console.warn('[Tunnels] Bedrock players cannot join the host:', messageOf(missing));
    return undefined;
  } catch (error) {
    if (signal?.aborted) return undefined;
    console.warn('[Tunnels] The host gets no tunnel:', messageOf(error));
    return { failure: { code: 'hostWithoutTunnel', values: {} } };
  }
}
