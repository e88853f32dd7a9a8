import type { TunnelChange, TunnelCreation, TunnelSwitch } from '#shared/types/contract/network/tunnels';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import type { RequestArgs } from '#shared/types/core/ipc-contract';
import { host } from '../../lib/host';
import { failureIn } from '../../locales/useHostTexts';

/*
 * What the window asks of the tunnels. A request that fails on its way is answered like one that the tunnel service
 * refused, so that callers have one kind of failure to tell.
 */

const textOf = (problem: unknown) => (problem instanceof Error ? problem.message : String(problem));

const refusal = (problem: unknown) =>
  ({ success: false, message: textOf(problem), failure: failureIn(problem) }) as const;

/** Has the host read everything anew. When it answers, the stores hold it. */
export const fetchAgentData = (): Promise<{ readonly success: true }> =>
  host().ipc.invoke(IPC_CHANNELS.GET_AGENT_DATA);

/** The allowances follow a change of the tunnels. Without an answer they follow later. */
async function refreshAfterTunnelChange(): Promise<void> {
  await fetchAgentData().catch((error) => console.error('[Window] The tunnels were not read anew:', error));
}

export async function createTunnel(request: RequestArgs<'create-tunnel'>[0]): Promise<TunnelCreation> {
  const answer = await host().ipc.invoke(IPC_CHANNELS.CREATE_TUNNEL, request).catch(refusal);
  if (answer.success) void refreshAfterTunnelChange();
  return answer;
}

/** The host makes no more of it, or deletes what there is already. */
export const cancelTunnelCreation = (creationId: string): Promise<void> =>
  host().ipc.invoke(IPC_CHANNELS.CANCEL_TUNNEL_CREATION, creationId);

/** Gives a server a tunnel that is there; no other server keeps it. */
export const linkTunnel = (request: RequestArgs<'link-tunnel'>[0]): Promise<TunnelChange> =>
  host().ipc.invoke(IPC_CHANNELS.LINK_TUNNEL, request).catch(refusal);

/** The host also takes it from every server. */
export async function deleteTunnel(tunnelId: string): Promise<TunnelChange> {
  const answer = await host().ipc.invoke(IPC_CHANNELS.DELETE_TUNNEL, tunnelId).catch(refusal);
  if (answer.success) await refreshAfterTunnelChange();
  return answer;
}

/** Without a word about it, the tunnel stays as it is: switched on or off. */
export const updateTunnelPort = (request: RequestArgs<'update-tunnel-port'>[0]): Promise<TunnelChange> =>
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
