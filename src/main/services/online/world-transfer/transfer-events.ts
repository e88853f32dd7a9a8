/*
 * Wraps a transfer so that the window hears of its start, its progress and its end. The work
 * receives a callback, and each call broadcasts one event and stores its counts. The closing event
 * reuses the stored counts, so a failure or cancellation still shows how far the transfer got. An
 * error is thrown on to the caller in every case.
 */
import { isAbort, throwIfAborted } from '#node/cancellation';
import { messageOf } from '#node/errors';
import { failureOf } from '#node/failure';
import type { CloudTransferProgressEvent } from '#shared/types/contract/online/shared-worlds';
import { broadcastCloudTransferProgress, resolveCloudTransferServerName } from './progress';
import type { SharedWorld } from './shared-world';

type Phase = CloudTransferProgressEvent['phase'];

export type ReportProgress = (phase: Phase, done: number, total: number, percent?: number) => void;

/** Which events the caller sends itself: none, the successful end, or everything except the progress. */
export type OwnEvents = 'none' | 'complete' | 'allButProgress';

/** Runs a transfer, and sends its start, progress and end to the window. */
export async function withTransferEvents<Result>(
  { serverId, cloudServerId }: SharedWorld,
  direction: CloudTransferProgressEvent['direction'],
  { signal, ownEvents = 'none' }: { readonly signal: AbortSignal; readonly ownEvents?: OwnEvents },
  work: (reportProgress: ReportProgress) => Promise<Result>,
): Promise<Result> {
  // A transfer cancelled before this point throws without any event, because its start was not
  // announced yet.
  throwIfAborted(signal);
  const base = {
    direction,
    supabaseServerId: cloudServerId,
    localServerId: serverId,
    serverName: await resolveCloudTransferServerName(cloudServerId, serverId),
  };
  let counts = { done: 0, total: 0 };
  const reportProgress: ReportProgress = (phase, done, total, percent) => {
    counts = { done, total };
    broadcastCloudTransferProgress({ ...base, ...counts, phase, percent });
  };
  if (ownEvents !== 'allButProgress') reportProgress('starting', 0, 0);
  try {
    const result = await work(reportProgress);
    // Work that never reports a count, such as an upload without changes, ends with 0 of 0 and no
    // percentage.
    if (ownEvents === 'none')
      reportProgress('complete', counts.total, counts.total, counts.total ? 100 : undefined);
    return result;
  } catch (error) {
    if (ownEvents !== 'allButProgress') {
      // Once the signal is aborted, whatever error the work throws counts as a cancellation.
      const isCancelled = signal.aborted || isAbort(error);
      const end = isCancelled
        ? { phase: 'cancelled' as const }
        : { phase: 'failed' as const, error: messageOf(error), failure: failureOf(error) };
      broadcastCloudTransferProgress({ ...base, ...counts, ...end });
    }
    throw error;
  }
}
