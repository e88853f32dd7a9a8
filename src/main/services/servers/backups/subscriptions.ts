import { messageOf } from '#node/errors';
import type { BackupInfo } from '#shared/types/control/backups';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { handle, sendToWindow } from '../../../channels';
import { WindowSubscriptions } from '../live';
import { backupsOf } from './archives';

const subscribers = new WindowSubscriptions();

const look = (serverId: string): Promise<readonly BackupInfo[]> =>
  backupsOf(serverId).catch((error) => {
    console.error('[BackupsHub] hydrate failed:', messageOf(error));
    return [];
  });

/** Tells those who follow the backups of a server what lies there now. Never fails. */
export async function tellBackups(serverId: string): Promise<void> {
  if ([...subscribers.windows(serverId)].length === 0) return;
  const backups = await look(serverId);
  for (const window of subscribers.windows(serverId)) {
    sendToWindow(window, IPC_CHANNELS.BACKUPS_UPDATED, { serverId, backups });
  }
}

export function registerBackupsSubscriptionHandlers(): void {
  handle(IPC_CHANNELS.SUBSCRIBE_BACKUPS, async ({ window }, serverId) => {
    if (!serverId) return { success: false, error: 'Missing serverId' };
    subscribers.add(serverId, window);
    sendToWindow(window, IPC_CHANNELS.BACKUPS_UPDATED, { serverId, backups: await look(serverId) });
    return { success: true };
  });
  handle(IPC_CHANNELS.UNSUBSCRIBE_BACKUPS, ({ window }, serverId) => {
    if (!serverId) return { success: false, error: 'Missing serverId' };
    subscribers.remove(serverId, window);
    return { success: true };
  });
}
