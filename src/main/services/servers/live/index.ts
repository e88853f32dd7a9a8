/*
 * The current state of the servers: status, console, players and performance. The folder `running` starts and stops
 * them.
 */
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { sendToRenderer } from '../../app/broadcast';
import { registerConsoleChannels } from './console-log';
import { registerListChannel } from './list-command';
import { registerPerformanceHistoryHandlers } from './performance';
import { registerPlayerDataSubscriptionHandlers } from './player-data';
import { onServerFolderReturn } from './watched-files';

export { sendPlayerCommand } from './command-answer';
export {
  addLogLineListener,
  addLogLineToCache,
  clearLogCacheForServer,
  getConsoleLines,
  getLogCacheForServer,
  showWarningInConsole,
} from './console-log';
export { forgetServerEnd, initializeAllStatusesOffline, saveServerEnd } from './last-ends';
export { refreshOnlinePlayersViaListCommand } from './list-command';
export {
  addStatusListener,
  broadcastAllCachedStatuses,
  getCachedServerStatus,
  getOnlinePlayersForServer,
  type LiveStatusUpdate,
  onPlayerListUpdate,
  setCachedServerStatus,
  setOnServerEmptiedHandler,
} from './live-status';
export { broadcastPerformanceUpdate } from './performance';
export {
  recomputeAndBroadcastPlayerData,
  removePlayerFromCache,
} from './player-data';
export {
  forgetRunningGame,
  getRunningGame,
  setRunningGame,
  updateRunningGame,
  withRunningGameFields,
} from './running-games';
export { activeProcesses, sendCommand } from './service-state';
export {
  getSnapshotRawText,
  migrateScheduledTasksPathIfNeeded,
  onServerFileChange,
  onServerFilesWatched,
  onServerFolderReturn,
  SCHEDULED_TASKS_FILE,
  type ServerFileChange,
  setSnapshotRawText,
  startWatchers,
  stopWatchersAsync,
} from './watched-files';
export { WindowSubscriptions } from './window-subscriptions';

export function registerServerLiveHandlers(): void {
  registerConsoleChannels();
  registerListChannel();
  registerPlayerDataSubscriptionHandlers();
  registerPerformanceHistoryHandlers();
  onServerFolderReturn((serverId) => sendToRenderer(IPC_CHANNELS.SERVER_FOLDER_RETURNED, { serverId }));
}
