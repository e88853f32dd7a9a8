import { FailureError } from '#node/failure';
import { parseMultihostPrepareMetadata } from '#shared/rules/prepare-metadata';
import type { CloudBackupEntry } from '#shared/types/backend-rows';
import { accountService, withSupabaseRetry } from '../backend';
import { mergeFetchedDataIntoCache } from '../mirror';
import { noteInMetadata } from '../shared-settings';
import { fetchCloudVersion, type SharedWorld } from '../world-transfer';

/** Keeps the version that the cloud has now, whatever is uploaded later. Answers which one that is. */
export async function nameCloudVersion(cloudServerId: string, name?: string): Promise<number> {
  const client = await accountService();
  const read = () => client.from('backups').select().eq('server_id', cloudServerId);
  const { data: before } = await withSupabaseRetry(read);
  const known = new Set(before?.map(({ id }) => id));
  let attempts = 0;
  const attempt = async (): Promise<{ readonly data: unknown }> => {
    // An earlier one whose answer is lost may have made the entry all the same.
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
  const client = await accountService();
  const { data } = await withSupabaseRetry(() =>
    client.from('backups').select('timestamp').eq('server_id', cloudServerId),
  );
  return data?.map(({ timestamp }) => Date.parse(timestamp)) ?? [];
}

/** Before something else takes the place of this version for everybody. One entry is enough, whoever has made it. */
export async function keepCloudVersion(
  cloudServerId: string,
  version: number | undefined,
  name = 'Before local changes',
): Promise<void> {
  if ((await keptVersions(cloudServerId)).some((one) => one === version)) return;
  const kept = await nameCloudVersion(cloudServerId, name);
  if (kept !== version) throw new FailureError('cloudVersionNotKept');
}

/** Up to which version nobody wants the ones that a restore has undone. */
const GIVEN_UP = 'given_up_version';

/** A backup is about to be deleted. Of a version that a restore has undone, nobody is to be asked about it any more. */
export async function noteGivenUp(cloudServerId: string, timestamp: string): Promise<void> {
  const current = await fetchCloudVersion(cloudServerId);
  if (current !== undefined && Date.parse(timestamp) > current) {
    await noteInMetadata(cloudServerId, GIVEN_UP, timestamp);
  }
}

async function isGivenUp(cloudServerId: string, version: number): Promise<boolean> {
  const client = await accountService();
  const { data } = await withSupabaseRetry(() =>
    client.from('multihost_servers').select('metadata').eq('id', cloudServerId).maybeSingle(),
  );
  return Date.parse(String(parseMultihostPrepareMetadata(data?.metadata).get(GIVEN_UP))) >= version;
}

/**
 * A restore keeps the version that gives way. When the cloud has gone back behind the one of this copy and no backup holds
 * it, a request has arrived late, and has undone what was played since: then the copy here counts as never sent.
 */
export async function noticeUndone(
  { cloudServerId, note }: SharedWorld,
  cloud: number | undefined,
): Promise<void> {
  const { version } = await note.read();
  if (version === undefined || cloud === undefined || cloud >= version) return;
  if ((await keptVersions(cloudServerId)).some((one) => one >= version)) return;
  if (await isGivenUp(cloudServerId, version)) return;
  await note.update(({ version: _version, files: _files, known: _known, ...stored }) => stored);
}
