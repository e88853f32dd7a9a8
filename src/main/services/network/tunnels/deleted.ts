import { updateServersForDeletedTunnel } from '../../servers/list';
import { classifyPlayitError, playitApiService } from '../tunnel-service';
import { getAgentId, removeTunnel, tunnelsSnapshot } from './cache';

/** Whether something failed because the service has no such tunnel. */
export const isGone = (error: unknown): boolean =>
  classifyPlayitError(error).failure.code === 'tunnelNotFound';

/** Nobody here knows a tunnel from now on. */
export async function forgetTunnel(tunnelId: string): Promise<void> {
  removeTunnel(tunnelId);
  await updateServersForDeletedTunnel(tunnelId);
}

/** Whether the service answers for our account. While another one is tried out, it knows none of our tunnels. */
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
    if (isGone(error)) return true;
    throw error;
  }
}

/**
 * Takes a tunnel from its servers when it was deleted on the service's site; its address is gone for good. Answers whether
 * it was. Only for whoever has their turn at the service.
 */
export async function forgetIfDeleted(tunnelId: string): Promise<boolean> {
  const isDeleted = (await isOurAccount()) && (await isMissing(tunnelId)) && (await isOurAccount());
  if (isDeleted) await forgetTunnel(tunnelId);
  return isDeleted;
}
