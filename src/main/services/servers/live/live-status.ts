import { Listeners } from '#node/listeners';
import type { LiveStatus } from '#shared/types/contract/servers/live';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { sendToRenderer } from '../../app/broadcast';

/** A partial update of a server's status. Missing fields stay unchanged; null removes `outside`. */
export type LiveStatusUpdate = Pick<LiveStatus, 'serverId'> &
  Partial<Omit<LiveStatus, 'outside'>> & { readonly outside?: LiveStatus['outside'] | null };

const statusCache = new Map<string, LiveStatus>();
const statusListeners = new Listeners<[LiveStatus]>('ServerStatusCache');
let onServerEmptied: ((serverId: string) => unknown) | undefined;

/** Players, ports and reachability are reset for each run, also for a restart without an offline status in between. */
export function mergeLiveStatus(previous: LiveStatus | undefined, update: LiveStatusUpdate): LiveStatus {
  const { status } = update;
  const endsRun = status === 'offline' || (status === 'starting' && previous?.status !== 'starting');
  const overlaid = <Values extends object>(before: Values | undefined, given: Values | undefined) =>
    given ? { ...before, ...given } : endsRun ? {} : before;
  return {
    serverId: update.serverId,
    status: update.status ?? previous?.status ?? 'offline',
    version: update.version ?? (endsRun ? undefined : previous?.version),
    onlinePlayers: update.onlinePlayers ?? (endsRun ? [] : previous?.onlinePlayers),
    reachability: overlaid(previous?.reachability, update.reachability),
    ports: overlaid(previous?.ports, update.ports),
    outside: (update.outside === undefined && !endsRun ? previous?.outside : update.outside) ?? undefined,
    lastEnd: update.lastEnd ?? previous?.lastEnd,
  };
}

/** Updates the status of a server and notifies the window and all listeners. Never throws. */
export function setCachedServerStatus(update: LiveStatusUpdate): void {
  const previous = statusCache.get(update.serverId);
  const status = mergeLiveStatus(previous, update);
  statusCache.set(status.serverId, status);
  sendToRenderer(IPC_CHANNELS.SERVER_STATUS_STORE_UPDATE, status);
  statusListeners.tell(status);

  const countBefore = previous?.onlinePlayers?.length ?? 0;
  const count = status.onlinePlayers?.length ?? 0;
  if (count === 0 && countBefore > 0 && status.status === 'online') void notifyServerEmptied(status.serverId);
}

async function notifyServerEmptied(serverId: string): Promise<void> {
  try {
    await onServerEmptied?.(serverId);
  } catch (error) {
    console.error('[ServerStatusCache] Failed to trigger on_empty lifecycle tasks:', error);
  }
}

export const getCachedServerStatus = (serverId: string): LiveStatus | undefined => statusCache.get(serverId);

/** Calls the listener with the full status after each update. The returned function unsubscribes. */
export const addStatusListener = (listener: (status: LiveStatus) => unknown): (() => void) =>
  statusListeners.add(listener);

/** Sets the function that runs when the last player leaves a running server. */
export function setOnServerEmptiedHandler(handler: (serverId: string) => unknown): void {
  onServerEmptied = handler;
}

/** Sends all statuses to a newly loaded page. */
export function broadcastAllCachedStatuses(): void {
  for (const status of statusCache.values()) sendToRenderer(IPC_CHANNELS.SERVER_STATUS_STORE_UPDATE, status);
}

/** In the order in which the players joined. */
export const getOnlinePlayersForServer = (serverId: string): readonly string[] =>
  statusCache.get(serverId)?.onlinePlayers ?? [];

/** Updates the online players. A server without a status counts as online, because it reports players. */
export function onPlayerListUpdate(serverId: string, onlinePlayers: readonly string[]): void {
  if (String(onlinePlayers) === String(getOnlinePlayersForServer(serverId))) return;
  const status = statusCache.get(serverId)?.status ?? 'online';
  setCachedServerStatus({ serverId, status, onlinePlayers });
}
