/** The plain answer of most requests: what was asked for, or a sentence that says why not. */
export type PlainResult<Data extends object = object> =
  ({ readonly success: true } & Data) | { readonly success: false; readonly error: string };

/** A failure that the window can explain and the failure log can file. */
export interface AppError {
  /** A domain and a code joined by "/", such as "SERVER/JAR_DOWNLOAD_FAILED", or "GENERIC_ERROR". */
  readonly type: string;
  readonly message: string;
  readonly userMessage?: string;
  readonly context: {
    readonly operation?: string;
    readonly phase?: string;
    readonly [detail: string]: unknown;
  };
  readonly retryable: boolean;
  readonly cause?: unknown;
}

export type Result<Value, Failure = AppError> =
  { readonly success: true; readonly value: Value } | { readonly success: false; readonly error: Failure };

export const success = <Value>(value: Value): Result<Value, never> => ({ success: true, value });
export const failure = <Failure>(error: Failure): Result<never, Failure> => ({ success: false, error });
export const isSuccess = <Value, Failure>(
  result: Result<Value, Failure>,
): result is { readonly success: true; readonly value: Value } => result.success;
