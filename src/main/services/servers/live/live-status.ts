import { Listeners } from '#node/listeners';
import type { LiveStatus } from '#shared/types/contract/servers/live';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { sendToRenderer } from '../../app/broadcast';

/** What somebody has learned about a server. What it does not speak of stays as it was. */
export type LiveStatusUpdate = Pick<LiveStatus, 'serverId'> & Partial<LiveStatus>;

const statusCache = new Map<string, LiveStatus>();
const statusListeners = new Listeners<[LiveStatus]>('ServerStatusCache');
let onServerEmptied: ((serverId: string) => unknown) | undefined;

/** What was known of its players, ports and reachability ends with the run of a server: a restart has no pause in between. */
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
    outside: update.outside ?? (endsRun ? undefined : previous?.outside),
    lastEnd: update.lastEnd ?? previous?.lastEnd,
  };
}

/** Takes in what was learned about a server and tells everybody. Never fails. */
export function setCachedServerStatus(update: LiveStatusUpdate): void {
  const previous = statusCache.get(update.serverId);
  const status = mergeLiveStatus(previous, update);
  statusCache.set(status.serverId, status);
  sendToRenderer(IPC_CHANNELS.SERVER_STATUS_STORE_UPDATE, status);
  statusListeners.tell(status);

  const countBefore = previous?.onlinePlayers?.length ?? 0;
  const count = status.onlinePlayers?.length ?? 0;
  if (count === 0 && countBefore > 0 && status.status === 'online') void tellEmptied(status.serverId);
}

async function tellEmptied(serverId: string): Promise<void> {
  try {
    await onServerEmptied?.(serverId);
  } catch (error) {
    console.error('[ServerStatusCache] Failed to trigger on_empty lifecycle tasks:', error);
  }
}

export const getCachedServerStatus = (serverId: string): LiveStatus | undefined => statusCache.get(serverId);

/** Hears of every update, with all that is known then. The returned function ends it. */
export const addStatusListener = (listener: (status: LiveStatus) => unknown): (() => void) =>
  statusListeners.add(listener);

/** Who is told when the last player leaves a server that goes on. */
export function setOnServerEmptiedHandler(handler: (serverId: string) => unknown): void {
  onServerEmptied = handler;
}

/** Tells the window once more, for a page that has just begun to listen. */
export function broadcastAllCachedStatuses(): void {
  for (const status of statusCache.values()) sendToRenderer(IPC_CHANNELS.SERVER_STATUS_STORE_UPDATE, status);
}

/** Takes in who is online. A server that nobody knew of yet must be running to say so. */
export function onPlayerListUpdate(serverId: string, onlinePlayers: readonly string[]): void {
  const status = statusCache.get(serverId)?.status ?? 'online';
  setCachedServerStatus({ serverId, status, onlinePlayers });
}
