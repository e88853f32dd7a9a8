import { type RetryOptions, reliableRetry } from '#node/retry';

const CONNECTION_CODES = new Set(['ECONNRESET', 'ETIMEDOUT', 'ECONNREFUSED']);
const PASSING_TROUBLE = /network|timeout|fetch|offline|temporarily|unavailable/i;

/** Whether a failure of the backend may be gone at the next try. */
export function isTransient(error: unknown): boolean {
  if (typeof error !== 'object' || error === null) return false;
  const { code, status } = error as { code?: unknown; status?: unknown };
  const mark = String(code || status || '');
  if (/^5\d\d$/.test(mark) || CONNECTION_CODES.has(mark) || mark.startsWith('PGRST5')) return true;
  return error instanceof Error && PASSING_TROUBLE.test(error.message);
}

/** `reliableRetry` for calls on the backend. The client answers failures instead of throwing them: throw them inside. */
export function withSupabaseRetry<Result>(
  action: () => PromiseLike<Result>,
  options?: RetryOptions,
): Promise<Result> {
  return reliableRetry(async () => action(), { maxDelayMs: 8000, shouldRetry: isTransient, ...options });
}
