import { messageOf } from '#node/errors';
import { SingleFlight } from '#node/single-flight';
import { getServerListSnapshot } from '../../servers/list';
import { type AgentRundata, playitApiService, playitQueue, type TunnelDetails } from '../tunnel-service';
import {
  getAgentId,
  getTunnelInfo,
  momentOfCache,
  setTunnelGlobalMeta,
  setTunnelsAuthoritative,
  tunnelsSnapshot,
} from './cache';
import { forgetIfDeleted } from './deleted';
import { tunnelInfoOf } from './service-records';

const refreshes = new SingleFlight<string | null, { readonly success: true }>();

/** What only the newer list tells. Tunnels work without it. */
export async function detailsOfTunnels(signal?: AbortSignal): Promise<ReadonlyMap<string, TunnelDetails>> {
  try {
    const { tunnels } = await playitApiService.ask('v1_tunnels_list', {}, signal);
    return new Map((tunnels ?? []).map((details) => [details.id, details]));
  } catch (error) {
    signal?.throwIfAborted();
    console.warn('[Tunnels] The details of the tunnels are missing:', messageOf(error));
    return new Map();
  }
}

export const accountMetaOf = ({ account_status, agent_type, account_features }: AgentRundata) => ({
  accountStatus: account_status ?? undefined,
  agentType: agent_type ?? undefined,
  hasPremium: account_features?.regional_tunnels === true,
});

/**
 * Brings what is known of account and tunnels up to date. Who asks while that goes on shares it. Whoever has just read
 * the account needs no second look at it.
 */
export const fetchAgentData = ({ isAccountRead = false } = {}): Promise<{ readonly success: true }> =>
  refreshes.run(getAgentId(), () => playitQueue.add(() => refresh(isAccountRead)));

async function refresh(isAccountRead: boolean): Promise<{ readonly success: true }> {
  const agent = getAgentId();
  if (agent === null || tunnelsSnapshot().meta.accountStatus === 'unlinked') return { success: true };
  const askedAt = momentOfCache();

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
  await forgetDeleted().catch((error) =>
    console.warn('[Tunnels] Whether tunnels were deleted is not known:', messageOf(error)),
  );
  return { success: true };
}

/** Each is asked for on its own: a list may be incomplete. */
async function forgetDeleted(): Promise<void> {
  const linked = new Set(
    getServerListSnapshot().flatMap(({ tunnels = [] }) => tunnels.map(({ tunnelId }) => tunnelId)),
  );
  for (const tunnelId of linked) if (!getTunnelInfo(tunnelId)) await forgetIfDeleted(tunnelId);
}
