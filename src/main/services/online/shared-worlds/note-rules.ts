import type { WorldNote } from '../world-files';

/** Returns true while the other members wait for the first upload of this copy. */
export const isFirstUploadDue = ({ isFirst, version }: WorldNote): boolean =>
  isFirst === true && version === undefined;

/**
 * How long after a lost answer the backend may still delete the world. Anything that members play before that would
 * be lost.
 */
export const LATE_DELETION_MS = 10 * 60_000;

/** Returns true while the cloud may still delete the world, because the answer to that request was lost. */
export const isDeletionUnanswered = ({ endAskedAt = 0 }: WorldNote): boolean =>
  Math.abs(Date.now() - endAskedAt) < LATE_DELETION_MS;
