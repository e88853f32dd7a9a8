import type { FoundProject } from './found-project';

/** Some of the results of a catalogue. */
export interface Batch {
  readonly found: readonly FoundProject[];
  /** The maximum number of further results; 0 ends the stream. */
  readonly remaining: number;
  /** The total number according to the catalogue, even if not all can be read. */
  readonly total?: number;
}

/** The results of one catalogue, the most downloaded first. They are requested only as far as needed. */
export class ResultStream {
  #ready: readonly FoundProject[] = [];
  #announced = Number.POSITIVE_INFINITY;
  #reading: Promise<void> | undefined;
  /** Why the stream has stopped. */
  problem: unknown;
  total: number | undefined;

  constructor(
    private readonly readBatch: () => Promise<Batch>,
    /** The stream ends after a few requests, and only then is the number of matching results known. */
    readonly isShort = false,
  ) {}

  /** The maximum number of results that can still be read. */
  get #remaining(): number {
    return this.problem === undefined ? this.#announced : 0;
  }

  get next(): FoundProject | undefined {
    return this.#ready[0];
  }

  get isAtEnd(): boolean {
    return this.#remaining === 0 && this.#ready.length === 0;
  }

  /** The number of results that have not been taken yet, as far as known. */
  get length(): number {
    return this.#ready.length + this.#remaining;
  }

  take(): FoundProject | undefined {
    const [first, ...rest] = this.#ready;
    this.#ready = rest;
    return first;
  }

  /** Continues after a failure. */
  resume(): void {
    this.problem = undefined;
  }

  async readAll(): Promise<void> {
    while (this.#remaining > 0) await this.read();
  }

  /** Requests more results. Callers during the request share it. */
  read(): Promise<void> {
    if (this.#remaining === 0) return Promise.resolve();
    this.#reading ??= this.readBatch()
      .then(
        ({ found, remaining, total }) => {
          this.total = total;
          this.#ready = [...this.#ready, ...found];
          this.#announced = Math.max(0, remaining);
        },
        (problem: unknown) => {
          this.problem = problem;
        },
      )
      .finally(() => {
        this.#reading = undefined;
      });
    return this.#reading;
  }
}
