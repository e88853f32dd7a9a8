import { isAbort } from '#node/cancellation';
import { FailureError, failureOf } from '#node/failure';
import type { ServerEnd } from '#shared/types/contract/servers/live';
import type { StartResult } from '#shared/types/contract/servers/running';
import type { PlainResult } from '#shared/types/result';
import type { Run } from './run';
import { fileStartFailure } from './start-failure';

/** The answer of a request that failed. */
export function refusal(error: unknown): PlainResult & { readonly success: false } {
  const { message } = error instanceof Error ? error : new Error(String(error));
  return { success: false, error: message, failure: failureOf(error) };
}

const isCancelled = ({ isStopWanted, failure }: Run) => isAbort(failure) || (isStopWanted && !failure);

/** What is kept of a run: how it ended, and why. */
export function endOf(run: Run): ServerEnd {
  const { failure, isStopWanted, wasOnline } = run;
  const at = Date.now();
  if (isStopWanted || isCancelled(run) || (wasOnline && !failure)) return { how: 'stopped', at };
  return { how: wasOnline ? 'crashed' : 'failed', at, failure: failureOf(failure) };
}

/** What those hear who still wait for a run to be ready for players. */
export function answerOfEnded(run: Run): StartResult {
  if (isCancelled(run)) return refusal(new FailureError('startCancelled'));
  const { failure, serverId } = run;
  const correlationId = failure instanceof FailureError ? fileStartFailure(serverId, failure) : undefined;
  return { ...refusal(failure), ...(correlationId && { correlationId }) };
}
