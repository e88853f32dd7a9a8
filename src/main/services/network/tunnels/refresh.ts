/*
 * Loads the account and its tunnels from the service and writes both into the shared cache.
 * Callers with the same agent ID join one refresh, which waits for its turn in the service queue.
 * It sends its requests first, then updates the cache in one stretch without a pause, and last
 * asks about linked tunnels that the new list lacks.
 */
import { messageOf } from '#node/errors';
import { SingleFlight } from '#node/single-flight';
import { getServerListSnapshot } from '../../servers/list';
import {
  type AgentRundata,
  accountFailureOf,
  playitApiService,
  playitQueue,
  type TunnelDetails,
} from '../tunnel-service';
import {
  getAgentId,
  getCacheRevision,
  getTunnelInfo,
  setTunnelGlobalMeta,
  setTunnelsAuthoritative,
  tunnelsSnapshot,
} from './cache';
import { removeIfDeleted } from './deleted';
import { tunnelInfoOf } from './service-records';

/**
 * The key is the agent ID, so a refresh after linking another account does not join the one still
 * running for the former account.
 */
const refreshes = new SingleFlight<string | null, { readonly success: true }>();

/** The details that only the newer list contains. Tunnels work without them. */
export async function detailsOfTunnels(signal?: AbortSignal): Promise<ReadonlyMap<string, TunnelDetails>> {
  try {
    const { tunnels } = await playitApiService.ask('v1_tunnels_list', {}, signal);
    return new Map((tunnels ?? []).map((details) => [details.id, details]));
  } catch (error) {
    // Only cancelling reaches the caller as an error; after another failure the empty map leaves
    // each tunnel without details.
    signal?.throwIfAborted();
    console.warn("[Tunnels] Could not load the tunnels' details:", messageOf(error));
    return new Map();
  }
}

export function accountMetaOf({ account_status, agent_type, account_features }: AgentRundata) {
  const agentFailure = accountFailureOf(account_status);
  return {
    accountStatus: account_status ?? undefined,
    agentType: agent_type ?? undefined,
    hasPremium: account_features?.regional_tunnels === true,
    ...(agentFailure && { agentFailure, connectionState: 'offline' as const }),
  };
}

/**
 * Refreshes the account and the tunnels. Simultaneous callers share one refresh. With `isAccountRead`, the
 * account is not read again.
 */
export const fetchAgentData = ({ isAccountRead = false } = {}): Promise<{ readonly success: true }> =>
  refreshes.run(getAgentId(), () => playitQueue.add(() => refresh(isAccountRead)));

async function refresh(isAccountRead: boolean): Promise<{ readonly success: true }> {
  const agent = getAgentId();
  if (agent === null || tunnelsSnapshot().meta.accountStatus === 'unlinked') return { success: true };
  // Must be read before the requests: the cache uses it to keep entries that changed while the
  // answers were on their way.
  const askedAt = getCacheRevision();

  const account = isAccountRead ? undefined : await playitApiService.call('agents_rundata', {});
  const { tunnels, tcp_alloc, udp_alloc } = await playitApiService.ask('tunnels_list', {
    tunnel_id: null,
    agent_id: null,
  });
  const details = tunnels?.length ? await detailsOfTunnels() : new Map<string, TunnelDetails>();

  // The user may have linked another account meanwhile.
  if (getAgentId() !== agent) return { success: true };
  setTunnelGlobalMeta({
    ...(account?.status === 'success' && accountMetaOf(account.data)),
    tcpAlloc: tcp_alloc ?? undefined,
    udpAlloc: udp_alloc ?? undefined,
  });
  setTunnelsAuthoritative(
    (tunnels ?? []).map((tunnel) => tunnelInfoOf(tunnel, details.get(tunnel.id))),
    askedAt,
  );
  // Comes after the new list is stored, because it looks for missing tunnels in the cache. Its
  // failure is only logged, as the refresh itself has succeeded by then.
  await removeDeletedTunnels().catch((error) =>
    console.warn('[Tunnels] Could not check for deleted tunnels:', messageOf(error)),
  );
  return { success: true };
}

/** Asks the service for each missing tunnel, because a list may be incomplete. */
async function removeDeletedTunnels(): Promise<void> {
  // A set, since a server and its copies share tunnel IDs and one question for each is enough.
  const linked = new Set(
    getServerListSnapshot().flatMap(({ tunnels = [] }) => tunnels.map(({ tunnelId }) => tunnelId)),
  );
  for (const tunnelId of linked) if (!getTunnelInfo(tunnelId)) await removeIfDeleted(tunnelId);
}
