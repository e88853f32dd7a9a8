import type { FoundProject } from './found-project';
import type { ResultStream } from './result-stream';

export const PAGE_SIZE = 10;
export const MAX_PAGES = 10;

/** How long the results of one catalogue wait for those of the other. */
const MAX_WAIT_MS = 1500;

const mostDownloaded = (one: ResultStream, other: ResultStream) =>
  (other.next?.project.downloads ?? 0) - (one.next?.project.downloads ?? 0);

/**
 * The merged results of all catalogues, the most downloaded first. Displayed results keep their position:
 * those of a slow catalogue are added at the end.
 */
export class SearchResults {
  readonly #merged: FoundProject[] = [];
  #reading: Promise<void> = Promise.resolve();

  constructor(
    private readonly streams: readonly ResultStream[],
    private readonly pageSize = PAGE_SIZE,
  ) {}

  /** Continues with the catalogues that have failed. */
  resume(): void {
    for (const stream of this.streams) stream.resume();
  }

  /** `page` starts at 1. */
  async page(page: number): Promise<readonly FoundProject[]> {
    // Reads run one after the other, so that no result is taken twice.
    this.#reading = this.#reading.then(() => this.#readUntil(page * this.pageSize));
    await this.#reading;
    return this.#merged.slice((page - 1) * this.pageSize, page * this.pageSize);
  }

  /** Reads on until the number of pages is certain. */
  async countPages(): Promise<void> {
    await Promise.all(this.streams.filter(({ isShort }) => isShort).map((stream) => stream.readAll()));
  }

  get pageCount(): number {
    const rest = this.streams.reduce((sum, { length }) => sum + length, 0);
    return Math.min(MAX_PAGES, Math.max(1, Math.ceil((this.#merged.length + rest) / this.pageSize)));
  }

  get problems(): readonly unknown[] {
    return this.streams.flatMap(({ problem }) => (problem === undefined ? [] : [problem]));
  }

  async #readUntil(length: number): Promise<void> {
    const waitLimit = new Promise((resolve) => setTimeout(resolve, MAX_WAIT_MS));
    while (this.#merged.length < length) {
      const waiting = this.streams.filter((stream) => !stream.next && !stream.isAtEnd);
      const reading = waiting.map((stream) => stream.read());
      if (reading.length > 0) await Promise.race([Promise.all(reading), waitLimit]);
      const [best] = this.streams.filter(({ next }) => next).sort(mostDownloaded);
      const taken = best?.take();
      if (taken) this.#merged.push(taken);
      else if (this.streams.every(({ isAtEnd }) => isAtEnd)) return;
      else if (reading.length > 0) await Promise.race(reading);
    }
  }
}
