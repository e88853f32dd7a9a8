export class AbortError extends Error {
  override readonly name = 'AbortError';
  constructor() {
    super('Aborted');
  }
}

/** Somebody did not answer, or did not finish, in the time given. */
export class TimeoutError extends Error {
  override readonly name = 'TimeoutError';
  readonly code = 'ETIMEDOUT';
}

/** True for our own and for the runtime's cancellation. */
export const isAbort = (error: unknown): boolean => error instanceof Error && error.name === 'AbortError';

/** What the work under an aborted signal fails with: a time-out must not pass for the user's own cancellation. */
function reasonOf(signal: AbortSignal): Error {
  const reason: unknown = signal.reason;
  return reason instanceof Error && reason.name === 'TimeoutError' ? reason : new AbortError();
}

export function throwIfAborted(signal: AbortSignal | undefined): void {
  if (signal?.aborted) throw reasonOf(signal);
}

/** Waits; a cancellation ends the wait with an `AbortError`. */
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

/** Answers as `work` does, or fails as soon as the signal is aborted; work that knows no signal then goes on unheard. */
export function abortable<Value>(work: Promise<Value>, signal: AbortSignal | undefined): Promise<Value> {
  if (!signal) return work;
  return new Promise((resolve, reject) => {
    const cancel = () => reject(reasonOf(signal));
    if (signal.aborted) cancel();
    signal.addEventListener('abort', cancel, { once: true });
    work.finally(() => signal.removeEventListener('abort', cancel)).then(resolve, reject);
  });
}

/**
 * A signal for one piece of work that both the caller's signal and a time-out abort.
 * Whoever makes one calls `end` when the work is over, however it went.
 */
export class Deadline {
  readonly #controller = new AbortController();
  #timer: NodeJS.Timeout | undefined;
  #hasRunOut = false;

  constructor(private readonly caller?: AbortSignal) {
    throwIfAborted(caller);
    caller?.addEventListener('abort', this.#cancel, { once: true });
  }

  get signal(): AbortSignal {
    return this.#controller.signal;
  }

  /** Whether it was the time-out that has aborted the signal. */
  get hasRunOut(): boolean {
    return this.#hasRunOut;
  }

  /** Gives the work this long from now, in place of what it had; undefined takes the limit away. */
  allow(ms: number | undefined, message = `Timed out after ${(ms ?? 0) / 1000} s`): void {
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
