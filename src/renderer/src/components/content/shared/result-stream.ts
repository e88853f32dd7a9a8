import type { FoundProject } from './found-project';

/** A part of what a catalogue has found. */
export interface Batch {
  readonly found: readonly FoundProject[];
  /** At most so many are still to come; 0 ends the stream. */
  readonly remaining: number;
  /** As many as the catalogue says there are, whether or not they can be reached. */
  readonly total?: number;
}

/** What one catalogue has found, the most downloaded first. It is read only as far as somebody looks. */
export class ResultStream {
  #ready: readonly FoundProject[] = [];
  #remaining = Number.POSITIVE_INFINITY;
  #reading: Promise<void> | undefined;
  /** Why it ended early. */
  problem: unknown;
  total: number | undefined;

  constructor(
    private readonly readBatch: () => Promise<Batch>,
    /** Few requests read it to its end, and only there it is known how much of it fits. */
    readonly isShort = false,
  ) {}

  get next(): FoundProject | undefined {
    return this.#ready[0];
  }

  get isAtEnd(): boolean {
    return this.#remaining === 0 && this.#ready.length === 0;
  }

  /** How many there are still to take, as far as it is known. */
  get length(): number {
    return this.#ready.length + this.#remaining;
  }

  take(): FoundProject | undefined {
    const [first, ...rest] = this.#ready;
    this.#ready = rest;
    return first;
  }

  async readAll(): Promise<void> {
    while (this.#remaining > 0) await this.read();
  }

  /** Reads on. Whoever asks meanwhile waits for the same answer. */
  read(): Promise<void> {
    if (this.#remaining === 0) return Promise.resolve();
    this.#reading ??= this.readBatch()
      .then(
        ({ found, remaining, total }) => {
          this.total = total;
          this.#ready = [...this.#ready, ...found];
          this.#remaining = Math.max(0, remaining);
        },
        (problem: unknown) => {
          this.problem = problem;
          this.#remaining = 0;
        },
      )
      .finally(() => {
        this.#reading = undefined;
      });
    return this.#reading;
  }
}
