import { messageOf } from '#node/errors';
import { type RetryOptions, reliableRetry } from '#node/retry';

const CONNECTION_CODES = new Set(['ECONNRESET', 'ETIMEDOUT', 'ECONNREFUSED']);
const PASSING_TROUBLE = /network|timeout|fetch|offline|temporarily|unavailable/i;

/** Whether a failure of the backend may be gone at the next try. Of a lost connection only the message tells. */
export function isTransient(error: unknown): boolean {
  if (typeof error !== 'object' || error === null) return false;
  const { code, status } = error as { code?: unknown; status?: unknown };
  const mark = String(code || status || '');
  if (/^5\d\d$/.test(mark) || CONNECTION_CODES.has(mark) || mark.startsWith('PGRST5')) return true;
  return PASSING_TROUBLE.test(messageOf(error));
}

/** The backend's client puts a failure into its answer, as a plain record, with the status beside it. */
function throwFailure(answer: unknown): void {
  const { error, status } = (answer ?? {}) as { readonly error?: unknown; readonly status?: unknown };
  if (!error) return;
  if (error instanceof Error) throw error;
  throw Object.assign(new Error(messageOf(error)), { status }, error);
}

/** `reliableRetry` for calls on the backend. A failure that the client has put into its answer is thrown. */
export function withSupabaseRetry<Answer>(
  action: () => PromiseLike<Answer>,
  options?: RetryOptions,
): Promise<Answer> {
  const attempt = async () => {
    const answer = await action();
    throwFailure(answer);
    return answer;
  };
  return reliableRetry(attempt, { maxDelayMs: 8000, shouldRetry: isTransient, ...options });
}
