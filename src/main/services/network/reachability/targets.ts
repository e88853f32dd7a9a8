import type { GameProtocol } from '#shared/types/contract/servers/live';
import type { StoredServer } from '#shared/types/server-record';
import type { TunnelInfo } from '#shared/types/tunnels';

export interface PublicAddress {
  readonly host: string;
  readonly port: number;
}

/** What can be said of a way into a server before anybody tries it. */
export type Way =
  /** Nothing tells whether players come in. */
  | { readonly is: 'not known' }
  /** It leads nowhere, or to another port than the server's. */
  | { readonly is: 'closed' }
  | { readonly is: 'open'; readonly address: PublicAddress };

export const mainTunnelId = (
  { tunnels = [] }: Pick<StoredServer, 'tunnels'>,
  protocol: GameProtocol,
): string | undefined =>
  tunnels.find(({ mainJava, mainBedrock }) => (protocol === 'java' ? mainJava : mainBedrock))?.tunnelId;

/** How players of one protocol come into a server, by the tunnel whose address they are given. */
export function wayThrough(tunnel: TunnelInfo | undefined, protocol: GameProtocol, serverPort: number): Way {
  if (!tunnel || tunnel.status === 'unknown') return { is: 'not known' };
  if (tunnel.status === 'disabled') return { is: 'closed' };
  // Bedrock players may come to Geyser, which has a port of its own.
  if (protocol === 'java' && tunnel.localPort !== serverPort) return { is: 'closed' };
  // Games find Geyser there through a mediator; nobody else can ask it anything.
  if (tunnel.tunnelType === 'nethernet') return { is: 'not known' };
  const host = tunnel.domain ?? tunnel.ipv4;
  if (!host || !tunnel.portStart) return { is: 'not known' };
  return { is: 'open', address: { host, port: tunnel.portStart } };
}
