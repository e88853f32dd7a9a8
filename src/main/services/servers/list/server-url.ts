import type { StoredServer } from '#shared/types/server-record';

/** What makes the address of a tunnel. */
export interface TunnelAddress {
  readonly domain?: string | null;
  readonly portStart?: number | null;
}

export type TunnelLookup = (tunnelId: string) => TunnelAddress | undefined;

/** The public address of a server. It keeps the one it had while nothing is known of its main tunnel. */
export function resolveServerUrl(
  { tunnels = [], server_url }: StoredServer,
  getTunnelInfo: TunnelLookup,
): string | undefined {
  const main = tunnels.find(({ mainJava }) => mainJava) ?? tunnels.find(({ mainBedrock }) => mainBedrock);
  if (!main) return undefined;
  const { domain, portStart } = getTunnelInfo(main.tunnelId) ?? {};
  if (!domain) return server_url;
  return portStart ? `${domain}:${portStart}` : domain;
}
