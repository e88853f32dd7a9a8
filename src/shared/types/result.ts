import type { Failure } from '../texts/failures';

export interface PlainRefusal {
  readonly success: false;
  /** In English, for logs. */
  readonly error: string;
  /** The reason as a code for translation. */
  readonly failure?: Failure;
}

/** The answer to most requests: the data, or the reason for a refusal. */
export type PlainResult<Data extends object = object> = ({ readonly success: true } & Data) | PlainRefusal;

/** A failure with data for the window's explanation and for the failure log. */
export interface AppError {
  /** A domain and a code separated by "/", such as "SERVER/JAR_DOWNLOAD_FAILED", or "GENERIC_ERROR". */
  readonly type: string;
  readonly message: string;
  readonly userMessage?: string;
  /** The failure for the player, as a code for translation. */
  readonly failure?: Failure;
  readonly context: {
    readonly operation?: string;
    readonly phase?: string;
    readonly [detail: string]: unknown;
  };
  readonly retryable: boolean;
  readonly cause?: unknown;
}

export type Result<Value, Problem = AppError> =
  { readonly success: true; readonly value: Value } | { readonly success: false; readonly error: Problem };

export const success = <Value>(value: Value): Result<Value, never> => ({ success: true, value });
export const failure = <Problem>(error: Problem): Result<never, Problem> => ({ success: false, error });
