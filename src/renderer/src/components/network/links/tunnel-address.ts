import { playersPortOf } from '#shared/rules/tunnel-kinds';
import type { TunnelInfo } from '#shared/types/tunnels';

type Place = Pick<TunnelInfo, 'tunnelType' | 'domain' | 'ipv4' | 'portStart'>;

export interface PublicAddress {
  readonly host: string;
  /** Undefined when players need no port, or when it is part of `host`. */
  readonly port?: number;
}

const numeric = ({ ipv4, portStart }: Place): string | undefined =>
  ipv4 && portStart ? `${ipv4}:${portStart}` : undefined;

/** The address that players enter; undefined while the tunnel has none. */
export function publicAddressOf(tunnel: Place): PublicAddress | undefined {
  const { tunnelType, domain, ipv4, portStart } = tunnel;
  if (tunnelType === 'nethernet' && domain) return { host: domain, port: playersPortOf(tunnel) };
  // A Java client finds the port from the domain; all others need it.
  if (tunnelType === 'minecraft-java' && domain) return { host: domain };
  const isPlainPort = tunnelType?.startsWith('raw-') || tunnelType === 'minecraft-bedrock';
  if (isPlainPort && ipv4 && portStart) return { host: ipv4, port: portStart };
  const host = numeric(tunnel) ?? domain;
  return host ? { host } : undefined;
}

/** Host and port in one text. */
export function addressText(tunnel: Place): string | undefined {
  const address = publicAddressOf(tunnel);
  return address && [address.host, address.port].filter(Boolean).join(':');
}

/** Whether the service has assigned an address. */
export const tunnelHasPublicAddress = (tunnel: Place): boolean =>
  Boolean(
    ((tunnel.tunnelType === 'nethernet' || tunnel.tunnelType === 'minecraft-java') && tunnel.domain) ||
      numeric(tunnel),
  );
