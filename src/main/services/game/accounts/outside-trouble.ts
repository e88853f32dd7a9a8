import { codeOf, isDiskFull } from '#node/errors';
import { FailureError } from '#node/failure';

/** `requestJson` has got a page instead of data, or somebody without the right certificate has answered. */
const isForeignAnswer = (error: Error): boolean =>
  error.cause instanceof SyntaxError || /CERT|SELF_SIGNED|UNABLE_TO_VERIFY/.test(codeOf(error) ?? '');

/** A full disk or a network that asks for a sign-in of its own, wherever in the causes of an error it shows. */
export function outsideTroubleOf(error: unknown): FailureError | undefined {
  for (let cause = error; cause instanceof Error; cause = cause.cause) {
    if (isDiskFull(cause)) {
      return new FailureError('diskFull', undefined, { cause: error });
    }
    if (isForeignAnswer(cause)) return new FailureError('networkInTheWay', undefined, { cause: error });
  }
  return undefined;
}
