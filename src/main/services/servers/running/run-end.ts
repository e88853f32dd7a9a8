import { isAbort } from '#node/cancellation';
import { FailureError, failureOf } from '#node/failure';
import type { ServerEnd } from '#shared/types/contract/servers/live';
import type { StartResult } from '#shared/types/contract/servers/running';
import type { PlainResult } from '#shared/types/result';
import type { Run } from './run';
import { recordStartFailure } from './start-failure';

/** The failed result that the window receives for an error. */
export function refusal(error: unknown): PlainResult & { readonly success: false } {
  const { message } = error instanceof Error ? error : new Error(String(error));
  return { success: false, error: message, failure: failureOf(error) };
}

const isCancelled = ({ isStopWanted, failure }: Run) => isAbort(failure) || (isStopWanted && !failure);

/** How and why a run ended, as stored and shown to the user. */
export function runOutcome(run: Run): ServerEnd {
  const { failure, isStopWanted, wasOnline } = run;
  const at = Date.now();
  if (isStopWanted || isCancelled(run) || (wasOnline && !failure)) return { how: 'stopped', at };
  return { how: wasOnline ? 'crashed' : 'failed', at, failure: failureOf(failure) };
}

/** The start result for callers that still wait when the run has ended. */
export function startResultOfEndedRun(run: Run): StartResult {
  if (isCancelled(run)) return refusal(new FailureError('startCancelled'));
  const { failure, serverId } = run;
  const correlationId = failure instanceof FailureError ? recordStartFailure(serverId, failure) : undefined;
  return { ...refusal(failure), ...(correlationId && { correlationId }) };
}
