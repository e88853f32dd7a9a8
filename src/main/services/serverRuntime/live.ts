/*
 * What is known of the servers at each moment: their status, console, players and performance. Starting and stopping
 * them lies beside it.
 */
import { resolve } from 'node:path';
import {
  getMcConnectionForDir,
  killJavaProcessesForDir,
  onMcServerExit,
} from '../mcServerContainerManagement';
import { readServerList } from '../serverList';
import { registerConsoleChannels } from './consoleLog';
import { registerListChannel } from './listCommand';
import { getCachedServerStatus, setCachedServerStatus } from './liveStatus';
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
export { activeProcesses, intentionalStops, sendCommand } from './serviceState';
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

/** Without its control service a server is offline, unless it is being started anew. */
async function noteEndOfService(serverDir: string): Promise<void> {
  await killJavaProcessesForDir(serverDir);
  const server = (await readServerList()).find(
    ({ serverPath }) => serverPath && resolve(serverPath) === serverDir,
  );
  if (!server || getMcConnectionForDir(serverDir)) return;
  const status = getCachedServerStatus(server.id)?.status;
  if (status !== 'starting') setCachedServerStatus({ serverId: server.id, status: 'offline' });
}

export function registerServerLiveHandlers(): void {
  registerConsoleChannels();
  registerListChannel();
  registerPlayerDataSubscriptionHandlers();
  registerPerformanceHistoryHandlers();
  onMcServerExit(({ serverDir }) => noteEndOfService(serverDir));
}
