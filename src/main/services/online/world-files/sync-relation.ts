import type { SyncRelation } from '#shared/types/contract/online/shared-worlds';
import { parseMeaningfulLastUploadedMs } from './cloud-world';

type Time = string | number | null | undefined;

/**
 * How the copy here stands to the one in the cloud, by the times of the last upload that each knows. "local_ahead" only
 * says that the cloud was set back: whoever acts on it fetches that older version, and never uploads over it.
 */
export function resolveMultihostSyncRelation(local: Time, remote: Time): SyncRelation {
  const [here, there] = [local, remote].map(parseMeaningfulLastUploadedMs);
  if (typeof there !== 'number') return 'no_cloud_upload';
  if (here === there) return 'synced';
  return typeof here !== 'number' || here < there ? 'cloud_ahead' : 'local_ahead';
}
