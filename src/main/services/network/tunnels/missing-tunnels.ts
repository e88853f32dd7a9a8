import { missingMainTunnels } from '#shared/rules/tunnel-links';
import type { Failure } from '#shared/texts/failures';
import type { StoredServer } from '#shared/types/server-record';
import { changeServerList } from '../../servers/list';
import { tunnelsSnapshot } from './cache';

/** Notes why the server lacks main tunnels, if it does. Without a reason, the user does not want them. */
export function withMissingTunnels(server: StoredServer, reason: Failure | undefined): StoredServer {
  if (!reason || missingMainTunnels(server).length === 0) return { ...server, missingTunnels: undefined };
  const { agentId, hasPremium } = tunnelsSnapshot().meta;
  return { ...server, missingTunnels: { reason, agentId, hasPremium } };
}

export async function noteMissingTunnels(serverId: string, reason: Failure | undefined): Promise<void> {
  await changeServerList((servers) =>
    servers.map((server) => (server.id === serverId ? withMissingTunnels(server, reason) : server)),
  );
}

/** Removes tunnels that the user has not deleted here from all servers, which keep the reason. */
export async function removeLostTunnels(
  isLost: (tunnelId: string) => boolean,
  reason: Failure,
): Promise<void> {
  await changeServerList((servers) =>
    servers.map((server) => {
      const { tunnels = [] } = server;
      const left = { ...server, tunnels: tunnels.filter(({ tunnelId }) => !isLost(tunnelId)) };
      if (left.tunnels.length === tunnels.length) return server;
      const hasLostMain = missingMainTunnels(left).length > missingMainTunnels(server).length;
      return hasLostMain ? withMissingTunnels(left, reason) : left;
    }),
  );
}
