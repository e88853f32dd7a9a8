import { codeOf } from '#node/errors';
import { errorOf, FailureError } from '#node/failure';
import { FAILURES, type Failure } from '#shared/texts/failures';

/** The database's code for refusals that are written for users, such as a limit of the account. */
const WRITTEN_FOR_USERS = 'P0001';

/** The failure with exactly this text, so that the window can translate it. */
export function refusalWithText(text: string, cause: unknown): FailureError | undefined {
  const [code] = Object.entries(FAILURES).find(([, failureText]) => failureText === text) ?? [];
  return code === undefined ? undefined : errorOf({ code, values: {} } as Failure, { cause });
}

/** The failure for the user in a refusal of the database. */
export const refusalIn = (error: unknown): FailureError | undefined =>
  error instanceof Error && codeOf(error) === WRITTEN_FOR_USERS
    ? refusalWithText(error.message, error)
    : undefined;

/** Whether a failure is such a refusal. */
export const isWrittenForUsers = (error: unknown): error is FailureError =>
  error instanceof FailureError && codeOf(error.cause) === WRITTEN_FOR_USERS;
