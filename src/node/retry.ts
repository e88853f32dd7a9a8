import { abortable, abortableSleep, TimeoutError, throwIfAborted } from './cancellation';
import { Connection, connection, outsideSignals, runWith } from './connection';
import { codeOf, messageOf } from './errors';
import { HttpError, request } from './http';
import { services } from './services';

export interface BackoffOptions {
  /** The wait before the first retry, which `factor` stretches from one retry to the next. */
  readonly initialDelayMs?: number;
  readonly factor?: number;
  /** No wait is longer, whatever the jitter and the offline stretch make of it. */
  readonly maxDelayMs?: number;
  /** "full_jitter" draws from 0 to the whole wait, anything else spreads it by `jitterRatio`. */
  readonly backoffStrategy?: string;
  readonly jitterRatio?: number;
  readonly offlineDelayMultiplier?: number;
}

export interface RetryOptions extends BackoffOptions {
  /** Retries after the first attempt: 4 when nothing is said. */
  readonly maxRetries?: number | null;
  /** No retry begins later than this after the first attempt did; 0 is no limit. */
  readonly maxElapsedMs?: number;
  readonly signal?: AbortSignal;
  /** Asked from the second failure on: what others have failed at is worth one retry. */
  readonly shouldRetry?: (error: unknown, attemptNumber: number) => boolean;
  /** Tells whether the machine is online, in place of `defaultHealthCheck`. */
  readonly healthCheckFn?: () => Promise<boolean>;
  readonly disableDefaultHealthCheck?: boolean;
  readonly onRetry?: (info: RetryInfo) => void;
  readonly onGiveUp?: (info: GiveUpInfo) => void;
}

export interface RetryInfo {
  readonly error: unknown;
  /** The number of the retry about to be made, from 1. */
  readonly attempt: number;
  readonly nextDelayMs: number;
  /** Null when nobody asked. */
  readonly healthOk: boolean | null;
}

export interface GiveUpInfo {
  readonly error: unknown;
  /** Retries made. */
  readonly attempts: number;
  readonly elapsedMs: number;
  readonly reason: 'non_retryable' | 'max_elapsed' | 'max_retries';
}

/**
 * Runs `action` until it succeeds, with growing waits between the attempts, which are longer while the machine is
 * offline. Gives up with the last failure, and at once with one that no waiting mends, such as a full disk. A
 * cancellation ends it with an `AbortError`.
 */
export async function reliableRetry<Result>(
  action: () => Promise<Result>,
  options: RetryOptions = {},
): Promise<Result> {
  const { signal } = options;
  const startedAt = performance.now();
  for (let retries = 0; ; retries++) {
    throwIfAborted(signal);
    let error: unknown;
    try {
      return await action();
    } catch (thrown) {
      error = thrown;
    }
    throwIfAborted(signal);

    const elapsedMs = Math.round(performance.now() - startedAt);
    const reason = reasonToGiveUp(error, retries, elapsedMs, options);
    if (reason) {
      options.onGiveUp?.({ error, attempts: retries, elapsedMs, reason });
      throw error instanceof Error ? error : new Error(messageOf(error), { cause: error });
    }

    const healthOk = await abortable(checkHealth(options), signal);
    if (isOver()) throw error;
    const wait = computeDelayMs(retries + 1, options, healthOk === false);
    const nextDelayMs = Math.max(wait, retryAfterOf(error) ?? 0);
    options.onRetry?.({ error, attempt: retries + 1, nextDelayMs, healthOk });
    await abortableSleep(
      nextDelayMs,
      AbortSignal.any([...(signal ? [signal] : []), ...outsideSignals()]),
    ).catch((cancelled) => {
      throw signal?.aborted ? cancelled : error;
    });
  }
}

/** Whether whatever would be asked outside now fails at once. */
const isOver = () => outsideSignals().some(({ aborted }) => aborted);

/** A service that wants to be left alone for longer is not asked again. */
const LONGEST_REST_MS = 90_000;

/** How long the service that refused wants to be left alone, whoever has put its refusal into words since. */
function retryAfterOf(error: unknown): number | undefined {
  if (error instanceof HttpError) return error.retryAfterMs;
  return error instanceof Error && error.cause !== undefined ? retryAfterOf(error.cause) : undefined;
}

function reasonToGiveUp(
  error: unknown,
  retries: number,
  elapsedMs: number,
  { maxRetries, maxElapsedMs, shouldRetry }: RetryOptions,
): GiveUpInfo['reason'] | undefined {
  if (isFinal(error) || isOver() || (retryAfterOf(error) ?? 0) > LONGEST_REST_MS) return 'non_retryable';
  if (retries > 0 && shouldRetry?.(error, retries) === false) return 'non_retryable';
  if (retries >= (maxRetries ?? 4)) return 'max_retries';
  if (maxElapsedMs && elapsedMs >= maxElapsedMs) return 'max_elapsed';
  return undefined;
}

const FULL = new Set(['ENOSPC', 'EDQUOT', 'EROFS']);
const FORBIDDEN = new Set(['EACCES', 'EPERM']);

/**
 * Whether another attempt is of no use: it failed on this computer, for want of room or of the right to write, or
 * somebody has had all the time that there was to answer.
 */
function isFinal(error: unknown): boolean {
  const code = codeOf(error) ?? '';
  // A firewall forbids connections with the same words, and may be asked for leave.
  const isForbidden = FORBIDDEN.has(code) && typeof (error as { path?: unknown }).path === 'string';
  if (FULL.has(code) || isForbidden || error instanceof TimeoutError) return true;
  return error instanceof Error && error.cause !== undefined && isFinal(error.cause);
}

async function checkHealth(options: RetryOptions): Promise<boolean | null> {
  try {
    if (options.healthCheckFn) return await options.healthCheckFn();
    if (options.disableDefaultHealthCheck) return null;
    return await (connection()?.check() ?? defaultHealthCheck());
  } catch {
    return false;
  }
}

/** The wait before retry number `attemptIndex`, which counts from 1. */
export function computeDelayMs(
  attemptIndex: number,
  {
    initialDelayMs = 500,
    factor = 2,
    maxDelayMs = 15_000,
    backoffStrategy = 'full_jitter',
    jitterRatio = 0.2,
    offlineDelayMultiplier = 1.5,
  }: BackoffOptions = {},
  offline = false,
  random: () => number = Math.random,
): number {
  const base = Math.round(Math.min(maxDelayMs, initialDelayMs * factor ** Math.max(0, attemptIndex - 1)));
  const wait =
    backoffStrategy === 'full_jitter'
      ? Math.floor(random() * (base + 1))
      : base + (2 * random() - 1) * jitterRatio * base;
  return Math.min(maxDelayMs, Math.max(0, Math.round(offline ? wait * offlineDelayMultiplier : wait)));
}

/** Whether the machine is online: true as soon as one of the addresses answers. Never fails. */
export async function defaultHealthCheck(
  urls: readonly string[] = services().connectivityProbes,
  timeoutMs = 2000,
): Promise<boolean> {
  const probes = urls.map(async (url) => {
    if (!(await httpsHeadOrGet(url, timeoutMs))) throw new Error(`No answer from ${url}`);
  });
  return Promise.any(probes).then(
    () => true,
    () => false,
  );
}

/** How long it is remembered that the machine was offline, for the next piece of work to look first. */
const REMEMBERED_MS = 30_000;
let foundOfflineAt = Number.NEGATIVE_INFINITY;

/**
 * Runs work that somebody waits for and that can do without the network, such as getting a server ready for its start.
 * Once it is known that the machine is offline, whatever in it still asks, or would ask again, fails at once.
 */
export async function withoutWaitingForNetwork<Value>(work: () => Promise<Value>): Promise<Value> {
  const isDoubtful = performance.now() - foundOfflineAt < REMEMBERED_MS;
  const known = new Connection((timeoutMs) => defaultHealthCheck(undefined, timeoutMs), isDoubtful);
  try {
    return await runWith(known, work);
  } finally {
    if (known.isOffline) foundOfflineAt = performance.now();
  }
}

/** Asks one address and answers whether it is there. Never fails. */
export async function httpsHeadOrGet(url: string, timeoutMs: number): Promise<boolean> {
  const signal = AbortSignal.timeout(timeoutMs);
  try {
    const headers = { 'User-Agent': 'vezorivarive/health-check', Accept: '*/*' };
    // A request that is still connecting does not hear its signal.
    const { statusCode, body } = await abortable(request(url, { headers, signal }), signal);
    body.dump();
    return statusCode < 400;
  } catch {
    return false;
  }
}
