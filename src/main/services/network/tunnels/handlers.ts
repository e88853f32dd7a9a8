/*
 * Connects requests from the window to the tunnel functions, and keeps tunnels in step with the
 * server list and server status. Most changes pass through `answer`, which turns a rejected
 * promise into a result with a message and a failure, so the window receives an ordinary answer.
 * Creations for a server go through `create`, which holds an abort controller in `creations` while
 * the work runs. The cancel channel finds it there by the creation's id.
 */
import { messageOf } from '#node/errors';
import { requestJson } from '#node/http';
import { services } from '#node/services';
import type { TunnelChange, TunnelCreation, TunnelWanted } from '#shared/types/contract/network/tunnels';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { handle, handlePlain } from '../../../channels';
import { onServerListChange, onServerRemoved } from '../../servers/list';
import { addStatusListener } from '../../servers/live';
import { updateServerAddresses } from './addresses';
import { addTunnel, assignTunnel } from './assign-tunnel';
import { onTunnelsChange } from './cache';
import { deleteTunnel, renameTunnel, switchTunnel } from './changes';
import { answerOf, createAndPollForTunnelDetails } from './creation';
import { tunnelFailureOf } from './failure';
import { changeLocalPort } from './local-port';
import { updateRestartNotices } from './outdated-companions';
import { deleteTunnelsOf, openTunnelsForCopies } from './server-tunnels';

const STATUS_FEED_MS = 8000;

export function registerTunnelHandlers(): void {
  updateServerAddresses();
  onServerRemoved(deleteTunnelsOf);
  // A restart reason depends on the cached tunnels, the links in the server list and whether the
  // server is online. A change to one of them can make a notice appear or vanish, hence three
  // subscriptions.
  onTunnelsChange(updateRestartNotices);
  onServerListChange(updateRestartNotices);
  addStatusListener(updateRestartNotices);
  addStatusListener(({ serverId, status, lastEnd }) => {
    // After a crash the tunnels stay reserved, because players try to join the same server again.
    if (status === 'offline' && lastEnd?.how === 'stopped') openTunnelsForCopies(serverId);
  });
  handle(IPC_CHANNELS.TUNNEL_START, (_event, { serverPort, tunnelType }) =>
    createAndPollForTunnelDetails({ tunnelType, localPort: serverPort }),
  );
  handle(IPC_CHANNELS.CREATE_TUNNEL, (_event, request) => create(request));
  // Does nothing for an unknown id or a creation that has already ended.
  handle(IPC_CHANNELS.CANCEL_TUNNEL_CREATION, (_event, creationId) => creations.get(creationId)?.abort());
  handle(IPC_CHANNELS.LINK_TUNNEL, (_event, { tunnelId, ...receiver }) =>
    answer(assignTunnel(tunnelId, receiver)),
  );
  handle(IPC_CHANNELS.RENAME_TUNNEL, (_event, { tunnelId, name }) => answer(renameTunnel(tunnelId, name)));
  handle(IPC_CHANNELS.TOGGLE_TUNNEL, async (_event, { tunnelId, enable }) => {
    const changed = await answer(switchTunnel(tunnelId, enable));
    if (changed.success) return { success: true, tunnelId, enabled: enable };
    // After a failure the tunnel is assumed to be as before: a failed switch to on reports
    // `enabled: false`.
    return { success: false, error: changed.message, failure: changed.failure, tunnelId, enabled: !enable };
  });
  handle(IPC_CHANNELS.DELETE_TUNNEL, (_event, tunnelId) =>
    answer(deleteTunnel(tunnelId), 'Failed to delete tunnel: '),
  );
  handle(IPC_CHANNELS.UPDATE_TUNNEL_PORT, async (_event, { tunnelId, newPort, tunnelType, enable }) => {
    // The promise is kept because it is awaited twice without repeating the work: `answer` reduces
    // it to success or failure, and after a success the second await adds `serverToRestart`, if
    // there is one.
    const change = changeLocalPort(tunnelId, newPort, tunnelType, enable);
    const changed = await answer(change);
    return changed.success
      ? { ...changed, ...(await change), message: `Port updated to ${newPort} successfully` }
      : changed;
  });
  handlePlain(IPC_CHANNELS.GET_PLAYIT_STATUS_FEED, async () => {
    const url = `${services().tunnels.statusPage}/api/status?days=1`;
    return { data: await requestJson(url, { timeoutMs: STATUS_FEED_MS }) };
  });
}

/** Tunnel creations that the window can cancel. */
const creations = new Map<string, AbortController>();

async function create(request: TunnelWanted): Promise<TunnelCreation> {
  // Without a server no controller is stored, so the cancel channel cannot stop this creation.
  if (request.serverId === undefined) return createAndPollForTunnelDetails(request);
  const { creationId = '', ...addition } = request;
  const cancel = new AbortController();
  creations.set(creationId, cancel);
  try {
    // The `await` matters: without it, `finally` would remove the controller while the creation
    // still runs.
    return await answerOf(addTunnel({ ...addition, signal: cancel.signal }));
  } finally {
    creations.delete(creationId);
  }
}

/** Answers with success, or with the reason of the failure. */
async function answer(work: Promise<unknown>, before = ''): Promise<TunnelChange> {
  try {
    await work;
    return { success: true };
  } catch (error) {
    return {
      success: false,
      message: before + messageOf(error),
      failure: tunnelFailureOf(error),
    };
  }
}
