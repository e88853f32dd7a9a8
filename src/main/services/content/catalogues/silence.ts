import { codeOf } from '#node/errors';
import { FailureError, knownFailureOf } from '#node/failure';

/** Names whoever could not be reached: the system itself only tells a code and a number. */
export const namingSilent = (service: string, error: unknown): unknown =>
  knownFailureOf(error) || !codeOf(error)
    ? error
    : new FailureError('serviceSilent', { service }, { cause: error });
