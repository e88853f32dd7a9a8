import { FailureError } from '#node/failure';
import type { CloudBackupEntry } from '#shared/types/backend-rows';
import { accountService, withSupabaseRetry } from '../backend';
import { mergeFetchedDataIntoCache } from '../mirror';

/** Keeps the version that the cloud has now, whatever is uploaded later. Answers which one that is. */
export async function nameCloudVersion(cloudServerId: string, name?: string): Promise<number> {
  const client = await accountService();
  const { data } = await withSupabaseRetry(() =>
    client.rpc('create_backup_transaction', { p_server_id: cloudServerId, p_name: name ?? null }),
  );
  const entry = data as CloudBackupEntry | null;
  if (entry?.id) mergeFetchedDataIntoCache('backups', [{ ...entry }]);
  return Date.parse(entry?.timestamp ?? '');
}

const BEFORE = 'Before local changes';

/** Before the copy here replaces this version for everybody. Once is enough, however often that is tried. */
export async function keepCloudVersion(cloudServerId: string, version: number | undefined): Promise<void> {
  const client = await accountService();
  const { data } = await withSupabaseRetry(() =>
    client.from('backups').select('timestamp').match({ server_id: cloudServerId, name: BEFORE }),
  );
  if (data?.some(({ timestamp }) => Date.parse(timestamp) === version)) return;
  const kept = await nameCloudVersion(cloudServerId, BEFORE);
  if (kept !== version) throw new FailureError('cloudVersionNotKept');
}
