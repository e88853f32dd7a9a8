import { FailureError } from '#node/failure';
import { readAllPages, requireBackendClient, withSupabaseRetry } from '../backend';
import {
  type CloudFileRow,
  type CloudWorld,
  cloudWorldSteps,
  readCloudWorld,
  runInSteps,
} from '../world-files';

/** A member who uploads continuously must not keep this loop running for ever. */
const MAX_READS = 5;

/**
 * The rows of all versions of all files in the cloud. With `failed_to_delete`, a version is deleted although the storage
 * still has its object.
 */
async function fetchRemoteFileIndex(cloudServerId: string): Promise<readonly CloudFileRow[]> {
  const client = await requireBackendClient();
  return readAllPages<CloudFileRow>((from, to) =>
    client
      .from('files')
      .select('file_name,last_uploaded,size')
      .eq('server_id', cloudServerId)
      .is('deleted_at', null)
      .eq('failed_to_delete', false)
      .order('file_name')
      .order('last_uploaded')
      .range(from, to),
  );
}

async function fetchLastUploaded(cloudServerId: string): Promise<string | null> {
  const client = await requireBackendClient();
  const { data } = await withSupabaseRetry(() =>
    client.from('multihost_servers').select('last_uploaded').eq('id', cloudServerId).maybeSingle(),
  );
  if (!data) throw new FailureError('sharedServerNotFound');
  return (data as { readonly last_uploaded: string | null }).last_uploaded;
}

/**
 * The cloud's current version, undefined before the first upload. The newest file counts too, because a late repeat of an
 * old batch can set back the time in the server's own row.
 */
export async function fetchCloudVersion(cloudServerId: string): Promise<number | undefined> {
  const client = await requireBackendClient();
  const newest = () =>
    client
      .from('files')
      .select('file_name,last_uploaded')
      .eq('server_id', cloudServerId)
      .is('deleted_at', null)
      .eq('failed_to_delete', false)
      .order('last_uploaded', { ascending: false })
      .limit(1);
  const [{ data }, lastUploaded] = await Promise.all([
    withSupabaseRetry(newest),
    fetchLastUploaded(cloudServerId),
  ]);
  return readCloudWorld((data ?? []) as readonly CloudFileRow[], lastUploaded).version;
}

/**
 * Reads the files in the cloud, and reads them again when an upload finishes meanwhile: a file that moves from one page to
 * another would count as deleted.
 */
export async function fetchCloudWorld(cloudServerId: string): Promise<CloudWorld> {
  let before = await fetchLastUploaded(cloudServerId);
  for (let reading = 1; reading <= MAX_READS; reading++) {
    const rows = await fetchRemoteFileIndex(cloudServerId);
    const after = await fetchLastUploaded(cloudServerId);
    if (after === before) return runInSteps(cloudWorldSteps(rows, after));
    before = after;
  }
  throw new FailureError('cloudKeepsChanging');
}

/** The times of the batches that the storage keeps as one archive. */
export async function fetchDeltaZipBatchTimestampsMs(cloudServerId: string): Promise<ReadonlySet<number>> {
  const client = await requireBackendClient();
  const rows = await readAllPages<{ readonly last_uploaded: string }>((from, to) =>
    client
      .from('multihost_storage_blobs')
      .select('last_uploaded')
      .eq('server_id', cloudServerId)
      .eq('object_kind', 'delta_zip')
      .order('last_uploaded')
      .range(from, to),
  );
  return new Set(rows.map(({ last_uploaded }) => Date.parse(last_uploaded)).filter(Number.isFinite));
}
