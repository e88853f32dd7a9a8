import { FAILURES, type Failure, type FailureCode } from '#shared/texts/failures';
import { type PhraseArguments, type PhraseValues, wordPhrase } from '#shared/texts/phrase';
import type { PlainResult } from '#shared/types/result';
import { codeOf, isDiskFull, messageOf } from './errors';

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

/** The error of a failure that has come from another program of ours. */
export const errorOf = ({ code, values }: Failure, options?: ErrorOptions): FailureError =>
  new FailureError(code, values as never, options);

/** What a player can do about an error, where that is known: it says so itself, or the system's own code tells. */
export function knownFailureOf(error: unknown): Failure | undefined {
  if (!(error instanceof Error)) return undefined;
  const { failure, path = '' } = error as Error & { readonly failure?: Failure; readonly path?: string };
  if (failure) return failure;
  if (codeOf(error) === 'EROFS') return { code: 'driveReadOnly', values: { path } };
  if (isDiskFull(error)) {
    return path ? { code: 'driveFull', values: { folder: path } } : { code: 'diskFull', values: {} };
  }
  return knownFailureOf(error.cause);
}

/** What the window is told of anything that was thrown. */
export const failureOf = (error: unknown): Failure =>
  knownFailureOf(error) ?? { code: 'unexpected', values: { detail: messageOf(error) } };

/** Names whoever could not be reached: the system itself only tells a code and a number. */
export const namingSilent = (service: string, error: unknown): unknown =>
  knownFailureOf(error) || !codeOf(error)
    ? error
    : new FailureError('serviceSilent', { service }, { cause: error });

/** Names the drive that is full, of which the system itself tells no path. For the `catch` of what writes there. */
export const namingFullDrive =
  (folder: string) =>
  (error: unknown): never => {
    throw isDiskFull(error) ? new FailureError('driveFull', { folder }, { cause: error }) : error;
  };

/** The plain answer to a request that has failed. */
export const refusalOf = (error: unknown) => ({
  success: false as const,
  error: messageOf(error),
  failure: failureOf(error),
});

/** Answers a request plainly; what the work throws becomes the reason of the refusal. */
export function plainAnswer(work: () => Promise<void>): Promise<PlainResult>;
export function plainAnswer<Data extends object>(
  work: () => Data | Promise<Data>,
): Promise<PlainResult<Data>>;
export async function plainAnswer(work: () => unknown): Promise<PlainResult> {
  try {
    return { success: true, ...((await work()) as object | undefined) };
  } catch (error) {
    return refusalOf(error);
  }
}
