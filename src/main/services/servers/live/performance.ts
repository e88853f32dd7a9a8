/*
 * Passes performance points on to the windows that monitor a server, and answers requests for its
 * history. Live points are pushed in by the caller of broadcastPerformanceUpdate, while the
 * history is fetched from the server's service. The monitoring windows are kept in memory and
 * shared by the broadcast and the channel handlers.
 */
import type { PerformancePoint } from '#shared/types/contract/servers/live';
import type { PerformanceScale } from '#shared/types/control/performance';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { handle, handlePlain, sendToWindow } from '../../../channels';
import { askService, getMcConnectionForServerId } from '../control-service';
import { WindowSubscriptions } from './window-subscriptions';

const SCALES: readonly PerformanceScale[] = ['5m', '30m', '1h', '4h'];

const performanceMonitors = new WindowSubscriptions();
const monitorCount = (serverId: string) => [...performanceMonitors.windows(serverId)].length;

export function broadcastPerformanceUpdate(serverId: string, point: PerformancePoint): void {
  for (const window of performanceMonitors.windows(serverId)) {
    // The id comes after the point, so it wins over a field of the same name.
    sendToWindow(window, IPC_CHANNELS.SERVER_PERFORMANCE_UPDATE, { ...point, serverId });
  }
}

async function historyOf(serverId: string, scale: string): Promise<readonly PerformancePoint[]> {
  const service = await getMcConnectionForServerId(serverId);
  // A server without a connection has an empty history, not an error.
  if (!service) return [];
  // An unknown scale becomes "5m": "2h" is not in SCALES, so find returns undefined.
  const query = { scale: SCALES.find((candidate) => candidate === scale) ?? '5m' };
  return (await askService(service, 'GET /performance', { query })).history;
}

export function registerPerformanceHistoryHandlers(): void {
  handlePlain(IPC_CHANNELS.REQUEST_SERVER_HISTORY, async (_event, serverId, scale = '5m') => ({
    data: await historyOf(serverId, scale),
  }));
  handle(IPC_CHANNELS.MONITOR_SERVER_PERFORMANCE, ({ window }, serverId) => {
    performanceMonitors.removeAll(serverId, window); // one subscription per window
    performanceMonitors.add(serverId, window);
    // Counts the windows of this server, so a window that asks twice still gets 1 if it is alone.
    return { success: true, count: monitorCount(serverId) };
  });
  handle(IPC_CHANNELS.STOP_MONITOR_SERVER_PERFORMANCE, ({ window }, serverId) => {
    performanceMonitors.removeAll(serverId, window);
    return { success: true, remaining: monitorCount(serverId) };
  });
}
