import type { SyncRelation } from '../types/contract/online/shared-worlds';

/** A time from the backend, a record, or another member's application. */
type Time = string | number | null | undefined;

/** The time of the last upload. Times close to 1970 mean "never". */
export function parseMeaningfulLastUploadedMs(value: Time): number | null {
  if (value === undefined || value === null || value === '') return null;
  const ms = Number.isFinite(Number(value)) ? Number(value) : Date.parse(String(value));
  return ms > 1000 ? ms : null;
}

/**
 * Compares the local copy with the one in the cloud by the times of their last uploads. "local_ahead" means that the
 * cloud was reset to an older version: the application then downloads that version and never overwrites it.
 */
export function resolveMultihostSyncRelation(local: Time, remote: Time): SyncRelation {
  const [here, there] = [local, remote].map(parseMeaningfulLastUploadedMs);
  if (typeof there !== 'number') return 'no_cloud_upload';
  if (here === there) return 'synced';
  return typeof here !== 'number' || here < there ? 'cloud_ahead' : 'local_ahead';
}
