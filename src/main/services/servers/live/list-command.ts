/*
 * Answers a window's request to refresh who is online on a server. The channel handler refuses an
 * empty id, then the service of the running server is asked, and its answer goes back unchanged.
 * Failures on the way become answers with an error text instead of rejections.
 */
import { messageOf } from '#node/errors';
import { serverKindOf } from '#shared/rules/server-kinds';
import type { OnlinePlayersAnswer } from '#shared/types/contract/servers/live';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { handle } from '../../../channels';
import { askService, getMcConnectionForServerId } from '../control-service';
import { getServerListSnapshot } from '../list';
import { recomputeAndBroadcastPlayerData } from './player-data';
import { activeProcesses } from './service-state';

/** Plugins may replace the command "list". */
const hasPlugins = (serverId: string): boolean =>
  getServerListSnapshot().some(
    ({ id, serverType }) => id === serverId && serverKindOf(serverType)?.content === 'plugins',
  );

/** Updates the online players with the "list" command. The console stream reports them. */
export async function refreshOnlinePlayersViaListCommand(serverId: string): Promise<OnlinePlayersAnswer> {
  try {
    // The set is checked first, so no connection is looked up for a server that is not in it. A
    // missing connection ends in the same answer.
    const service = activeProcesses.has(serverId) && (await getMcConnectionForServerId(serverId));
    if (!service) return { success: false, error: 'Server is not running' };
    const body = { hasPlugins: hasPlugins(serverId) };
    const answer = await askService(service, 'POST /players/online', { body });
    // Not awaited, so the window gets its answer before the player files have been read again.
    if (answer.success) void recomputeAndBroadcastPlayerData(serverId);
    return answer;
  } catch (error) {
    return { success: false, error: messageOf(error) };
  }
}

export function registerListChannel(): void {
  handle(IPC_CHANNELS.REFRESH_ONLINE_PLAYERS, async (_event, serverId) =>
    serverId
      ? refreshOnlinePlayersViaListCommand(serverId)
      : { success: false, error: 'No server ID provided' },
  );
}
