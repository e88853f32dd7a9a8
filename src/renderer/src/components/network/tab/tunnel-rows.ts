import type { ServerRecord, ServerTunnelLink } from '#shared/types/server-record';
import type { TunnelInfo, TunnelType } from '#shared/types/tunnels';
import { tunnelHasPublicAddress } from '../links/tunnel-address';
import { serverOfTunnel } from '../links/tunnel-use';
import type { TunnelCreation } from './tunnel-work';

/** A tunnel of the server; without one that has an address, it is still on its way. */
export interface TunnelRow {
  readonly link: ServerTunnelLink;
  readonly tunnelType: TunnelType | undefined;
  readonly tunnel?: TunnelInfo;
  /** It is being made. One that the service has not told of yet may have been the server's for years. */
  readonly isNew: boolean;
}

const hasAnyAddress = ({ ipv4, portStart, domain }: TunnelInfo) => Boolean(ipv4 || portStart || domain);

/** What the table shows: the server's tunnels in their order, and then those that are being made for it. */
export function rowsOf(
  { id, tunnels: links = [] }: Pick<ServerRecord, 'id' | 'tunnels'>,
  tunnels: readonly TunnelInfo[],
  creations: readonly TunnelCreation[],
): readonly TunnelRow[] {
  return [
    ...links.map((link): TunnelRow => {
      const tunnel = tunnels.find(({ tunnelId }) => tunnelId === link.tunnelId);
      return {
        link,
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

/** The tunnels that no server has. One that is being made belongs to its server in a moment. */
export const unusedTunnels = (
  tunnels: readonly TunnelInfo[],
  servers: readonly ServerRecord[],
  creations: readonly TunnelCreation[],
): readonly TunnelInfo[] =>
  tunnels.filter(
    (tunnel) =>
      tunnelHasPublicAddress(tunnel) &&
      !serverOfTunnel(servers, tunnel.tunnelId) &&
      !creations.some(({ tunnelType }) => tunnelType === tunnel.tunnelType),
  );

/** What is typed as a port: one that can be used, nothing to act on, or something that is no port. */
export function readPort(text: string): number | 'none' | 'invalid' {
  const typed = text.trim();
  const port = Number(typed);
  if (typed === '' || Number.isNaN(port)) return 'none';
  return Number.isInteger(port) && port >= 1 && port <= 65535 ? port : 'invalid';
}
