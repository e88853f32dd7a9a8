import { throwIfAborted } from '#node/cancellation';
import { SerialQueue } from '#node/serial-queue';

/** The transfers of one world, one after another. */
export class TransferQueue {
  readonly #queue = new SerialQueue();
  /** Those that have not begun, by what they do. */
  readonly #waiting = new Map<string, Promise<unknown>>();
  #round = new AbortController();
  #length = 0;

  get isBusy(): boolean {
    return this.#length > 0;
  }

  /** Whoever asks for what is waiting already shares its outcome. Equal names mean equal work. */
  run<Result>(name: string, work: (signal: AbortSignal) => Promise<Result>): Promise<Result> {
    const same = this.#waiting.get(name);
    if (same) return same as Promise<Result>;
    const { signal } = this.#round;
    this.#length += 1;
    const result: Promise<Result> = this.#queue
      .run(() => {
        if (this.#waiting.get(name) === result) this.#waiting.delete(name);
        throwIfAborted(signal);
        return work(signal);
      })
      .finally(() => {
        this.#length -= 1;
      });
    this.#waiting.set(name, result);
    return result;
  }

  /** Cancels the one that runs and those that wait: they fail as any cancelled work does. Answers when all have ended. */
  async drop(): Promise<void> {
    this.#round.abort();
    this.#round = new AbortController();
    this.#waiting.clear();
    await this.#queue.idle();
  }
}
