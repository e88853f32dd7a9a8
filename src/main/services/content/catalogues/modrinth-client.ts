import { abortableSleep } from '#node/cancellation';
import { withServiceName } from '#node/failure';
import { HttpError, requestJson } from '#node/http';
import { createLimiter } from '#node/limiter';
import { services } from '#node/services';
import { APP_BRANDING } from '../../../application';

const MODRINTH_MAX_CONCURRENT = 5;
const MODRINTH_RATE_LIMIT_MAX_ATTEMPTS = 6;
const MODRINTH_RATE_LIMIT_DEFAULT_MS = 30_000;
const MODRINTH_RATE_LIMIT_MAX_MS = 120_000;
const TIMEOUT_MS = 30_000;

/** Limits the concurrent requests of the whole process. */
const modrinthRequestLimit = createLimiter(MODRINTH_MAX_CONCURRENT);

const isModrinthRateLimit = (error: unknown): error is HttpError =>
  error instanceof HttpError && error.status === 429;

function secondsIn(body: string): number {
  try {
    return Number((JSON.parse(body) as { retry_after?: unknown } | null)?.retry_after) || 0;
  } catch {
    return 0;
  }
}

/** Modrinth's text contains the exact time: "Please wait 250 milliseconds." Its header may name up to a minute. */
const millisecondsIn = (body: string): number => Number(/wait (\d+) milliseconds/i.exec(body)?.[1] ?? 0);

/** The waiting time after a number of consecutive refusals, from the response if possible. */
export function modrinthRetryDelayMs(
  { retryAfterMs = 0, body }: Pick<HttpError, 'retryAfterMs' | 'body'>,
  attempt: number,
): number {
  const exact = millisecondsIn(body);
  if (exact > 0) return exact;
  if (retryAfterMs > 0) return Math.round(retryAfterMs);
  const seconds = secondsIn(body);
  if (seconds > 0) return Math.round(seconds * 1000);
  return Math.min(MODRINTH_RATE_LIMIT_MAX_MS, MODRINTH_RATE_LIMIT_DEFAULT_MS * 2 ** Math.max(0, attempt - 1));
}

type Query = Readonly<Record<string, string | number | readonly unknown[] | undefined>>;

/** Builds a URL. Lists are encoded as JSON, and undefined values are left out. */
function addressOf(path: string, query: Query): string {
  const url = new URL(`${services().modrinth}/v2/${path}`);
  for (const [name, value] of Object.entries(query)) {
    if (value !== undefined)
      url.searchParams.set(name, Array.isArray(value) ? JSON.stringify(value) : String(value));
  }
  return url.href;
}

/**
 * Sends a request to Modrinth; `path` follows the API version. Waits and retries after a rate limit, without blocking
 * other requests.
 */
export async function modrinthGet(path: string, query: Query = {}): Promise<unknown> {
  const headers = {
    // Modrinth knows the application by this name.
    'user-agent': `vezorivarive/orvane/${APP_BRANDING.VERSION} (https://${services().webDomain})`,
  };
  const url = addressOf(path, query);
  for (let attempt = 1; ; attempt++) {
    try {
      return await modrinthRequestLimit(() => requestJson(url, { headers, timeoutMs: TIMEOUT_MS }));
    } catch (error) {
      if (!isModrinthRateLimit(error) || attempt >= MODRINTH_RATE_LIMIT_MAX_ATTEMPTS) {
        throw withServiceName('Modrinth', error);
      }
      const wait = modrinthRetryDelayMs(error, attempt);
      if (wait > MODRINTH_RATE_LIMIT_MAX_MS) throw error;
      await abortableSleep(wait);
    }
  }
}

/** Encodes a value as a single part of a URL path. */
export const pathSegment = (name: string): string => encodeURIComponent(name);
