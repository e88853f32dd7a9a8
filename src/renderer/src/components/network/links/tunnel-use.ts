import type { PropertyValue } from '#shared/rules/server-properties';
import type { ServerRecord, ServerStatus } from '#shared/types/server-record';
import type { TunnelInfo } from '#shared/types/tunnels';
import { portNow } from '../../../hooks/server-hooks';
import { useServerListStore } from '../../../stores/useServerListStore';
import { useServerPropertiesStore } from '../../../stores/useServerPropertiesStore';
import { useServerStatusStore } from '../../../stores/useServerStatusStore';
import { useTunnelsStore } from '../../../stores/useTunnelsStore';

/** The first server with this tunnel. Copies of a server have the same tunnels. */
export const serverOfTunnel = (
  servers: readonly ServerRecord[],
  tunnelId: string,
): ServerRecord | undefined =>
  servers.find(({ tunnels }) => tunnels?.some((link) => link.tunnelId === tunnelId));

/** The server that currently receives the tunnel's players, or else the first one with this tunnel. */
export const currentServerOfTunnel = (
  servers: readonly ServerRecord[],
  tunnelId: string,
  openFor: string | undefined,
): ServerRecord | undefined => servers.find(({ id }) => id === openFor) ?? serverOfTunnel(servers, tunnelId);

export const isRunning = (status: ServerStatus | undefined): boolean =>
  status === 'online' || status === 'starting';

/**
 * Whether a tunnel leads to the port of its server. The window knows only the Java port; other tunnel types
 * have their own port and count as correct.
 */
export const doPortsMatch = (
  { tunnelType, localPort }: Pick<TunnelInfo, 'tunnelType' | 'localPort'>,
  serverPort: PropertyValue | undefined,
): boolean =>
  tunnelType !== 'minecraft-java' || !localPort || !serverPort || Number(serverPort) === Number(localPort);

export interface TunnelUse {
  readonly isLinked: boolean;
  /** Players may be connected through the tunnel now. */
  readonly isInUse: boolean;
  readonly linkedServerName: string | null;
  readonly isEnabled: boolean;
  readonly portMatches: boolean;
}

/**
 * The server of a tunnel, and whether the tunnel works for it. Without `serverId`, the server is looked up.
 */
export function useTunnelStatus(tunnelId: string, serverId?: string): TunnelUse {
  const tunnel = useTunnelsStore(({ tunnels }) => tunnels.find((each) => each.tunnelId === tunnelId));
  const server = useServerListStore(({ servers }) =>
    currentServerOfTunnel(servers, tunnelId, serverId ?? tunnel?.openFor),
  );
  const live = useServerStatusStore(({ statuses }) => server && statuses.get(server.id));
  const saved = useServerPropertiesStore(
    ({ byServer }) => server && byServer.get(server.id)?.['server-port'],
  );
  const isEnabled = tunnel?.status === 'enabled';
  const portMatches = !tunnel || !server || doPortsMatch(tunnel, (live && portNow(live)) ?? saved);
  return {
    isLinked: server !== undefined,
    isInUse: isRunning(live?.status) && isEnabled && portMatches,
    linkedServerName: server?.name ?? null,
    isEnabled,
    portMatches,
  };
}
