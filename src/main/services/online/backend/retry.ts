import { messageOf } from '#node/errors';
import { FailureError } from '#node/failure';
import { type RetryOptions, reliableRetry } from '#node/retry';
import { services } from '#node/services';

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

/** The client repeats what only reads by itself, and would do so within each of our own attempts. */
function once<Answer>(request: PromiseLike<Answer>): PromiseLike<Answer> {
  const { retry } = request as { readonly retry?: unknown };
  if (typeof retry === 'function') retry.call(request, false);
  return request;
}

/** Nobody at the backend has answered a request. */
export const backendSilent = (cause?: unknown): FailureError =>
  new FailureError('serviceSilent', { service: new URL(services().backend.url).host }, { cause });

/**
 * Whether a failure says nothing of the request itself. The client marks one that nobody has answered with the status 0.
 * What the backend refuses has a code; whatever has none, such as the page of a proxy, comes from somebody before it.
 */
function isUnanswered(error: unknown): boolean {
  const { status, code } = Object(error) as { readonly status?: unknown; readonly code?: unknown };
  return typeof status === 'number' && (status === 0 || status >= 500 || !code);
}

/** The backend cuts longer answers off there. */
const PAGE = 1000;
/** After a full page there are mostly many more. */
const PAGES_AT_ONCE = 4;

/** All rows of a query, which must have the same order for each page. */
export async function readAllPages<Row>(
  readPage: (from: number, to: number) => PromiseLike<{ readonly data: unknown }>,
  options?: RetryOptions,
): Promise<readonly Row[]> {
  const rows: Row[] = [];
  for (let width = 1; ; width = PAGES_AT_ONCE) {
    const begins = Array.from({ length: width }, (_, index) => rows.length + index * PAGE);
    const answers = await Promise.all(
      begins.map((from) => withSupabaseRetry(() => readPage(from, from + PAGE - 1), options)),
    );
    for (const { data } of answers) {
      const page = (data ?? []) as readonly Row[];
      rows.push(...page);
      if (page.length < PAGE) return rows;
    }
  }
}

/** `reliableRetry` for calls on the backend. A failure that the client has put into its answer is thrown. */
export async function withSupabaseRetry<Answer>(
  action: () => PromiseLike<Answer>,
  options?: RetryOptions,
): Promise<Answer> {
  const attempt = async () => {
    const answer = await once(action());
    throwFailure(answer);
    return answer;
  };
  try {
    return await reliableRetry(attempt, { maxDelayMs: 8000, shouldRetry: isTransient, ...options });
  } catch (error) {
    throw isUnanswered(error) ? backendSilent(error) : error;
  }
}
