import { playersPortOf } from '#shared/rules/tunnel-kinds';
import type { StoredServer } from '#shared/types/server-record';
import type { TunnelType } from '#shared/types/tunnels';

/** The parts of a tunnel's public address. */
export interface TunnelAddress {
  readonly tunnelType?: TunnelType;
  readonly domain?: string | null;
  readonly portStart?: number | null;
}

export type TunnelLookup = (tunnelId: string) => TunnelAddress | undefined;

/** The public address of a server. Keeps the old address while the main tunnel is unknown. */
export function resolveServerUrl(
  { tunnels = [], server_url }: StoredServer,
  getTunnelInfo: TunnelLookup,
): string | undefined {
  const main = tunnels.find(({ mainJava }) => mainJava) ?? tunnels.find(({ mainBedrock }) => mainBedrock);
  if (!main) return undefined;
  const tunnel = getTunnelInfo(main.tunnelId);
  if (!tunnel?.domain) return server_url;
  const port = playersPortOf(tunnel);
  return port ? `${tunnel.domain}:${port}` : tunnel.domain;
}
