import type { PropertyValue } from '#shared/rules/server-properties';
import type { ServerRecord, ServerStatus } from '#shared/types/server-record';
import type { TunnelInfo } from '#shared/types/tunnels';
import { portNow } from '../../../hooks/server-hooks';
import { useServerListStore } from '../../../stores/useServerListStore';
import { useServerPropertiesStore } from '../../../stores/useServerPropertiesStore';
import { useServerStatusStore } from '../../../stores/useServerStatusStore';
import { useTunnelsStore } from '../../../stores/useTunnelsStore';

/** The first server that has the tunnel. Copies of a server have the same ones. */
export const serverOfTunnel = (
  servers: readonly ServerRecord[],
  tunnelId: string,
): ServerRecord | undefined =>
  servers.find(({ tunnels }) => tunnels?.some((link) => link.tunnelId === tunnelId));

/** The server that players come to through the tunnel now, or the first that has it. */
export const userOfTunnel = (
  servers: readonly ServerRecord[],
  tunnelId: string,
  openFor: string | undefined,
): ServerRecord | undefined => servers.find(({ id }) => id === openFor) ?? serverOfTunnel(servers, tunnelId);

export const isRunning = (status: ServerStatus | undefined): boolean =>
  status === 'online' || status === 'starting';

/**
 * Whether a tunnel leads to where its server listens. Only of the Java port the window knows where that is; the others
 * lead to a port of their own, and count as right.
 */
export const doPortsMatch = (
  { tunnelType, localPort }: Pick<TunnelInfo, 'tunnelType' | 'localPort'>,
  serverPort: PropertyValue | undefined,
): boolean =>
  tunnelType !== 'minecraft-java' || !localPort || !serverPort || Number(serverPort) === Number(localPort);

export interface TunnelUse {
  readonly isLinked: boolean;
  /** Players may be coming through it at this moment. */
  readonly isInUse: boolean;
  readonly linkedServerName: string | null;
  readonly isEnabled: boolean;
  readonly portMatches: boolean;
}

/** Whose tunnel it is, and whether it is at work: for the given server, or for whichever has it. */
export function useTunnelStatus(tunnelId: string, serverId?: string): TunnelUse {
  const tunnel = useTunnelsStore(({ tunnels }) => tunnels.find((each) => each.tunnelId === tunnelId));
  const server = useServerListStore(({ servers }) =>
    userOfTunnel(servers, tunnelId, serverId ?? tunnel?.openFor),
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
