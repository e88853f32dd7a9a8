import { messageOf } from '#node/errors';
import { FailureError } from '#node/failure';
import { type RetryOptions, reliableRetry } from '#node/retry';
import { services } from '#node/services';
import { refusalIn } from './refusals';

const CONNECTION_CODES = new Set(['ECONNRESET', 'ETIMEDOUT', 'ECONNREFUSED']);
const TEMPORARY_FAILURE = /network|timeout|fetch|offline|temporarily|unavailable/i;

/**
 * Whether a retry may succeed. A lost connection can be recognised only by its message. "PGRST" codes come from PostgREST,
 * the backend's access to its tables. With a code such as 40P01, the database has undone one of two requests that waited for
 * each other.
 */
export function isTransient(error: unknown): boolean {
  if (typeof error !== 'object' || error === null) return false;
  const { code, status } = error as { code?: unknown; status?: unknown };
  const mark = String(code || status || '');
  if (/^(5\d\d|40\w{3})$/.test(mark) || CONNECTION_CODES.has(mark) || mark.startsWith('PGRST5')) return true;
  return TEMPORARY_FAILURE.test(messageOf(error));
}

/** The client returns a failure as a plain object with the status beside it; this throws it as an error. */
function throwFailure(answer: unknown): void {
  const { error, status } = (answer ?? {}) as { readonly error?: unknown; readonly status?: unknown };
  if (!error) return;
  if (error instanceof Error) throw error;
  throw Object.assign(new Error(messageOf(error)), { status }, error);
}

/** Switches off the client's own retries, which would multiply ours. */
function withoutOwnRetries<Answer>(request: PromiseLike<Answer>): PromiseLike<Answer> {
  const { retry } = request as { readonly retry?: unknown };
  if (typeof retry === 'function') retry.call(request, false);
  return request;
}

/** The error for a backend that does not answer. */
export const backendSilentError = (cause?: unknown): FailureError =>
  new FailureError('serviceSilent', { service: new URL(services().backend.url).host }, { cause });

/**
 * Whether a failure says nothing about the request itself. The client uses status 0 when nothing answered.
 * The backend's own refusals have a code; an answer without one comes from a proxy.
 */
function isUnanswered(error: unknown): boolean {
  const { status, code } = Object(error) as { readonly status?: unknown; readonly code?: unknown };
  return typeof status === 'number' && (status === 0 || status >= 500 || !code);
}

/** The backend returns at most this many rows per request. */
const PAGE_SIZE = 1000;
/** A full first page is usually followed by many more. */
const PAGES_AT_ONCE = 4;

/** Reads all rows of a query. The query must sort its rows, so that pages do not overlap. */
export async function readAllPages<Row>(
  readPage: (from: number, to: number) => PromiseLike<{ readonly data: unknown }>,
  options?: RetryOptions,
): Promise<readonly Row[]> {
  const rows: Row[] = [];
  for (let width = 1; ; width = PAGES_AT_ONCE) {
    const offsets = Array.from({ length: width }, (_, index) => rows.length + index * PAGE_SIZE);
    const answers = await Promise.all(
      offsets.map((from) => withSupabaseRetry(() => readPage(from, from + PAGE_SIZE - 1), options)),
    );
    for (const { data } of answers) {
      const page = (data ?? []) as readonly Row[];
      rows.push(...page);
      if (page.length < PAGE_SIZE) return rows;
    }
  }
}

/** Less than the time limit of one request, so that the user does not wait for several silent ones. */
const LONGEST_WAIT_MS = 14_000;

/** `reliableRetry` for backend calls. Throws failures that the client returns. */
export async function withSupabaseRetry<Answer>(
  action: () => PromiseLike<Answer>,
  options?: RetryOptions,
): Promise<Answer> {
  const attempt = async () => {
    const answer = await withoutOwnRetries(action());
    throwFailure(answer);
    return answer;
  };
  try {
    return await reliableRetry(attempt, {
      maxDelayMs: 8000,
      maxElapsedMs: LONGEST_WAIT_MS,
      shouldRetry: isTransient,
      ...options,
    });
  } catch (error) {
    if (isUnanswered(error)) throw backendSilentError(error);
    throw refusalIn(error) ?? error;
  }
}
