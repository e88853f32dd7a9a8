import { toast } from 'sonner';
import type { CacheSnapshot, CloudBackupEntry } from '#shared/types/backend-rows';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { attempt } from '../../../lib/attempt';
import { host } from '../../../lib/host';
import { t } from '../../../locales/i18n';
import { NOTE_MS } from './cloud-transfers';
import { usernameOf } from './useSharedWorld';

export const DEFAULT_ENTRY_NAME = 'MyCloudBackup';

/** The content of a new backup. */
export interface EntryChoice {
  /** Contains only what was already uploaded. */
  readonly cloudOnly: boolean;
  /** The server is running and continues to write its world. */
  readonly whileRunning: boolean;
}

/** The backups of one world, the newest first. */
export const entriesOf = (
  backups: readonly CloudBackupEntry[],
  cloudServerId: string,
): readonly CloudBackupEntry[] =>
  backups
    .filter(({ server_id }) => server_id === cloudServerId)
    .sort((one, other) => Date.parse(other.timestamp) - Date.parse(one.timestamp));

/** Matches a user id. The id of an unknown user is not shown as a name. */
const USER_ID = /^[\da-f-]{8,}$/i;

/** Older backups store a user id, others a name. Undefined if the creator is unknown. */
export function creatorOf(
  { created_by_username, created_by, user, owner }: CloudBackupEntry,
  snapshot: Pick<CacheSnapshot, 'user' | 'users'>,
): { readonly userId?: string; readonly name: string } | undefined {
  const value = created_by_username || created_by || user || owner;
  const text = value?.trim();
  if (!text) return undefined;
  const isKnown = text === snapshot.user?.id || snapshot.users.some(({ id }) => id === text);
  if (isKnown) {
    const name = usernameOf(text, snapshot).trim();
    return { userId: text, name: name || t('dashboard:multiHost.backups.youLabel') };
  }
  return USER_ID.test(text) ? undefined : { name: text };
}

/** The ids of one shared server: in the backend, and on this computer. */
export interface SharedServerIds {
  readonly cloudServerId: string;
  readonly serverId: string;
}

export async function createBackupEntry(
  { cloudServerId, serverId }: SharedServerIds,
  typed: string,
  { cloudOnly, whileRunning }: EntryChoice,
): Promise<boolean> {
  const name = typed.trim() || DEFAULT_ENTRY_NAME;
  const entry = { server_id: cloudServerId, serverId, name, cloudOnly };
  const isMade = await attempt(t('dashboard:multiHost.toast.failedToCreateBackup'), () =>
    host().ipc.invoke(IPC_CHANNELS.CREATE_BACKUP_ENTRY, entry),
  );
  if (isMade) {
    const note = whileRunning ? t('dashboard:multiHost.toast.backupRunningNote') : '';
    toast.success(t('dashboard:multiHost.toast.backupCreatedTitle'), {
      description: t('dashboard:multiHost.toast.backupCreatedDesc', { name }) + note,
    });
  }
  return isMade;
}

/** Resolves when the backup is restored, and the server runs again if it did before. */
export function restoreBackupEntry(
  { cloudServerId, serverId }: SharedServerIds,
  { timestamp, name }: CloudBackupEntry,
  fullRestore: boolean,
): Promise<boolean> {
  const entry = { server_id: cloudServerId, serverId, backup_time: timestamp, fullRestore };
  return attempt(t('dashboard:multiHost.toast.failedToRestore'), async () => {
    const answer = await host().ipc.invoke(IPC_CHANNELS.RESTORE_BACKUP_ENTRY, entry);
    if (answer.success) {
      const folder = answer.preRestoreSafetyPath;
      toast.success(t('dashboard:multiHost.toast.restoredTitle', { name }), {
        description: folder && t('dashboard:multiHost.toast.restoredDesc', { folder }),
        duration: NOTE_MS,
      });
    }
    return answer;
  });
}

export async function deleteBackupEntry({
  id,
  server_id,
  timestamp,
  name,
}: CloudBackupEntry): Promise<boolean> {
  const isGone = await attempt(t('dashboard:multiHost.toast.failedToDelete'), () =>
    host().ipc.invoke(IPC_CHANNELS.DELETE_BACKUP_ENTRY, { id, server_id, timestamp }),
  );
  if (isGone) {
    toast.success(t('dashboard:multiHost.toast.deletedTitle'), {
      description: t('dashboard:multiHost.toast.deletedDesc', { name }),
    });
  }
  return isGone;
}
