import { messageOf } from '#node/errors';
import { refusalOf } from '#node/failure';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { handle, sendToWindow } from '../../../channels';
import { WindowSubscriptions } from '../live';
import { backupsOf } from './archives';

const subscribers = new WindowSubscriptions();

/** Tells those who follow the backups of a server what lies there now. Never fails: they keep the list that they have. */
export async function tellBackups(serverId: string): Promise<void> {
  if ([...subscribers.windows(serverId)].length === 0) return;
  try {
    const backups = await backupsOf(serverId);
    for (const window of subscribers.windows(serverId)) {
      sendToWindow(window, IPC_CHANNELS.BACKUPS_UPDATED, { serverId, backups });
    }
  } catch (error) {
    console.error('[BackupsHub] hydrate failed:', messageOf(error));
  }
}

export function registerBackupsSubscriptionHandlers(): void {
  handle(IPC_CHANNELS.SUBSCRIBE_BACKUPS, async ({ window }, serverId) => {
    if (!serverId) return { success: false, error: 'Missing serverId' };
    subscribers.add(serverId, window);
    try {
      const backups = await backupsOf(serverId);
      sendToWindow(window, IPC_CHANNELS.BACKUPS_UPDATED, { serverId, backups });
      return { success: true };
    } catch (error) {
      console.error('[BackupsHub] hydrate failed:', messageOf(error));
      return refusalOf(error); // no list is not an empty one
    }
  });
  handle(IPC_CHANNELS.UNSUBSCRIBE_BACKUPS, ({ window }, serverId) => {
    if (!serverId) return { success: false, error: 'Missing serverId' };
    subscribers.remove(serverId, window);
    return { success: true };
  });
}
