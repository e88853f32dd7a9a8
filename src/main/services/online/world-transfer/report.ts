/*
 * Wraps a transfer so that the window hears how it goes and ends. The work receives a callback
 * that broadcasts each step, and the wrapper adds the start and the end unless the caller sends
 * those events itself. The counts told last are remembered, so that the closing event can repeat
 * them. The result or the error of the work is passed on to the caller.
 */
import { isAbort, throwIfAborted } from '#node/cancellation';
import { messageOf } from '#node/errors';
import { failureOf } from '#node/failure';
import type { CloudTransferProgressEvent } from '#shared/types/contract/online/shared-worlds';
import { broadcastCloudTransferProgress, resolveCloudTransferServerName } from './progress';
import type { SharedWorld } from './shared-world';

type Phase = CloudTransferProgressEvent['phase'];

export type Tell = (phase: Phase, done: number, total: number, percent?: number) => void;

/** Which events a caller sends itself: the end of a success, or everything but the progress. */
export type OwnEvents = 'none' | 'complete' | 'allButProgress';

/** Does a transfer, and tells the window how it goes and how it ends. */
export async function reported<Result>(
  { serverId, cloudServerId }: SharedWorld,
  direction: CloudTransferProgressEvent['direction'],
  { signal, ownEvents = 'none' }: { readonly signal: AbortSignal; readonly ownEvents?: OwnEvents },
  work: (tell: Tell) => Promise<Result>,
): Promise<Result> {
  // A signal aborted before this line, or a server name that cannot be resolved below, throws
  // without any event, because the `try` starts later.
  throwIfAborted(signal);
  const base = {
    direction,
    supabaseServerId: cloudServerId,
    localServerId: serverId,
    serverName: await resolveCloudTransferServerName(cloudServerId, serverId),
  };
  let counts = { done: 0, total: 0 };
  const tell: Tell = (phase, done, total, percent) => {
    counts = { done, total };
    broadcastCloudTransferProgress({ ...base, ...counts, phase, percent });
  };
  if (ownEvents !== 'allButProgress') tell('starting', 0, 0);
  try {
    const result = await work(tell);
    // Takes the last total for both counts: after 4 of 5, this tells 5 of 5 and 100 percent. A
    // total of 0 gives no percentage.
    if (ownEvents === 'none') tell('complete', counts.total, counts.total, counts.total ? 100 : undefined);
    return result;
  } catch (error) {
    if (ownEvents !== 'allButProgress') {
      // Once the signal is aborted, any error counts as a cancellation, whatever the work threw on
      // its way out.
      const isCancelled = signal.aborted || isAbort(error);
      const end = isCancelled
        ? { phase: 'cancelled' as const }
        : { phase: 'failed' as const, error: messageOf(error), failure: failureOf(error) };
      broadcastCloudTransferProgress({ ...base, ...counts, ...end });
    }
    throw error;
  }
}
