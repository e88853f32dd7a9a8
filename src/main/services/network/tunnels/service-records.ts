/*
 * Turns the service's rows into the cache's own record of a tunnel. A tunnel comes as a row of one
 * list and, if the other list could be loaded, a row of details; values that both may hold are
 * taken in a fixed order of preference. The functions only compute and keep no state, so they can
 * be called again for each answer.
 */
import { isTunnelType } from '#shared/rules/tunnel-kinds';
import { fromServiceRegion } from '#shared/rules/tunnel-regions';
import type { TunnelExpiry, TunnelType } from '#shared/types/tunnels';
import { type ListedTunnel, playitFailure, type TunnelDetails } from '../tunnel-service';
import type { KnownTunnel } from './cache';

/**
 * Used only when the service names no tunnel type; plain UDP then counts as a Bedrock tunnel.
 */
const BY_PORT_TYPE: Readonly<Record<string, TunnelType>> = {
  both: 'raw-tcp-udp',
  tcp: 'raw-tcp',
  udp: 'minecraft-bedrock',
};

/** The kind of a tunnel. An unknown kind keeps the service's name; without one, the most common kind is assumed. */
export function resolveSharedTunnelType(
  tunnelType: string | null | undefined,
  portType: string | null | undefined,
): TunnelType {
  if (isTunnelType(tunnelType)) return tunnelType;
  // A missing type with the port type 'tcp' gives 'raw-tcp'. A type that is named but unknown
  // skips this line and is returned as it is, hence the cast below.
  if (!tunnelType && portType && BY_PORT_TYPE[portType]) return BY_PORT_TYPE[portType];
  return (tunnelType || 'minecraft-java') as TunnelType;
}

interface AllocatedAddress {
  readonly ipv4: string | null;
  readonly portStart: number | null;
  readonly domain: string | null;
}

const isAllocated = ({ alloc }: ListedTunnel) => alloc?.status === 'allocated' && Boolean(alloc.data);

const allocationsOf = (details: TunnelDetails | undefined) =>
  (details?.public_allocations ?? []).filter(({ type }) => type === 'PortAllocation');

/** The public address of a tunnel, from the service's two lists. */
function addressOf(listed: ListedTunnel, details: TunnelDetails | undefined): AllocatedAddress {
  const allocation = isAllocated(listed) ? listed.alloc?.data : undefined;
  // An IPv6 address contains a colon. Comparing with false also skips a place without an IP, where
  // the result is undefined.
  const v4 = allocationsOf(details).find(({ details: place }) => place?.ip?.includes(':') === false)?.details;
  const names = details?.connect_addresses ?? [];
  const name = names.find(({ type }) => type === 'auto' || type === 'domain') ?? names[0];
  const isNetherNet = listed.tunnel_type === 'nethernet';
  // The operator || instead of ?? lets an empty string or port 0 fall through to the next source,
  // and finally to null.
  return {
    ipv4: v4?.ip || allocation?.static_ip4 || null,
    portStart: v4?.port || allocation?.port_start || null,
    domain:
      allocation?.assigned_domain ||
      allocation?.domain ||
      allocation?.dns_name ||
      (isNetherNet && name?.value?.address) ||
      null,
  };
}

/**
 * Whether players can join through the tunnel. Geyser cannot use a NetherNet tunnel without its token,
 * which may arrive late.
 */
export function isTunnelReady(
  listed: ListedTunnel,
  details: TunnelDetails | undefined,
  token: 'needed' | 'late',
): boolean {
  if (listed.tunnel_type !== 'nethernet') return isAllocated(listed);
  const { ipv4, domain } = addressOf(listed, details);
  // A NetherNet tunnel is judged by its address and not by its allocation status. With 'late' a
  // missing token is accepted, with 'needed' it is not.
  return Boolean(ipv4 || domain) && (token === 'late' || Boolean(details?.nethernet_token));
}

const expiryOf = ({ expire_notice: notice }: ListedTunnel): TunnelExpiry | null =>
  notice ? { disableAt: notice.disable_at, removeAt: notice.remove_at } : null;

/** Combines the rows of a tunnel in the service's two lists; the second row may be missing. */
export function tunnelInfoOf(listed: ListedTunnel, details: TunnelDetails | undefined): KnownTunnel {
  const { origin, alloc } = listed;
  const change = details?.region_change;
  const moving = change?.state === 'allocating' ? change.details : undefined;
  // While a change is allocating, 'Pending' yields its target as the pending region; another
  // status is reported as the error of the change.
  const isPending = moving?.status === 'Pending';
  const region =
    allocationsOf(details)[0]?.details?.ip_region ||
    (isAllocated(listed) && alloc?.data?.region) ||
    listed.region;
  const pendingRegion = isPending && moving?.target_region;
  // The local port becomes 25565 if the origin is not an agent or names no port.
  return {
    tunnelId: listed.id,
    name: listed.name || null,
    tunnelType: resolveSharedTunnelType(listed.tunnel_type, listed.port_type),
    localPort: (origin?.type === 'agent' && origin.data?.local_port) || 25565,
    status: listed.active ? 'enabled' : 'disabled',
    region: region ? fromServiceRegion(region) : null,
    pendingRegion: pendingRegion ? fromServiceRegion(pendingRegion) : null,
    regionChangeError: !isPending && moving?.status ? playitFailure(moving.status) : null,
    ...addressOf(listed, details),
    nethernetToken: details?.nethernet_token || null,
    disabledReason: listed.disabled_reason || null,
    expireNotice: expiryOf(listed),
  };
}
