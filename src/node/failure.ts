import { FAILURES, type Failure, type FailureCode } from '#shared/texts/failures';
import { type PhraseArguments, type PhraseValues, wordPhrase } from '#shared/texts/phrase';
import { messageOf } from './errors';

/** A failure that a player can meet. It travels to the window as a code with values; logs read it in English. */
export class FailureError<Code extends FailureCode = FailureCode> extends Error {
  override readonly name = 'FailureError';
  readonly failure: Failure;

  constructor(code: Code, ...[values, options]: [...PhraseArguments<typeof FAILURES, Code>, ErrorOptions?]) {
    const failure = { code, values: (values ?? {}) as PhraseValues };
    super(wordPhrase(FAILURES, failure), options as ErrorOptions);
    this.failure = failure as Failure;
  }
}

/** What the window is told of anything that was thrown. */
export const failureOf = (error: unknown): Failure =>
  error instanceof FailureError
    ? error.failure
    : { code: 'unexpected', values: { detail: messageOf(error) } };
