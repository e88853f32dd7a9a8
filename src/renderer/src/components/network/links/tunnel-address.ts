import { playersPortOf } from '#shared/rules/tunnel-kinds';
import type { TunnelInfo } from '#shared/types/tunnels';

type Place = Pick<TunnelInfo, 'tunnelType' | 'domain' | 'ipv4' | 'portStart'>;

export interface PublicAddress {
  readonly host: string;
  /** Entered into a field of its own by those who join. */
  readonly port?: number;
}

const numeric = ({ ipv4, portStart }: Place): string | undefined =>
  ipv4 && portStart ? `${ipv4}:${portStart}` : undefined;

/** The address as players use it; nothing while the tunnel has none. */
export function publicAddressOf(tunnel: Place): PublicAddress | undefined {
  const { tunnelType, domain, ipv4, portStart } = tunnel;
  if (tunnelType === 'nethernet' && domain) return { host: domain, port: playersPortOf(tunnel) };
  // A name alone leads to a Java server; everything else needs its port.
  if (tunnelType === 'minecraft-java' && domain) return { host: domain };
  const isPlainPort = tunnelType?.startsWith('raw-') || tunnelType === 'minecraft-bedrock';
  if (isPlainPort && ipv4 && portStart) return { host: ipv4, port: portStart };
  const host = numeric(tunnel) ?? domain;
  return host ? { host } : undefined;
}

/** The same in one piece. */
export function addressText(tunnel: Place): string | undefined {
  const address = publicAddressOf(tunnel);
  return address && [address.host, address.port].filter(Boolean).join(':');
}

/** The service has given it an address already. */
export const tunnelHasPublicAddress = (tunnel: Place): boolean =>
  Boolean(
    ((tunnel.tunnelType === 'nethernet' || tunnel.tunnelType === 'minecraft-java') && tunnel.domain) ||
      numeric(tunnel),
  );
