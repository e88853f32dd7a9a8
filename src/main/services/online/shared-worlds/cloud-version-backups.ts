import { FailureError } from '#node/failure';
import { parseMultihostPrepareMetadata } from '#shared/rules/prepare-metadata';
import type { CloudBackupEntry } from '#shared/types/backend-rows';
import { requireBackendClient, withSupabaseRetry } from '../backend';
import { mergeFetchedDataIntoCache } from '../mirror';
import { setMetadataValue } from '../shared-settings';
import { fetchCloudVersion, type SharedWorld } from '../world-transfer';

/** Saves the current cloud version as a backup and returns its time. */
export async function backUpCloudVersion(cloudServerId: string, name?: string): Promise<number> {
  const client = await requireBackendClient();
  const read = () => client.from('backups').select().eq('server_id', cloudServerId);
  const { data: before } = await withSupabaseRetry(read);
  const earlierBackups = new Set(before?.map(({ id }) => id));
  let attempts = 0;
  const attempt = async (): Promise<{ readonly data: unknown }> => {
    // An earlier attempt may have created the backup although its answer was lost.
    const list = attempts++ > 0 ? await read() : undefined;
    const created = list?.data?.find(
      (backup) => !earlierBackups.has(backup.id) && backup.name === (name ?? null),
    );
    if (list?.error || created) return { ...list, data: created };
    return client.rpc('create_backup_transaction', { p_server_id: cloudServerId, p_name: name ?? null });
  };
  const backup = (await withSupabaseRetry(attempt)).data as CloudBackupEntry | null;
  if (backup?.id) mergeFetchedDataIntoCache('backups', [{ ...backup }]);
  return Date.parse(backup?.timestamp ?? '');
}

/** The times of the cloud versions that have a backup. */
async function backedUpVersions(cloudServerId: string): Promise<readonly number[]> {
  const client = await requireBackendClient();
  const { data } = await withSupabaseRetry(() =>
    client.from('backups').select('timestamp').eq('server_id', cloudServerId),
  );
  return data?.map(({ timestamp }) => Date.parse(timestamp)) ?? [];
}

/** Makes sure that a backup of this version exists before it is replaced for all members. */
export async function ensureCloudVersionBackup(
  cloudServerId: string,
  version: number | undefined,
  name = 'Before local changes',
): Promise<void> {
  if ((await backedUpVersions(cloudServerId)).some((backup) => backup === version)) return;
  const backedUp = await backUpCloudVersion(cloudServerId, name);
  if (backedUp !== version) throw new FailureError('cloudVersionNotKept');
}

/** Metadata key: versions up to this time that a restore has undone are not offered to members again. */
const ABANDONED_VERSION = 'given_up_version';

/**
 * Called before a backup is deleted. If a restore had undone its version, members are no longer asked about that
 * version.
 */
export async function recordAbandonedVersion(cloudServerId: string, timestamp: string): Promise<void> {
  const current = await fetchCloudVersion(cloudServerId);
  if (current !== undefined && Date.parse(timestamp) > current) {
    await setMetadataValue(cloudServerId, ABANDONED_VERSION, timestamp);
  }
}

async function isVersionAbandoned(cloudServerId: string, version: number): Promise<boolean> {
  const client = await requireBackendClient();
  const { data } = await withSupabaseRetry(() =>
    client.from('multihost_servers').select('metadata').eq('id', cloudServerId).maybeSingle(),
  );
  return Date.parse(String(parseMultihostPrepareMetadata(data?.metadata).get(ABANDONED_VERSION))) >= version;
}

/**
 * A restore saves the replaced version as a backup. If the cloud is older than this copy and no such backup exists, a
 * late request has undone newer changes, and this copy is treated as never uploaded.
 */
export async function forgetUndoneVersion(
  { cloudServerId, note }: SharedWorld,
  cloud: number | undefined,
): Promise<void> {
  const { version } = await note.read();
  if (version === undefined || cloud === undefined || cloud >= version) return;
  if ((await backedUpVersions(cloudServerId)).some((backup) => backup >= version)) return;
  if (await isVersionAbandoned(cloudServerId, version)) return;
  await note.update(({ version: _version, files: _files, known: _known, ...stored }) => stored);
}
