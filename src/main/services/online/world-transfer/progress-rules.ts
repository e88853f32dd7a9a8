/*
 * Decides which progress events the window can do without, and turns counts of files and bytes
 * into whole percentages of at most 100. It keeps no state: the caller remembers the last event it
 * sent for a transfer and passes it in with the current time.
 */
import type { CloudTransferProgressEvent } from '#shared/types/contract/online/shared-worlds';

const PAUSE_MS = 400;
const STEP_PERCENT = 5;

export type SentEvent = Pick<CloudTransferProgressEvent, 'phase' | 'done' | 'percent'> & {
  readonly at: number;
};

const PHASES_WITHOUT_COUNT = new Set<CloudTransferProgressEvent['phase']>(['starting', 'setup']);
export const FINAL_PHASES = new Set<CloudTransferProgressEvent['phase']>(['complete', 'failed', 'cancelled']);

/** Whether to skip an event, because the window got a similar one of the same transfer a moment ago. */
export function isSuperfluous(
  { phase, done, percent }: Pick<CloudTransferProgressEvent, 'phase' | 'done' | 'percent'>,
  last: SentEvent | undefined,
  now: number,
): boolean {
  if (PHASES_WITHOUT_COUNT.has(phase) || FINAL_PHASES.has(phase)) return false;
  // `last` is the event last sent, not the last one skipped, so small steps add up: after 10, the
  // events at 12 and 14 are dropped and 15 goes out.
  if (!last || now - last.at >= PAUSE_MS || last.phase !== phase) return false;
  if (percent === undefined) return done === last.done;
  // Without an earlier percentage, 3 is dropped and 4 goes out. A step back is dropped too, until
  // the pause is over.
  return percent < 100 && percent - (last.percent ?? -1) < STEP_PERCENT;
}

export function cloudTransferFilePercent(done: number, total: number): number | undefined {
  if (!Number.isFinite(total) || total <= 0) return undefined;
  return Math.min(100, Math.round((Math.max(0, Math.floor(done)) / total) * 100));
}

/** The download of an archive with several files. */
export interface ArchiveProgress {
  readonly fileCount: number;
  readonly received: number;
  /** 0 while it is unknown. */
  readonly totalBytes: number;
}

export function cloudTransferDownloadPercent({
  totalFiles,
  filesComplete,
  zipBatches,
}: {
  readonly totalFiles: number;
  readonly filesComplete: number;
  readonly zipBatches: readonly ArchiveProgress[];
}): number {
  // Each archive adds the received share of its files: 4 complete files and half of an archive of
  // 5 make 6.5, which is 65 percent of 10.
  const arrived = zipBatches.reduce(
    (sum, { fileCount, received, totalBytes }) =>
      totalBytes > 0 ? sum + (fileCount * Math.min(received, totalBytes)) / totalBytes : sum,
    Math.max(0, filesComplete),
  );
  return totalFiles > 0 ? Math.min(100, Math.round((arrived / totalFiles) * 100)) : 0;
}
