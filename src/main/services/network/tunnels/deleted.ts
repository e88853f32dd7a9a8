import { updateServersForDeletedTunnel } from '../../servers/list';
import { classifyPlayitError, playitApiService } from '../tunnel-service';
import { getAgentId, removeTunnel, tunnelsSnapshot } from './cache';
import { removeLostTunnels } from './missing-tunnels';

/** Whether an operation failed because the service does not have the tunnel. */
export const isTunnelMissing = (error: unknown): boolean =>
  classifyPlayitError(error).failure.code === 'tunnelNotFound';

/** Removes a tunnel that the user has deleted from the known tunnels and from all servers. */
export async function removeDeletedTunnel(tunnelId: string): Promise<void> {
  removeTunnel(tunnelId);
  await updateServersForDeletedTunnel(tunnelId);
}

/**
 * Whether the service answers for the account of this computer. During a change of account it may answer
 * for another one.
 */
async function isOurAccount(): Promise<boolean> {
  const account = await playitApiService.ask('agents_rundata', {});
  const { connectionState = 'online' } = tunnelsSnapshot().meta;
  return account.agent_id === getAgentId() && connectionState === 'online';
}

async function isMissing(tunnelId: string): Promise<boolean> {
  try {
    const { tunnels } = await playitApiService.ask('tunnels_list', { tunnel_id: tunnelId, agent_id: null });
    return tunnels?.length === 0;
  } catch (error) {
    if (isTunnelMissing(error)) return true;
    throw error;
  }
}

/**
 * Removes a tunnel from its servers if it was deleted on the service's website, because its address is
 * lost. Returns whether it was. Call only from a task of the tunnel queue.
 */
export async function removeIfDeleted(tunnelId: string): Promise<boolean> {
  const isDeleted = (await isOurAccount()) && (await isMissing(tunnelId)) && (await isOurAccount());
  if (isDeleted) {
    removeTunnel(tunnelId);
    await removeLostTunnels((id) => id === tunnelId, { code: 'serverTunnelGone', values: {} });
  }
  return isDeleted;
}
