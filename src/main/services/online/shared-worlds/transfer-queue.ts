import { AbortError, throwIfAborted } from '#node/cancellation';
import { SerialQueue } from '#node/serial-queue';

/** Runs the transfers of one world one after another. */
export class TransferQueue {
  readonly #queue = new SerialQueue();
  /** Transfers that have not started, by name. */
  readonly #waiting = new Map<string, Promise<unknown>>();
  readonly #jobs = new Map<AbortController, string>();

  get isBusy(): boolean {
    return this.#jobs.size > 0;
  }

  /**
   * If a transfer with the same name is still waiting, returns its result instead of adding another one. Aborting
   * `caller` or calling `cancelAll` cancels the transfer; one that is still waiting fails at once.
   */
  run<Result>(
    name: string,
    work: (signal: AbortSignal) => Promise<Result>,
    caller?: AbortSignal,
  ): Promise<Result> {
    const same = this.#waiting.get(name);
    if (same) return same as Promise<Result>;
    const job = new AbortController();
    this.#jobs.set(job, name);
    const cancel = () => job.abort();
    let hasBegun = false;
    const cancelled = new Promise<never>((_resolve, reject) => {
      job.signal.addEventListener('abort', () => {
        if (!hasBegun) reject(new AbortError());
      });
    });
    if (caller?.aborted) cancel();
    caller?.addEventListener('abort', cancel);
    const removeFromWaiting = () => {
      if (this.#waiting.get(name) === result) this.#waiting.delete(name);
    };
    const running = this.#queue.run(() => {
      removeFromWaiting();
      throwIfAborted(job.signal);
      hasBegun = true;
      return work(job.signal);
    });
    const result: Promise<Result> = Promise.race([running, cancelled]).finally(() => {
      removeFromWaiting();
      caller?.removeEventListener('abort', cancel);
      this.#jobs.delete(job);
    });
    this.#waiting.set(name, result);
    return result;
  }

  /** Cancels the running and the waiting transfers. Resolves when all have ended. */
  async cancelAll(): Promise<void> {
    this.cancel(() => true);
    await this.#queue.idle();
  }

  /** Cancels the transfers whose name matches. */
  cancel(matches: (name: string) => boolean): void {
    for (const [job, name] of this.#jobs) {
      if (!matches(name)) continue;
      this.#waiting.delete(name);
      job.abort();
    }
  }
}
