import { abortable, abortableSleep, TimeoutError, throwIfAborted, timeLimit } from './cancellation';
import { Connection, connection, networkSignals, runWithConnection } from './connection';
import { codeOf, messageOf } from './errors';
import { HttpError, request } from './http';
import { services } from './services';

export interface BackoffOptions {
  /** The wait before the first retry. `factor` multiplies it for each further one. */
  readonly initialDelayMs?: number;
  readonly factor?: number;
  /** The limit for each wait, including jitter and the extension while offline. */
  readonly maxDelayMs?: number;
  /** "full_jitter" chooses between 0 and the whole wait; other values vary the wait by `jitterRatio`. */
  readonly backoffStrategy?: string;
  readonly jitterRatio?: number;
  readonly offlineDelayMultiplier?: number;
}

export interface RetryOptions extends BackoffOptions {
  /** Retries after the first attempt; 4 by default. */
  readonly maxRetries?: number | null;
  /** After a failure later than this, counted from the first attempt, there is no further retry; 0 for no limit. */
  readonly maxElapsedMs?: number;
  readonly signal?: AbortSignal;
  /** Called from the second failure on: one retry is always worthwhile, except after final errors. */
  readonly shouldRetry?: (error: unknown, attemptNumber: number) => boolean;
  /** Replaces `defaultHealthCheck`, which tests whether the computer is online. */
  readonly healthCheckFn?: () => Promise<boolean>;
  readonly disableDefaultHealthCheck?: boolean;
  readonly onRetry?: (info: RetryInfo) => void;
  readonly onGiveUp?: (info: GiveUpInfo) => void;
}

export interface RetryInfo {
  readonly error: unknown;
  /** The number of the next retry, starting at 1. */
  readonly attempt: number;
  readonly nextDelayMs: number;
  /** Null when the connection was not tested. */
  readonly healthOk: boolean | null;
}

export interface GiveUpInfo {
  readonly error: unknown;
  /** The number of retries. */
  readonly attempts: number;
  readonly elapsedMs: number;
  readonly reason: 'non_retryable' | 'max_elapsed' | 'max_retries';
}

/**
 * Runs `action` until it succeeds. The waits between attempts grow, and are longer while the computer is offline.
 * Throws the last failure, or at once one that waiting cannot solve, such as a full disk. Throws an `AbortError`
 * after a cancellation.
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
      AbortSignal.any([...(signal ? [signal] : []), ...networkSignals()]),
    ).catch((cancelled) => {
      throw signal?.aborted ? cancelled : error;
    });
  }
}

/** Whether all further requests of this operation would fail at once. */
const isOver = () => networkSignals().some(({ aborted }) => aborted);

/** A service that asks for a longer pause is not asked again. */
const LONGEST_PAUSE_MS = 90_000;

/** The pause that a refusing service has asked for, also from the causes of an error. */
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
  if (isFinal(error) || isOver() || (retryAfterOf(error) ?? 0) > LONGEST_PAUSE_MS) return 'non_retryable';
  if (retries > 0 && shouldRetry?.(error, retries) === false) return 'non_retryable';
  if (retries >= (maxRetries ?? 4)) return 'max_retries';
  if (maxElapsedMs && elapsedMs >= maxElapsedMs) return 'max_elapsed';
  return undefined;
}

const FULL = new Set(['ENOSPC', 'EDQUOT', 'EROFS']);
const FORBIDDEN = new Set(['EACCES', 'EPERM']);

/**
 * Whether another attempt is pointless: a local error such as a full disk or a missing permission, or a time limit
 * that is used up.
 */
function isFinal(error: unknown): boolean {
  const code = codeOf(error) ?? '';
  // A connection that the firewall blocks has the same code but no path. The user may allow it, so it is tried again.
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

/** The wait before retry number `attemptIndex`, starting at 1. */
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

/** Whether the computer is online: true as soon as one of the addresses responds. Never throws. */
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

/** How long a failed connection test is remembered, so that the next operation begins with a test. */
const REMEMBERED_MS = 30_000;
let foundOfflineAt = Number.NEGATIVE_INFINITY;

/**
 * Runs an operation that the user waits for and that can continue without the network, such as the preparation of a
 * start. Once the computer is known to be offline, all of its requests and retries fail at once.
 */
export async function withoutWaitingForNetwork<Value>(work: () => Promise<Value>): Promise<Value> {
  const isDoubtful = performance.now() - foundOfflineAt < REMEMBERED_MS;
  const ownConnection = new Connection((timeoutMs) => defaultHealthCheck(undefined, timeoutMs), isDoubtful);
  try {
    return await runWithConnection(ownConnection, work);
  } finally {
    if (ownConnection.isOffline) foundOfflineAt = performance.now();
  }
}

/** Whether an address responds. Never throws. */
export async function httpsHeadOrGet(url: string, timeoutMs: number): Promise<boolean> {
  const signal = timeLimit(timeoutMs);
  try {
    const headers = { 'User-Agent': 'vezorivarive/health-check', Accept: '*/*' };
    // undici does not react to the signal while it connects.
    const { statusCode, body } = await abortable(request(url, { headers, signal }), signal);
    body.dump();
    return statusCode < 400;
  } catch {
    return false;
  }
}
