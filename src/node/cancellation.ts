import { setMaxListeners } from 'node:events';

export class AbortError extends Error {
  override readonly name = 'AbortError';
  constructor() {
    super('Aborted');
  }
}

/** A time limit has passed. */
export class TimeoutError extends Error {
  override readonly name = 'TimeoutError';
  readonly code = 'ETIMEDOUT';
}

/** True for our own cancellations and for those of the runtime. */
export const isAbort = (error: unknown): boolean => error instanceof Error && error.name === 'AbortError';

/** The error of work under an aborted signal. A time-out must not look like a cancellation by the user. */
function reasonOf(signal: AbortSignal): Error {
  const reason: unknown = signal.reason;
  return reason instanceof Error && reason.name === 'TimeoutError' ? reason : new AbortError();
}

export function throwIfAborted(signal: AbortSignal | undefined): void {
  if (signal?.aborted) throw reasonOf(signal);
}

/** Rejects with an `AbortError` when the signal is aborted. */
export function abortableSleep(ms: number, signal?: AbortSignal): Promise<void> {
  if (ms <= 0) return Promise.resolve();
  return new Promise((resolve, reject) => {
    if (signal?.aborted) return reject(reasonOf(signal));
    const cancel = () => {
      clearTimeout(timer);
      if (signal) reject(reasonOf(signal));
    };
    const timer = setTimeout(() => {
      signal?.removeEventListener('abort', cancel);
      resolve();
    }, ms);
    signal?.addEventListener('abort', cancel, { once: true });
  });
}

/**
 * Resolves like `work`, but rejects as soon as the signal is aborted. Work without a signal then continues in the
 * background.
 */
export function abortable<Value>(work: Promise<Value>, signal: AbortSignal | undefined): Promise<Value> {
  if (!signal) return work;
  return new Promise((resolve, reject) => {
    const cancel = () => reject(reasonOf(signal));
    if (signal.aborted) cancel();
    signal.addEventListener('abort', cancel, { once: true });
    work.finally(() => signal.removeEventListener('abort', cancel)).then(resolve, reject);
  });
}

/** A signal that is aborted after a time or by one of the given signals. */
export function timeLimit(ms: number, ...signals: readonly (AbortSignal | undefined)[]): AbortSignal {
  const limit = AbortSignal.timeout(ms);
  // Without a listener, Node 20 loses the limit inside `AbortSignal.any` at the next garbage collection.
  limit.addEventListener('abort', () => {}, { once: true });
  const others = signals.filter((signal) => signal !== undefined);
  return others.length > 0 ? AbortSignal.any([limit, ...others]) : limit;
}

/**
 * A signal that is aborted by the caller's signal or by a time-out. Its creator must call `end` after the work, even
 * after a failure.
 */
export class Deadline {
  readonly #controller = new AbortController();
  #timer: NodeJS.Timeout | undefined;
  #hasRunOut = false;

  constructor(private readonly caller?: AbortSignal) {
    throwIfAborted(caller);
    if (!caller) return;
    setMaxListeners(0, caller); // many downloads may share it
    caller.addEventListener('abort', this.#cancel, { once: true });
  }

  get signal(): AbortSignal {
    return this.#controller.signal;
  }

  /** Whether the time-out has aborted the signal. */
  get hasTimedOut(): boolean {
    return this.#hasRunOut;
  }

  /** Replaces the remaining time, counted from now. Undefined removes the limit. */
  setLimit(ms: number | undefined, message = `Timed out after ${(ms ?? 0) / 1000} s`): void {
    clearTimeout(this.#timer);
    if (ms === undefined) return;
    this.#timer = setTimeout(() => {
      this.#hasRunOut = !this.signal.aborted;
      this.#controller.abort(new TimeoutError(message));
    }, ms);
  }

  end(): void {
    clearTimeout(this.#timer);
    this.caller?.removeEventListener('abort', this.#cancel);
  }

  readonly #cancel = () => {
    if (this.caller) this.#controller.abort(reasonOf(this.caller));
  };
}
