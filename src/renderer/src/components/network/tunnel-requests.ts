import type { TunnelChange, TunnelCreation, TunnelSwitch } from '#shared/types/contract/network/tunnels';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import type { RequestAnswer, RequestArgs } from '#shared/types/core/ipc-contract';
import { host } from '../../lib/host';
import { failureIn } from '../../locales/useHostTexts';

/*
 * The window's requests about tunnels. A request that fails on its way resolves like one that the tunnel
 * service refused, so that callers handle only one kind of failure.
 */

const textOf = (problem: unknown) => (problem instanceof Error ? problem.message : String(problem));

const refusal = (problem: unknown) =>
  ({ success: false, message: textOf(problem), failure: failureIn(problem) }) as const;

/** Makes the host read the account and its tunnels again. The stores are up to date when it resolves. */
export const fetchAgentData = (): Promise<{ readonly success: true }> =>
  host().ipc.invoke(IPC_CHANNELS.GET_AGENT_DATA);

/** Reads the quotas after a change of the tunnels. If this fails, they update later. */
async function refreshAfterTunnelChange(): Promise<void> {
  await fetchAgentData().catch((error) => console.error('[Window] Could not refresh the tunnels:', error));
}

export async function createTunnel(request: RequestArgs<'create-tunnel'>[0]): Promise<TunnelCreation> {
  const answer = await host().ipc.invoke(IPC_CHANNELS.CREATE_TUNNEL, request).catch(refusal);
  if (answer.success) void refreshAfterTunnelChange();
  return answer;
}

/** The host stops the creation, or deletes the tunnel if it exists already. */
export const cancelTunnelCreation = (creationId: string): Promise<void> =>
  host().ipc.invoke(IPC_CHANNELS.CANCEL_TUNNEL_CREATION, creationId);

/** Gives an existing tunnel to a server and takes it from all others. */
export const linkTunnel = (request: RequestArgs<'link-tunnel'>[0]): Promise<TunnelChange> =>
  host().ipc.invoke(IPC_CHANNELS.LINK_TUNNEL, request).catch(refusal);

/** The host also removes the tunnel from all servers. */
export async function deleteTunnel(tunnelId: string): Promise<TunnelChange> {
  const answer = await host().ipc.invoke(IPC_CHANNELS.DELETE_TUNNEL, tunnelId).catch(refusal);
  if (answer.success) await refreshAfterTunnelChange();
  return answer;
}

/** Without `enabled`, the tunnel stays on or off as it is. */
export const updateTunnelPort = (
  request: RequestArgs<'update-tunnel-port'>[0],
): Promise<RequestAnswer<'update-tunnel-port'>> =>
  host().ipc.invoke(IPC_CHANNELS.UPDATE_TUNNEL_PORT, request).catch(refusal);

export const toggleTunnel = (tunnelId: string, enable: boolean): Promise<TunnelSwitch> =>
  host()
    .ipc.invoke(IPC_CHANNELS.TOGGLE_TUNNEL, { tunnelId, enable })
    .catch((problem) => ({
      success: false,
      error: textOf(problem),
      failure: failureIn(problem),
      tunnelId,
      enabled: !enable,
    }));
