import { FailureError } from '#node/failure';
import type { TunnelType } from '#shared/types/tunnels';
import { playitApiService, playitQueue, type TaskOptions } from '../tunnel-service';
import { getAgentId, getTunnelInfo, upsertTunnel } from './cache';
import { isTunnelMissing, removeIfDeleted } from './deleted';
import { retryUntilSuccess } from './retry-until-success';

/** A requested change of a tunnel. Undefined fields stay as they are, or as another request sets them. */
interface RequestedChange {
  readonly enabled?: boolean;
  /** The port on this computer that the tunnel leads to. */
  readonly localPort?: number;
  readonly tunnelType?: TunnelType;
}

/** Requested changes that are not applied yet, by tunnel id, the latest last. */
const pendingChanges = new Map<string, readonly RequestedChange[]>();

const getPendingChanges = (tunnelId: string) => pendingChanges.get(tunnelId) ?? [];

function removeChanges(tunnelId: string, applied: readonly RequestedChange[]): void {
  const left = getPendingChanges(tunnelId).filter((change) => !applied.includes(change));
  if (left.length > 0) pendingChanges.set(tunnelId, left);
  else pendingChanges.delete(tunnelId);
}

const merge = (one: RequestedChange, later: RequestedChange): RequestedChange => ({
  enabled: later.enabled ?? one.enabled,
  localPort: later.localPort ?? one.localPort,
  tunnelType: later.tunnelType ?? one.tunnelType,
});

/**
 * Whether a tunnel is on. Asks the service if that is unknown, so that a change of the port does not switch
 * the tunnel off.
 */
async function isEnabled(tunnelId: string): Promise<boolean> {
  const { status } = getTunnelInfo(tunnelId) ?? {};
  if (status === 'enabled' || status === 'disabled') return status === 'enabled';
  const { tunnels } = await playitApiService.ask('tunnels_list', { tunnel_id: tunnelId, agent_id: null });
  const tunnel = tunnels?.find(({ id }) => id === tunnelId);
  if (!tunnel) throw new FailureError('tunnelNotFound');
  return tunnel.active === true;
}

async function apply(tunnelId: string, { enabled, localPort, tunnelType }: RequestedChange): Promise<void> {
  const isOn = enabled ?? (await isEnabled(tunnelId));
  if (localPort === undefined) {
    await playitApiService.ask('tunnels_enable', { tunnel_id: tunnelId, enabled: isOn });
  } else {
    await playitApiService.ask('tunnels_update', {
      tunnel_id: tunnelId,
      local_ip: '127.0.0.1',
      local_port: localPort,
      enabled: isOn,
      agent_id: getAgentId(),
    });
  }
  upsertTunnel({ tunnelId, localPort, tunnelType, status: isOn ? 'enabled' : 'disabled' });
}

/** Applies all pending changes of a tunnel together when its turn in the queue comes. */
const applyChanges = (tunnelId: string, options?: TaskOptions): Promise<void> =>
  playitQueue.add(async () => {
    const all = getPendingChanges(tunnelId);
    if (all.length === 0) return; // applied already, together with an earlier request
    try {
      await apply(tunnelId, all.reduce(merge));
    } catch (error) {
      if (isTunnelMissing(error) && (await removeIfDeleted(tunnelId))) pendingChanges.delete(tunnelId);
      throw error;
    }
    removeChanges(tunnelId, all);
  }, options);

/** Changes a tunnel. After a failure the change is dropped; other pending changes stay. */
export async function changeTunnel(tunnelId: string, change: RequestedChange): Promise<void> {
  pendingChanges.set(tunnelId, [...getPendingChanges(tunnelId), change]);
  try {
    await applyChanges(tunnelId);
  } finally {
    removeChanges(tunnelId, [change]);
  }
}

/** Changes a tunnel, and keeps retrying after a failure. Resolves or throws after the first attempt. */
export async function changeTunnelWithRetry(tunnelId: string, change: RequestedChange): Promise<void> {
  pendingChanges.set(tunnelId, [...getPendingChanges(tunnelId), change]);
  const once = () => applyChanges(tunnelId, { retry: false });
  try {
    await once();
  } catch (error) {
    void retryUntilSuccess(`change of tunnel ${tunnelId}`, once);
    throw error;
  }
}
