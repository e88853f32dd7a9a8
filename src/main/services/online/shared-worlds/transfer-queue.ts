import { AbortError, throwIfAborted } from '#node/cancellation';
import { SerialQueue } from '#node/serial-queue';

/** The transfers of one world, one after another. */
export class TransferQueue {
  readonly #queue = new SerialQueue();
  /** Those that have not begun, by what they do. */
  readonly #waiting = new Map<string, Promise<unknown>>();
  readonly #jobs = new Map<AbortController, string>();

  get isBusy(): boolean {
    return this.#jobs.size > 0;
  }

  /**
   * A caller who asks for what is waiting already shares its outcome: equal names mean equal work. `caller` cancels it,
   * as `drop` does, and what is still waiting then fails at once.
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
    const stopsWaiting = () => {
      if (this.#waiting.get(name) === result) this.#waiting.delete(name);
    };
    const turn = this.#queue.run(() => {
      stopsWaiting();
      throwIfAborted(job.signal);
      hasBegun = true;
      return work(job.signal);
    });
    const result: Promise<Result> = Promise.race([turn, cancelled]).finally(() => {
      stopsWaiting();
      caller?.removeEventListener('abort', cancel);
      this.#jobs.delete(job);
    });
    this.#waiting.set(name, result);
    return result;
  }

  /** Cancels the one that runs and those that wait: they fail as any cancelled work does. Answers when all have ended. */
  async drop(): Promise<void> {
    this.cancel(() => true);
    await this.#queue.idle();
  }

  /** Cancels only those with such a name. */
  cancel(isMeant: (name: string) => boolean): void {
    for (const [job, name] of this.#jobs) {
      if (!isMeant(name)) continue;
      this.#waiting.delete(name);
      job.abort();
    }
  }
}
