import { FailureError } from '#node/failure';
import { parseMultihostPrepareMetadata } from '#shared/rules/prepare-metadata';
import type { CloudBackupEntry } from '#shared/types/backend-rows';
import { requireBackendClient, withSupabaseRetry } from '../backend';
import { mergeFetchedDataIntoCache } from '../mirror';
import { setMetadataValue } from '../shared-settings';
import { fetchCloudVersion, type SharedWorld } from '../world-transfer';

/** Saves the current cloud version as a backup and returns its time. */
export async function nameCloudVersion(cloudServerId: string, name?: string): Promise<number> {
  const client = await requireBackendClient();
  const read = () => client.from('backups').select().eq('server_id', cloudServerId);
  const { data: before } = await withSupabaseRetry(read);
  const known = new Set(before?.map(({ id }) => id));
  let attempts = 0;
  const attempt = async (): Promise<{ readonly data: unknown }> => {
    // An earlier attempt may have created the backup although its answer was lost.
    const found = attempts++ > 0 ? await read() : undefined;
    const made = found?.data?.find((entry) => !known.has(entry.id) && entry.name === (name ?? null));
    if (found?.error || made) return { ...found, data: made };
    return client.rpc('create_backup_transaction', { p_server_id: cloudServerId, p_name: name ?? null });
  };
  const entry = (await withSupabaseRetry(attempt)).data as CloudBackupEntry | null;
  if (entry?.id) mergeFetchedDataIntoCache('backups', [{ ...entry }]);
  return Date.parse(entry?.timestamp ?? '');
}

async function keptVersions(cloudServerId: string): Promise<readonly number[]> {
  const client = await requireBackendClient();
  const { data } = await withSupabaseRetry(() =>
    client.from('backups').select('timestamp').eq('server_id', cloudServerId),
  );
  return data?.map(({ timestamp }) => Date.parse(timestamp)) ?? [];
}

/** Makes sure that a backup of this version exists before it is replaced for all members. */
export async function keepCloudVersion(
  cloudServerId: string,
  version: number | undefined,
  name = 'Before local changes',
): Promise<void> {
  if ((await keptVersions(cloudServerId)).some((one) => one === version)) return;
  const kept = await nameCloudVersion(cloudServerId, name);
  if (kept !== version) throw new FailureError('cloudVersionNotKept');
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
  if ((await keptVersions(cloudServerId)).some((one) => one >= version)) return;
  if (await isVersionAbandoned(cloudServerId, version)) return;
  await note.update(({ version: _version, files: _files, known: _known, ...stored }) => stored);
}
