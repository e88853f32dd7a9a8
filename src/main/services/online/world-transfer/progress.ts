import { Listeners } from '#node/listeners';
import type { CloudTransferProgressEvent } from '#shared/types/contract/online/shared-worlds';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { sendToRenderer } from '../../app/broadcast';
import { getServerRecord } from '../../servers/list';
import { getSupabaseCache } from '../mirror';
import { isSuperfluous, LAST, type Sent } from './progress-rules';

const lastSent = new Map<string, Sent>();
const listeners = new Listeners<[]>('Transfers');

/** Hears of every step that a transfer makes. The returned function ends it. */
export const onTransferProgress = (listener: () => void): (() => void) => listeners.add(listener);

/** Tells the window how far a transfer is, as often as a person can follow. */
export function broadcastCloudTransferProgress(event: CloudTransferProgressEvent): void {
  listeners.tell();
  if (event.notes) {
    sendToRenderer(IPC_CHANNELS.CLOUD_TRANSFER_PROGRESS, event);
    return;
  }
  const key = `${event.supabaseServerId}:${event.direction}`;
  const at = performance.now();
  if (isSuperfluous(event, lastSent.get(key), at)) return;
  if (LAST.has(event.phase)) lastSent.delete(key);
  else lastSent.set(key, { at, phase: event.phase, done: event.done, percent: event.percent });
  sendToRenderer(IPC_CHANNELS.CLOUD_TRANSFER_PROGRESS, event);
}

/** What a transfer is called: as the group knows the server, else as this computer does. */
export async function resolveCloudTransferServerName(
  cloudServerId: string,
  serverId?: string,
): Promise<string> {
  const shared = getSupabaseCache()
    .servers.find(({ id }) => id === cloudServerId)
    ?.server_name?.trim();
  if (shared) return shared;
  const own = serverId ? (await getServerRecord(serverId).catch(() => undefined))?.name?.trim() : undefined;
  return own || 'Razez-Eziv server';
}

/** Tells what the first set-up or a restore does at the moment, or how it has ended. */
export async function broadcastMultihostSetupProgress({
  phase = 'setup',
  ...event
}: Pick<CloudTransferProgressEvent, 'supabaseServerId' | 'localServerId'> &
  Partial<
    Pick<CloudTransferProgressEvent, 'phase' | 'statusMessage' | 'stage' | 'error' | 'failure'>
  >): Promise<void> {
  const serverName = await resolveCloudTransferServerName(event.supabaseServerId, event.localServerId);
  broadcastCloudTransferProgress({ direction: 'download', ...event, serverName, phase, done: 0, total: 0 });
}
