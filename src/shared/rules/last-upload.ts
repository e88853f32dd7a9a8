import type { SyncRelation } from '../types/contract/online/shared-worlds';

/** As the backend, a record or the application of another member wrote it. */
type Time = string | number | null | undefined;

/** The time of a last upload. Times close to 1970 stand for "never". */
export function parseMeaningfulLastUploadedMs(value: Time): number | null {
  if (value === undefined || value === null || value === '') return null;
  const ms = Number.isFinite(Number(value)) ? Number(value) : Date.parse(String(value));
  return ms > 1000 ? ms : null;
}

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
