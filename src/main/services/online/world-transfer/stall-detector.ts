import { throwIfAborted } from '#node/cancellation';
import { errorOf, FailureError, knownFailureOf } from '#node/failure';

/** Long enough for a slow connection to send the data in the system's buffers. */
const STALL_MS = 15_000;
const CHECK_MS = 1000;

/** Decides whether to end a stalled transfer. `why`: the error behind the stall. */
export type ShouldGiveUp = (why: unknown) => boolean;

/** Notices when an upload makes no progress any more. */
export class StallDetector {
  /** Without active requests, files are still being prepared, and nothing is stalled. */
  #activeRequests = 0;
  #lastProgressAt = 0;
  /** Undefined while the service has not responded at all. */
  #lastError: unknown;
  #service = '';

  /** For data that was sent for the first time, not for repeats. */
  recordProgress(): void {
    this.#lastProgressAt = performance.now();
    this.#lastError = undefined;
  }

  /** For a failed attempt that will be repeated. */
  recordError(error: unknown): void {
    this.#lastError = error;
  }

  /** Runs one request to `service` under observation. */
  async track<Result>(service: string, send: () => Promise<Result>): Promise<Result> {
    if (this.#activeRequests === 0) this.recordProgress();
    this.#service = service;
    this.#activeRequests += 1;
    try {
      const result = await send();
      this.recordProgress();
      return result;
    } finally {
      this.#activeRequests -= 1;
    }
  }

  /** Runs an upload. While it is stalled, asks `shouldGiveUp` every second whether to end it. */
  async watch<Result>(
    signal: AbortSignal,
    shouldGiveUp: ShouldGiveUp,
    work: (signal: AbortSignal) => Promise<Result>,
  ): Promise<Result> {
    const end = new AbortController();
    let why: unknown;
    const timer = setInterval(() => {
      const isStalled = this.#activeRequests > 0 && performance.now() - this.#lastProgressAt > STALL_MS;
      if (!isStalled || end.signal.aborted) return;
      why = this.#lastError ?? new FailureError('serviceSilent', { service: this.#service });
      const failure = knownFailureOf(why);
      // The original message contains an address that means nothing to a player.
      if (failure) why = errorOf(failure, { cause: why });
      if (shouldGiveUp(why)) end.abort();
    }, CHECK_MS);
    try {
      return await work(AbortSignal.any([signal, end.signal]));
    } catch (error) {
      throwIfAborted(signal);
      throw end.signal.aborted ? why : error;
    } finally {
      clearInterval(timer);
    }
  }
}
