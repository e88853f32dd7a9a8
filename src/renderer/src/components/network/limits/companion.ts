/*
 * Finds, for one tunnel of a server, a sibling tunnel that serves the wanted kind of player. The
 * server is looked up by the tunnel's id, its other links are resolved against the known tunnels,
 * and the first one whose type maps to that kind is returned.
 */
import type { ServerRecord } from '#shared/types/server-record';
import type { TunnelInfo } from '#shared/types/tunnels';
import { serverOfTunnel } from '../links/tunnel-use';

export type PlayerKind = 'java' | 'bedrock';

export const playerKindOf = ({ tunnelType }: Pick<TunnelInfo, 'tunnelType'>): PlayerKind | undefined => {
  if (tunnelType === 'minecraft-java') return 'java';
  return tunnelType === 'nethernet' || tunnelType === 'minecraft-bedrock' ? 'bedrock' : undefined;
};

/** The same server's tunnel for the other kind of player, so that both can be taken over together. */
export function findCompanionTunnelForSameServer(
  tunnelId: string,
  playerKind: PlayerKind,
  servers: readonly ServerRecord[],
  tunnels: readonly TunnelInfo[],
): TunnelInfo | undefined {
  // Without a server there are no links, so the result is undefined. Links to unlisted tunnels are
  // skipped too.
  const links = serverOfTunnel(servers, tunnelId)?.tunnels ?? [];
  return links
    .filter((link) => link.tunnelId !== tunnelId)
    .map((link) => tunnels.find((tunnel) => tunnel.tunnelId === link.tunnelId))
    .find((tunnel) => tunnel && playerKindOf(tunnel) === playerKind);
}
