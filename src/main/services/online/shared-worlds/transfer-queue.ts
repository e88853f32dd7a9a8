import { AbortError, Deadline, throwIfAborted } from '#node/cancellation';
import { FailureError } from '#node/failure';
import { SerialQueue } from '#node/serial-queue';

/** Most last uploads finish in this time. Work on the folder fails with a message if a transfer takes longer. */
const FOLDER_WORK_TIMEOUT_MS = 20_000;

interface TransferOptions {
  /** Transfers with the same name do the same. */
  readonly name?: string;
  readonly signal?: AbortSignal;
}

/** Runs the transfers of one world one after another. */
export class TransferQueue {
  readonly #queue = new SerialQueue();
  /** Transfers that have not started, by name. */
  readonly #waiting = new Map<string, Promise<unknown>>();
  readonly #jobs = new Map<AbortController, string | undefined>();
  /** Number of callers that are blocked until a transfer ends. */
  #urgentCalls = 0;

  get isBusy(): boolean {
    return this.#jobs.size > 0;
  }

  /** Whether the user waits for a transfer. */
  get isUrgent(): boolean {
    return this.#urgentCalls > 0;
  }

  /** Runs work that the user waits for, and makes all transfers urgent meanwhile. */
  async runUrgently<Result>(work: () => Promise<Result>): Promise<Result> {
    this.#urgentCalls += 1;
    try {
      return await work();
    } finally {
      this.#urgentCalls -= 1;
    }
  }

  /**
   * Runs work on the whole folder while no transfer reads or writes it. Throws when a running transfer takes too
   * long.
   */
  async runBetween<Result>(work: () => Promise<Result>): Promise<Result> {
    const wait = new Deadline();
    wait.setLimit(FOLDER_WORK_TIMEOUT_MS);
    const begin = () => {
      wait.end();
      return work();
    };
    try {
      return await this.runUrgently(() => this.run(begin, { signal: wait.signal }));
    } catch (error) {
      throw wait.hasTimedOut ? new FailureError('sharedWorldOnItsWay') : error;
    } finally {
      wait.end();
    }
  }

  /**
   * If a transfer with the same name is still waiting, returns its result instead of adding another one. Aborting
   * the caller's signal or calling `cancelAll` cancels the transfer; one that is still waiting fails at once.
   */
  run<Result>(
    work: (signal: AbortSignal) => Promise<Result>,
    { name, signal: caller }: TransferOptions = {},
  ): Promise<Result> {
    const same = name === undefined ? undefined : this.#waiting.get(name);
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
      if (name !== undefined && this.#waiting.get(name) === result) this.#waiting.delete(name);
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
    if (name !== undefined) this.#waiting.set(name, result);
    return result;
  }

  /** Cancels the running and the waiting transfers. Resolves when all have ended. */
  async cancelAll(): Promise<void> {
    this.cancel(() => true);
    await this.#queue.idle();
  }

  cancel(matches: (name: string | undefined) => boolean): void {
    for (const [job, name] of this.#jobs) {
      if (!matches(name)) continue;
      if (name !== undefined) this.#waiting.delete(name);
      job.abort();
    }
  }
}
