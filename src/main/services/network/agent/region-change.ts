/*
 * Asks the tunnel service to move tunnels to another region and returns one result per tunnel.
 * Inside a single task of the queue, the account and then every tunnel are checked before the
 * first move is requested, so a refused change leaves all tunnels as they were. The moves are then
 * requested one after another, and a request that fails becomes a result instead of stopping the
 * rest. The tunnel data is refreshed before the results are returned, and watching the accepted
 * moves continues in the background.
 */
import { abortableSleep } from '#node/cancellation';
import { messageOf } from '#node/errors';
import { FailureError } from '#node/failure';
import { canUseTunnelRegion, isPlayitCreationRegion, toServiceRegion } from '#shared/rules/tunnel-regions';
import type { RegionChange, TunnelRegionResult } from '#shared/types/contract/network/tunnels';
import { readServerList } from '../../servers/list';
import { classifyPlayitError, playitApiService, playitQueue } from '../tunnel-service';
import { fetchAgentData, getTunnelInfo } from '../tunnels';

/**
 * Twelve waits of 2500 ms give a move about 30 seconds, plus the time of the fetches, before
 * watching stops.
 */
const POLLS = 12;
const POLL_MS = 2500;

/**
 * Exactly one of server and tunnel must be given: both or neither is refused, and an empty id
 * counts as not given.
 */
const isComplete = (change: RegionChange | undefined): change is RegionChange =>
  change !== undefined &&
  isPlayitCreationRegion(change.region) &&
  typeof change.allowPortChange === 'boolean' &&
  Boolean(change.serverId) !== Boolean(change.tunnelId);

async function tunnelIdsOf({ serverId, tunnelId }: RegionChange): Promise<readonly string[]> {
  if (tunnelId) return [tunnelId];
  const server = (await readServerList()).find(({ id }) => id === serverId);
  if (!server) throw new Error('Server not found');
  // A tunnel linked twice is moved once. A server without tunnels gives an empty list, and so
  // empty results.
  return [...new Set((server.tunnels ?? []).map((link) => link.tunnelId))];
}

async function changeOne(
  tunnelId: string,
  { region, allowPortChange }: RegionChange,
): Promise<TunnelRegionResult> {
  const tunnel = getTunnelInfo(tunnelId);
  // A tunnel in region A with a move to B pending still needs a request when A is chosen.
  if (tunnel?.region === region && !tunnel.pendingRegion) return { tunnelId, success: true };
  try {
    await playitApiService.ask('tunnels_region_set', {
      tunnel_id: tunnelId,
      region: toServiceRegion(region),
      // Players of Java servers find the new port through the tunnel's domain.
      allow_port_change: tunnel?.tunnelType === 'minecraft-java' || allowPortChange,
    });
    return { tunnelId, success: true };
  } catch (error) {
    const { failure } = classifyPlayitError(error);
    return { tunnelId, success: false, error: messageOf(error), failure };
  }
}

async function changeAll(change: RegionChange): Promise<readonly TunnelRegionResult[]> {
  const account = await playitApiService.call('agents_rundata', {});
  if (account.status !== 'success' || !account.data.account_features?.regional_tunnels) {
    throw new FailureError('tunnelMoveNeedsPremium');
  }
  const tunnelIds = await tunnelIdsOf(change);
  for (const id of tunnelIds) {
    const tunnel = getTunnelInfo(id);
    if (!tunnel || !canUseTunnelRegion(change.region, tunnel.tunnelType)) {
      throw new FailureError('tunnelNotForRegion');
    }
  }
  const results: TunnelRegionResult[] = [];
  for (const id of tunnelIds) results.push(await changeOne(id, change));
  return results;
}

/** Moves one tunnel, or all tunnels of a server, to another region. Their domains stay, their ports may change. */
export async function changePlayitTunnelRegions(
  change: RegionChange,
): Promise<readonly TunnelRegionResult[]> {
  if (!isComplete(change)) throw new Error('Invalid Playit region change');
  const results = await playitQueue.add(() => changeAll(change), { retry: false });
  // The moves were already requested, so a failed refresh must not hide their results.
  await fetchAgentData().catch(() => {});
  const accepted = results.filter(({ success }) => success).map(({ tunnelId }) => tunnelId);
  if (accepted.length > 0) void watchRegionChanges(accepted, change.region).catch(() => {});
  return results;
}

/** Refreshes the tunnels until each has moved or failed to move. */
async function watchRegionChanges(tunnelIds: readonly string[], region: string): Promise<void> {
  // A tunnel that no longer exists counts as settled, or it would keep the polling going to the
  // last round.
  const isSettled = (id: string) => {
    const tunnel = getTunnelInfo(id);
    return !tunnel || tunnel.region === region || Boolean(tunnel.regionChangeError);
  };
  for (let poll = 0; poll < POLLS; poll++) {
    await abortableSleep(POLL_MS);
    await fetchAgentData().catch(() => {}); // the next poll may succeed
    if (tunnelIds.every(isSettled)) return;
  }
}
