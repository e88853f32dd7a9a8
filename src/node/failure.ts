import { FAILURES, type Failure, type FailureCode } from '#shared/texts/failures';
import { formatPhrase, type PhraseArguments, type PhraseValues } from '#shared/texts/phrase';
import type { PlainResult } from '#shared/types/result';
import { codeOf, isDiskFull, messageOf } from './errors';

/** A failure for the player. The window receives a code with values; logs contain the English text. */
export class FailureError<Code extends FailureCode = FailureCode> extends Error {
  override readonly name = 'FailureError';
  readonly failure: Failure;

  constructor(code: Code, ...[values, options]: [...PhraseArguments<typeof FAILURES, Code>, ErrorOptions?]) {
    const failure = { code, values: (values ?? {}) as PhraseValues };
    super(formatPhrase(FAILURES, failure), options as ErrorOptions);
    this.failure = failure as Failure;
  }
}

/** Creates the error for a failure that another program of this application has reported. */
export const errorOf = ({ code, values }: Failure, options?: ErrorOptions): FailureError =>
  new FailureError(code, values as never, options);

/**
 * The failure that tells the player what to do, from the error itself or from its system code. Undefined when there
 * is none.
 */
export function knownFailureOf(error: unknown): Failure | undefined {
  if (!(error instanceof Error)) return undefined;
  const { failure, path = '' } = error as Error & { readonly failure?: Failure; readonly path?: string };
  if (failure) return failure;
  if (codeOf(error) === 'EROFS') return { code: 'driveReadOnly', values: { path } };
  if (codeOf(error) === 'ENOENT' && path && 'syscall' in error && error.syscall === 'scandir') {
    return { code: 'folderMissing', values: { folder: path } };
  }
  if (codeOf(error) === 'EBUSY' && path) return { code: 'fileInUse', values: { path } };
  if (isDiskFull(error)) {
    return path ? { code: 'driveFull', values: { folder: path } } : { code: 'diskFull', values: {} };
  }
  return knownFailureOf(error.cause);
}

/** The failure for the window, from anything thrown. */
export const failureOf = (error: unknown): Failure =>
  knownFailureOf(error) ?? { code: 'unexpected', values: { detail: messageOf(error) } };

/** Adds the name of an unreachable service, because the system reports only a code. */
export const withServiceName = (service: string, error: unknown): unknown =>
  knownFailureOf(error) || !codeOf(error)
    ? error
    : new FailureError('serviceSilent', { service }, { cause: error });

/** Adds the path of the full drive, which the system does not report. Use it in the `catch` of a write. */
export const withFullDriveName =
  (folder: string) =>
  (error: unknown): never => {
    throw isDiskFull(error) ? new FailureError('driveFull', { folder }, { cause: error }) : error;
  };

/** The plain response to a failed request. */
export const refusalOf = (error: unknown) => ({
  success: false as const,
  error: messageOf(error),
  failure: failureOf(error),
});

/** Returns a plain result. Errors of the work become the reason of a refusal. */
export function toPlainResult(work: () => Promise<void>): Promise<PlainResult>;
export function toPlainResult<Data extends object>(
  work: () => Data | Promise<Data>,
): Promise<PlainResult<Data>>;
export async function toPlainResult(work: () => unknown): Promise<PlainResult> {
  try {
    return { success: true, ...((await work()) as object | undefined) };
  } catch (error) {
    return refusalOf(error);
  }
}
