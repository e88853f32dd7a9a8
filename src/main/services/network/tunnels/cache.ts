import { Listeners } from '#node/listeners';
import { TUNNEL_KINDS } from '#shared/rules/tunnel-kinds';
import type { Failure } from '#shared/texts/failures';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import type {
  TunnelAllowance,
  TunnelGlobalMeta,
  TunnelInfo,
  TunnelsSnapshot,
  TunnelType,
} from '#shared/types/tunnels';
import { sendToRenderer } from '../../app/broadcast';

export interface KnownTunnel extends TunnelInfo {
  /** With it Geyser registers itself behind a NetherNet tunnel. A secret, which the window never gets. */
  readonly nethernetToken: string | null;
}

/** What is known of the tunnels of this computer's account, the latest state of each. */
const tunnels = new Map<string, KnownTunnel>();
let meta: TunnelGlobalMeta = {};
let agentId: string | null = null;

/** Counts changes, so that a list that was asked for earlier does not undo them. */
let changes = 0;
const changedAt = new Map<string, number>();

const listeners = new Listeners<[TunnelsSnapshot]>('Tunnels');

/** Hears of each change. The returned function ends it. */
export const onTunnelsChange = (listener: (snapshot: TunnelsSnapshot) => unknown): (() => void) =>
  listeners.add(listener);

/** Which server each tunnel is open for. */
const holders = new Map<string, string>();

export const holderOf = (tunnelId: string): string | undefined => holders.get(tunnelId);

/** The tunnels that are open for a server. */
export const heldBy = (serverId: string): readonly string[] =>
  [...holders].flatMap(([tunnelId, holder]) => (holder === serverId ? tunnelId : []));

export function holdTunnel(tunnelId: string, serverId: string | undefined): void {
  if (holders.get(tunnelId) === serverId) return;
  if (serverId === undefined) holders.delete(tunnelId);
  else holders.set(tunnelId, serverId);
  tell();
}

export const tunnelsSnapshot = (): TunnelsSnapshot => ({
  tunnels: [...tunnels.values()].map(({ nethernetToken: _secret, ...tunnel }) => {
    const openFor = holders.get(tunnel.tunnelId);
    return openFor === undefined ? tunnel : { ...tunnel, openFor };
  }),
  meta,
});

/** Tells the window what is known. */
export const broadcastTunnels = (): void => sendToRenderer(IPC_CHANNELS.TUNNELS_UPDATED, tunnelsSnapshot());

function tell(): void {
  broadcastTunnels();
  listeners.tell(tunnelsSnapshot());
}

const noteChange = (tunnelId: string) => changedAt.set(tunnelId, ++changes);

export const getTunnelInfo = (tunnelId: string | null | undefined): KnownTunnel | undefined =>
  tunnelId ? tunnels.get(tunnelId) : undefined;

/** The id of this computer's agent at the service; null when it has none. */
export const getAgentId = (): string | null => agentId;

const waitingForAgent = new Set<() => void>();

/** Resolves once this computer has an agent at the service, which may be never. */
export const whenAgentIsKnown = (): Promise<void> =>
  agentId === null ? new Promise((resolve) => waitingForAgent.add(resolve)) : Promise.resolve();

/** Another agent has other tunnels: what is known of the former one's goes. */
export function setAgentId(id: string | null): void {
  if (id === agentId) return;
  const hadAnother = agentId !== null;
  agentId = id;
  if (id !== null) {
    for (const resolve of waitingForAgent) resolve();
    waitingForAgent.clear();
  }
  if (hadAnother && tunnels.size > 0) setTunnelsAuthoritative([]);
}

type TunnelChange = Partial<KnownTunnel> & Pick<KnownTunnel, 'tunnelId'>;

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

/** These keep what is known of them when a change says null: a service that does not know an address yet. */
const LASTING = ['localPort', 'status', 'tunnelType', 'ipv4', 'portStart', 'domain'] as const;

/** Lays what is given over what is known of a tunnel. */
export function upsertTunnel(change: TunnelChange): void {
  if (!change.tunnelId) return;
  const known = tunnels.get(change.tunnelId) ?? UNKNOWN;
  const given = Object.fromEntries(
    Object.entries(change).filter(
      ([field, value]) =>
        value !== undefined && !(value === null && (LASTING as readonly string[]).includes(field)),
    ),
  );
  tunnels.set(change.tunnelId, { ...known, ...given, tunnelId: change.tunnelId });
  noteChange(change.tunnelId);
  tell();
}

const oneLess = (allowance: TunnelAllowance | undefined): TunnelAllowance | undefined =>
  allowance && allowance.claimed > 0 ? { ...allowance, claimed: allowance.claimed - 1 } : allowance;

function releaseTunnelQuota(tunnelType: TunnelType | undefined): void {
  const quota = (tunnelType && TUNNEL_KINDS[tunnelType]?.quota) ?? [];
  meta = {
    ...meta,
    ...(quota.includes('tcp') && { tcpAlloc: oneLess(meta.tcpAlloc) }),
    ...(quota.includes('udp') && { udpAlloc: oneLess(meta.udpAlloc) }),
  };
}

/** Forgets a tunnel that the service has deleted, which leaves room for another one. */
export function removeTunnel(tunnelId: string): void {
  const tunnel = tunnels.get(tunnelId);
  if (!tunnel) return;
  releaseTunnelQuota(tunnel.tunnelType);
  tunnels.delete(tunnelId);
  noteChange(tunnelId);
  tell();
}

/** Marks this moment, for a list that is about to be asked for. */
export const momentOfCache = (): number => changes;

/**
 * Replaces everything by the service's own list. With the moment at which it was asked for, what has changed since
 * stays as it is.
 */
export function setTunnelsAuthoritative(list: readonly KnownTunnel[], askedAt = changes): void {
  const isNewer = (tunnelId: string) => (changedAt.get(tunnelId) ?? 0) > askedAt;
  const newer = [...tunnels.values()].filter(({ tunnelId }) => isNewer(tunnelId));
  tunnels.clear();
  for (const tunnel of list) {
    if (tunnel.tunnelId && !isNewer(tunnel.tunnelId)) tunnels.set(tunnel.tunnelId, tunnel);
  }
  for (const tunnel of newer) tunnels.set(tunnel.tunnelId, tunnel);
  tell();
}

/** Stores what is given of the account. Null forgets what kind of agent it was, and what was wrong with it. */
export function setTunnelGlobalMeta(
  given: Omit<TunnelGlobalMeta, 'agentType' | 'agentFailure'> & {
    readonly agentType?: string | null;
    readonly agentFailure?: Failure | null;
  },
): void {
  const { agentType, agentFailure, ...others } = given;
  const known = Object.entries(others).filter(([, value]) => value !== undefined && value !== null);
  meta = {
    ...meta,
    ...Object.fromEntries(known),
    agentType: agentType === null ? undefined : (agentType ?? meta.agentType),
    agentFailure: agentFailure === null ? undefined : (agentFailure ?? meta.agentFailure),
  };
  tell();
}
