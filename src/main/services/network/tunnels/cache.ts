import { Listeners } from '#node/listeners';
import { TUNNEL_KINDS } from '#shared/rules/tunnel-kinds';
import type { Failure } from '#shared/texts/failures';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import type {
  TunnelGlobalMeta,
  TunnelInfo,
  TunnelQuota,
  TunnelsSnapshot,
  TunnelType,
} from '#shared/types/tunnels';
import { sendToRenderer } from '../../app/broadcast';

export interface KnownTunnel extends TunnelInfo {
  /** The secret with which Geyser registers at a NetherNet tunnel. Never sent to the window. */
  readonly nethernetToken: string | null;
}

/** The latest known state of each tunnel of this computer's account. */
const tunnels = new Map<string, KnownTunnel>();
let meta: TunnelGlobalMeta = {};
let agentId: string | null = null;

/** Counts changes, so that a list requested earlier does not undo them. */
let changes = 0;
const changedAt = new Map<string, number>();

const listeners = new Listeners<[TunnelsSnapshot]>('Tunnels');

/** Calls the listener after each change. The returned function removes the listener. */
export const onTunnelsChange = (listener: (snapshot: TunnelsSnapshot) => unknown): (() => void) =>
  listeners.add(listener);

/** The server that each tunnel is open for, by tunnel id. */
const holders = new Map<string, string>();

export const getTunnelHolder = (tunnelId: string): string | undefined => holders.get(tunnelId);

/** The tunnels that are open for a server. */
export const getTunnelsHeldBy = (serverId: string): readonly string[] =>
  [...holders].flatMap(([tunnelId, holder]) => (holder === serverId ? tunnelId : []));

export function setTunnelHolder(tunnelId: string, serverId: string | undefined): void {
  if (holders.get(tunnelId) === serverId) return;
  if (serverId === undefined) holders.delete(tunnelId);
  else holders.set(tunnelId, serverId);
  notifyListeners();
}

export const tunnelsSnapshot = (): TunnelsSnapshot => ({
  tunnels: [...tunnels.values()].map(({ nethernetToken: _secret, ...tunnel }) => {
    const openFor = holders.get(tunnel.tunnelId);
    return openFor === undefined ? tunnel : { ...tunnel, openFor };
  }),
  meta: agentId === null ? meta : { ...meta, agentId },
});

/** Sends the current tunnels to the window. */
export const broadcastTunnels = (): void => sendToRenderer(IPC_CHANNELS.TUNNELS_UPDATED, tunnelsSnapshot());

function notifyListeners(): void {
  broadcastTunnels();
  listeners.tell(tunnelsSnapshot());
}

const noteChange = (tunnelId: string) => changedAt.set(tunnelId, ++changes);

export const getTunnelInfo = (tunnelId: string | null | undefined): KnownTunnel | undefined =>
  tunnelId ? tunnels.get(tunnelId) : undefined;

/** The id of this computer's agent at the service; null when it has none. */
export const getAgentId = (): string | null => agentId;

const waitingForAgent = new Set<() => void>();

/** Resolves when this computer has an agent at the service, which may never happen. */
export const whenAgentIsKnown = (): Promise<void> =>
  agentId === null ? new Promise((resolve) => waitingForAgent.add(resolve)) : Promise.resolve();

/** Sets the agent's id. The tunnels and quotas of a previous agent are removed. */
export function setAgentId(id: string | null): void {
  if (id === agentId) return;
  const hadAnother = agentId !== null;
  agentId = id;
  if (hadAnother) meta = { ...meta, tcpAlloc: undefined, udpAlloc: undefined };
  if (id !== null) {
    for (const resolve of waitingForAgent) resolve();
    waitingForAgent.clear();
  }
  if (hadAnother && tunnels.size > 0) setTunnelsAuthoritative([]);
}

type TunnelUpdate = Partial<KnownTunnel> & Pick<KnownTunnel, 'tunnelId'>;

const UNKNOWN: Omit<KnownTunnel, 'tunnelId'> = {
  name: null,
  localPort: 25565,
  status: 'unknown',
  region: null,
  pendingRegion: null,
  regionChangeError: null,
  ipv4: null,
  portStart: null,
  domain: null,
  nethernetToken: null,
  disabledReason: null,
  expireNotice: null,
};

/**
 * A null in a change does not overwrite these fields, because the service returns null for an address that
 * it does not know yet.
 */
const KEPT_ON_NULL = ['localPort', 'status', 'tunnelType', 'ipv4', 'portStart', 'domain'] as const;

/** Merges a change into the known state of a tunnel. */
export function upsertTunnel(change: TunnelUpdate): void {
  if (!change.tunnelId) return;
  const tunnel = tunnels.get(change.tunnelId) ?? UNKNOWN;
  const given = Object.fromEntries(
    Object.entries(change).filter(
      ([field, value]) =>
        value !== undefined && !(value === null && (KEPT_ON_NULL as readonly string[]).includes(field)),
    ),
  );
  tunnels.set(change.tunnelId, { ...tunnel, ...given, tunnelId: change.tunnelId });
  noteChange(change.tunnelId);
  notifyListeners();
}

const withoutOneClaimed = (quota: TunnelQuota | undefined): TunnelQuota | undefined =>
  quota && quota.claimed > 0 ? { ...quota, claimed: quota.claimed - 1 } : quota;

function releaseTunnelQuota(tunnelType: TunnelType | undefined): void {
  const quota = (tunnelType && TUNNEL_KINDS[tunnelType]?.quota) ?? [];
  meta = {
    ...meta,
    ...(quota.includes('tcp') && { tcpAlloc: withoutOneClaimed(meta.tcpAlloc) }),
    ...(quota.includes('udp') && { udpAlloc: withoutOneClaimed(meta.udpAlloc) }),
  };
}

/** Removes a tunnel that the service has deleted, and frees its share of the quota. */
export function removeTunnel(tunnelId: string): void {
  const tunnel = tunnels.get(tunnelId);
  if (!tunnel) return;
  releaseTunnelQuota(tunnel.tunnelType);
  tunnels.delete(tunnelId);
  noteChange(tunnelId);
  notifyListeners();
}

/** Marks the current state. Call before requesting a list, and pass the mark to `setTunnelsAuthoritative`. */
export const getCacheRevision = (): number => changes;

/** Replaces the known tunnels with the service's list, except those that have changed since `askedAt`. */
export function setTunnelsAuthoritative(list: readonly KnownTunnel[], askedAt = changes): void {
  const isNewer = (tunnelId: string) => (changedAt.get(tunnelId) ?? 0) > askedAt;
  const newer = [...tunnels.values()].filter(({ tunnelId }) => isNewer(tunnelId));
  tunnels.clear();
  for (const tunnel of list) {
    if (tunnel.tunnelId && !isNewer(tunnel.tunnelId)) tunnels.set(tunnel.tunnelId, tunnel);
  }
  for (const tunnel of newer) tunnels.set(tunnel.tunnelId, tunnel);
  notifyListeners();
}

/** Merges account data. Null clears `agentType` and `agentFailure`. */
export function setTunnelGlobalMeta(
  given: Omit<TunnelGlobalMeta, 'agentType' | 'agentFailure'> & {
    readonly agentType?: string | null;
    readonly agentFailure?: Failure | null;
  },
): void {
  const { agentType, agentFailure, ...others } = given;
  const givenValues = Object.entries(others).filter(([, value]) => value !== undefined && value !== null);
  meta = {
    ...meta,
    ...Object.fromEntries(givenValues),
    agentType: agentType === null ? undefined : (agentType ?? meta.agentType),
    agentFailure: agentFailure === null ? undefined : (agentFailure ?? meta.agentFailure),
  };
  notifyListeners();
}
