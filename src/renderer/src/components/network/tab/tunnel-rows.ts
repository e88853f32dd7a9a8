import type { ServerRecord, ServerTunnelLink } from '#shared/types/server-record';
import type { TunnelInfo, TunnelType } from '#shared/types/tunnels';
import { tunnelHasPublicAddress } from '../links/tunnel-address';
import { serverOfTunnel } from '../links/tunnel-use';
import type { PendingTunnel } from './tunnel-work';

/** A tunnel of the server. `tunnel` is undefined until the tunnel has an address. */
export interface TunnelRow {
  readonly link: ServerTunnelLink;
  readonly tunnelType: TunnelType | undefined;
  readonly tunnel?: TunnelInfo;
  /** The tunnel is being created. An existing tunnel that the service has not sent yet is not new. */
  readonly isNew: boolean;
}

const hasAnyAddress = ({ ipv4, portStart, domain }: TunnelInfo) => Boolean(ipv4 || portStart || domain);

/** The rows of the table: the server's tunnels in their order, then those in creation. */
export function rowsOf(
  { id, tunnels: links = [] }: Pick<ServerRecord, 'id' | 'tunnels'>,
  tunnels: readonly TunnelInfo[],
  creations: readonly PendingTunnel[],
): readonly TunnelRow[] {
  return [
    ...links.map((link): TunnelRow => {
      const tunnel = tunnels.find(({ tunnelId }) => tunnelId === link.tunnelId);
      return {
        link,
        // Until the service has sent the tunnel, the most common type is shown.
        tunnelType: tunnel ? tunnel.tunnelType : 'minecraft-java',
        tunnel: tunnel && hasAnyAddress(tunnel) ? tunnel : undefined,
        isNew: tunnel !== undefined && !hasAnyAddress(tunnel),
      };
    }),
    ...creations
      .filter(({ serverId }) => serverId === id)
      .map(({ tunnelId, tunnelType }) => ({ link: { tunnelId }, tunnelType, isNew: true })),
  ];
}

/**
 * The tunnels without a server. While a tunnel is being created for a server, those of the same type are hidden,
 * because the new one appears here before the server has it.
 */
export const unusedTunnels = (
  tunnels: readonly TunnelInfo[],
  servers: readonly ServerRecord[],
  creations: readonly PendingTunnel[],
): readonly TunnelInfo[] =>
  tunnels.filter(
    (tunnel) =>
      tunnelHasPublicAddress(tunnel) &&
      !serverOfTunnel(servers, tunnel.tunnelId) &&
      !creations.some(({ tunnelType }) => tunnelType === tunnel.tunnelType),
  );

/** Reads a typed port: a valid one, 'none' for an empty or non-numeric text, or 'invalid'. */
export function readPort(text: string): number | 'none' | 'invalid' {
  const typed = text.trim();
  const port = Number(typed);
  if (typed === '' || Number.isNaN(port)) return 'none';
  return Number.isInteger(port) && port >= 1 && port <= 65535 ? port : 'invalid';
}
