import type { GameProtocol } from '#shared/types/contract/servers/live';
import type { StoredServer } from '#shared/types/server-record';
import type { TunnelInfo } from '#shared/types/tunnels';

export interface PublicAddress {
  readonly host: string;
  readonly port: number;
}

/** What the tunnel's state alone says about whether players can join. */
export type TunnelAccess =
  /** The state says nothing. */
  | { readonly is: 'not known' }
  /** The tunnel is off, or leads to another port than the server's. */
  | { readonly is: 'closed' }
  | { readonly is: 'open'; readonly address: PublicAddress };

export const mainTunnelId = (
  { tunnels = [] }: Pick<StoredServer, 'tunnels'>,
  protocol: GameProtocol,
): string | undefined =>
  tunnels.find(({ mainJava, mainBedrock }) => (protocol === 'java' ? mainJava : mainBedrock))?.tunnelId;

/** How players of one protocol join a server through the tunnel whose address they are given. */
export function getTunnelAccess(
  tunnel: TunnelInfo | undefined,
  protocol: GameProtocol,
  serverPort: number,
): TunnelAccess {
  if (!tunnel || tunnel.status === 'unknown') return { is: 'not known' };
  if (tunnel.status === 'disabled') return { is: 'closed' };
  // Bedrock players may connect to Geyser, which has its own port.
  if (protocol === 'java' && tunnel.localPort !== serverPort) return { is: 'closed' };
  // Games find Geyser through a signalling service, so a check from here is impossible.
  if (tunnel.tunnelType === 'nethernet') return { is: 'not known' };
  const host = tunnel.domain ?? tunnel.ipv4;
  if (!host || !tunnel.portStart) return { is: 'not known' };
  return { is: 'open', address: { host, port: tunnel.portStart } };
}
