/*
 * What is known of the servers at each moment: their status, console, players and performance. Starting and stopping
 * them lies beside it.
 */
import { registerConsoleChannels } from './consoleLog';
import { registerListChannel } from './listCommand';
import { registerPerformanceHistoryHandlers } from './performance';
import { registerPlayerDataSubscriptionHandlers } from './playerData';

export {
  addLogLineListener,
  addLogLineToCache,
  clearLogCacheForServer,
  getLogCacheForServer,
} from './consoleLog';
export { refreshOnlinePlayersViaListCommand } from './listCommand';
export {
  addPlayerCountListener,
  addStatusListener,
  broadcastAllCachedStatuses,
  getCachedServerStatus,
  initializeAllStatusesOffline,
  type LiveStatusUpdate,
  onPlayerListUpdate,
  setCachedServerStatus,
  setOnServerEmptiedHandler,
} from './liveStatus';
export {
  clearOnlinePlayersForServer,
  clearServerSessionStartTime,
  getOnlinePlayersForServer,
  setServerSessionStartTime,
} from './onlinePlayers';
export { broadcastPerformanceUpdate } from './performance';
export {
  recomputeAndBroadcastPlayerData,
  removePlayerFromCache,
  setUsercacheSnapshot,
} from './playerData';
export { activeProcesses, sendCommand } from './serviceState';
export {
  getSnapshotRawText,
  migrateScheduledTasksPathIfNeeded,
  onServerFileChange,
  onServerFilesWatched,
  SCHEDULED_TASKS_FILE,
  type ServerFileChange,
  setSnapshotRawText,
  startWatchers,
  stopWatchers,
  stopWatchersAsync,
} from './watchedFiles';

/**
 * Importing this module does not make these four calls, so the host must call this function itself
 * before a page can rely on the channels they set up. The test stage does so after it has set the
 * broadcast window and just before `registerServerRunHandlers`, which covers the starting and
 * stopping side. Nothing is returned, so a caller gets no handle with which to undo the
 * registrations.
 */
export function registerServerLiveHandlers(): void {
  // The calls run one after another with no catch around them, so an exception thrown by one
  // reaches the caller and leaves the later ones unregistered.
  registerConsoleChannels();
  registerListChannel();
  registerPlayerDataSubscriptionHandlers();
  registerPerformanceHistoryHandlers();
}
