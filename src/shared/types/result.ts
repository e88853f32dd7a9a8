import type { Failure } from '../texts/failures';

/** The plain answer of most requests: what was asked for, or a sentence that says why not. */
export type PlainResult<Data extends object = object> =
  | ({ readonly success: true } & Data)
  | {
      readonly success: false;
      /** In English, for logs. */
      readonly error: string;
      /** The same for the window to put into words. */
      readonly failure?: Failure;
    };

/** A failure that the window can explain and the failure log can file. */
export interface AppError {
  /** A domain and a code joined by "/", such as "SERVER/JAR_DOWNLOAD_FAILED", or "GENERIC_ERROR". */
  readonly type: string;
  readonly message: string;
  readonly userMessage?: string;
  /** What the player is told, for the window to put into words. */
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
