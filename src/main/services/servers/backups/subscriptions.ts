import { messageOf } from '#node/errors';
import { refusalOf } from '#node/failure';
import type { BackupInfo } from '#shared/types/control/backups';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { handle, sendToWindow } from '../../../channels';
import { onServerListChange } from '../list';
import { WindowSubscriptions } from '../live';
import { backupsFolderOf, backupsOf, findServerWithFolder } from './archives';

const subscribers = new WindowSubscriptions();

/** The backup folder of each server at the last read. */
const places = new Map<string, string>();

async function readBackups(serverId: string): Promise<readonly BackupInfo[]> {
  places.set(serverId, backupsFolderOf(await findServerWithFolder(serverId)));
  return backupsOf(serverId);
}

/**
 * Sends the current backups of a server to subscribed windows. Never throws; after an error, windows keep their list.
 */
export async function sendBackups(serverId: string): Promise<void> {
  if ([...subscribers.windows(serverId)].length === 0) return;
  try {
    const backups = await readBackups(serverId);
    for (const window of subscribers.windows(serverId)) {
      sendToWindow(window, IPC_CHANNELS.BACKUPS_UPDATED, { serverId, backups });
    }
  } catch (error) {
    console.error('[BackupsHub] hydrate failed:', messageOf(error));
  }
}

/** Sends the backups again when their folder changes. */
function followMoves(): void {
  onServerListChange((servers) => {
    for (const server of servers) {
      const place = places.get(server.id);
      if (place !== undefined && place !== backupsFolderOf(server)) void sendBackups(server.id);
    }
  });
}

export function registerBackupsSubscriptionHandlers(): void {
  followMoves();
  handle(IPC_CHANNELS.SUBSCRIBE_BACKUPS, async ({ window }, serverId) => {
    if (!serverId) return { success: false, error: 'Missing serverId' };
    subscribers.add(serverId, window);
    try {
      const backups = await readBackups(serverId);
      sendToWindow(window, IPC_CHANNELS.BACKUPS_UPDATED, { serverId, backups });
      return { success: true };
    } catch (error) {
      console.error('[BackupsHub] subscribe failed:', messageOf(error));
      return refusalOf(error); // the window must not show an empty list after an error
    }
  });
  handle(IPC_CHANNELS.UNSUBSCRIBE_BACKUPS, ({ window }, serverId) => {
    if (!serverId) return { success: false, error: 'Missing serverId' };
    subscribers.remove(serverId, window);
    return { success: true };
  });
}
