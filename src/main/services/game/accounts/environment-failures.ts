import { codeOf, isDiskFull } from '#node/errors';
import { FailureError } from '#node/failure';

/** Whether the answer was a page instead of JSON, or came from a server with a wrong certificate. */
const isUnexpectedAnswer = (error: Error): boolean =>
  error.cause instanceof SyntaxError || /CERT|SELF_SIGNED|UNABLE_TO_VERIFY/.test(codeOf(error) ?? '');

/** A full disk or a network with a login page, found anywhere in the causes of an error. */
export function environmentFailureOf(error: unknown): FailureError | undefined {
  for (let cause = error; cause instanceof Error; cause = cause.cause) {
    if (isDiskFull(cause)) {
      return new FailureError('diskFull', undefined, { cause: error });
    }
    if (isUnexpectedAnswer(cause)) return new FailureError('networkInTheWay', undefined, { cause: error });
  }
  return undefined;
}
