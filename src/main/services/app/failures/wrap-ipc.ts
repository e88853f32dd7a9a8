import { isAbort } from '#node/cancellation';
import { messageOf } from '#node/errors';
import { knownFailureOf } from '#node/failure';
import type { RequestAnswer, RequestArgs, RequestChannel } from '#shared/types/core/ipc-contract';
import { type AppError, failure, type Result } from '#shared/types/result';
import { type ChannelEvent, handle } from '../../../channels';
import { plainData } from '../redaction';
import type { ErrorTrackingService } from './error-tracking';

export const GenericError = { GENERIC_ERROR: 'GENERIC_ERROR' } as const;

/** The requests that are answered with a value or an `AppError`. */
type ResultChannel = {
  [Channel in RequestChannel]: RequestAnswer<Channel> extends Result<unknown> ? Channel : never;
}[RequestChannel];

async function outcomeOf(
  channel: string,
  run: () => Result<unknown> | Promise<Result<unknown>>,
): Promise<Result<unknown>> {
  try {
    return await run();
  } catch (thrown) {
    return failure({
      type: GenericError.GENERIC_ERROR,
      message: `Unexpected error in ${channel}: ${messageOf(thrown)}`,
      userMessage: 'An unexpected error occurred. Please try again.',
      failure: knownFailureOf(thrown),
      context: { phase: 'RUNTIME' },
      retryable: true,
      cause: thrown,
    });
  }
}

/** Causes and details can hold any value, so only what JSON can carry is sent to the window. */
const forWindow = (error: AppError): AppError => ({
  ...error,
  context: plainData(error.context) as AppError['context'],
  cause: plainData(error.cause),
});

/**
 * Creates the function that registers these handlers. The window always gets an answer, and each failure is
 * recorded before that.
 */
export const wrapIpcWith =
  (errorTracker: ErrorTrackingService) =>
  <Channel extends ResultChannel>(
    channel: Channel,
    handler: (
      event: ChannelEvent,
      ...args: RequestArgs<Channel>
    ) => RequestAnswer<Channel> | Promise<RequestAnswer<Channel>>,
  ): void => {
    handle(channel, async (event, ...args) => {
      const outcome = await outcomeOf(channel, () => handler(event, ...args) as Promise<Result<unknown>>);
      if (outcome.success) return outcome as RequestAnswer<Channel>;
      // An operation that the user cancelled did not fail.
      if (!isAbort(outcome.error.cause)) {
        await errorTracker
          .capture(outcome.error)
          .catch((error: unknown) =>
            console.error('[Failures] Could not record a failure:', messageOf(error)),
          );
      }
      return failure(forWindow(outcome.error)) as RequestAnswer<Channel>;
    });
  };
