import { Listeners } from '#node/listeners';
import type { CloudTransferProgressEvent } from '#shared/types/contract/online/shared-worlds';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { sendToRenderer } from '../../app/broadcast';
import { getServerRecord } from '../../servers/list';
import { getSupabaseCache } from '../mirror';
import { FINAL_PHASES, isSuperfluous, type SentEvent } from './progress-rules';

const lastSent = new Map<string, SentEvent>();
const listeners = new Listeners<[]>('Transfers');

/** Calls the listener for every progress event. The returned function removes the listener. */
export const onTransferProgress = (listener: () => void): (() => void) => listeners.add(listener);

/** Sends progress to the window, but skips events that come too fast to be read. */
export function broadcastCloudTransferProgress(event: CloudTransferProgressEvent): void {
  listeners.tell();
  if (event.notes) {
    sendToRenderer(IPC_CHANNELS.CLOUD_TRANSFER_PROGRESS, event);
    return;
  }
  const key = `${event.supabaseServerId}:${event.direction}`;
  const at = performance.now();
  if (isSuperfluous(event, lastSent.get(key), at)) return;
  if (FINAL_PHASES.has(event.phase)) lastSent.delete(key);
  else lastSent.set(key, { at, phase: event.phase, done: event.done, percent: event.percent });
  sendToRenderer(IPC_CHANNELS.CLOUD_TRANSFER_PROGRESS, event);
}

/** The shared name of the server, or else its local name. Players know shared worlds as "Razez-Eziv". */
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

/** Shows the current step or the result of a first set-up or a restore. */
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
