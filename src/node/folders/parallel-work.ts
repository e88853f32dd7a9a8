import { type FileTask, FileThread } from './file-thread';

/** Files worked on at a time. Leaves threads to other work in this process. */
const WIDTH = 8;
/** Below this number of files, starting a thread is not worthwhile. */
const MIN_FILES_FOR_THREAD = 200;
const BATCH = 100;

type Work = () => Promise<unknown>;

/** Runs work on many files in parallel, for a caller that finds them one by one. */
export class ParallelWork {
  #begun = 0;
  #underWay = 0;
  #batch: { readonly work: Work; readonly task: FileTask; readonly done?: () => void }[] = [];
  #thread: FileThread | undefined;
  readonly #failures: unknown[] = [];
  #wake = () => {};

  /**
   * Starts work as soon as fewer than the allowed number are running. Throws when earlier work has failed. `task` is
   * an equivalent operation for a small file; `done` is called when it has replaced the work.
   */
  async begin(work: Work, task?: FileTask, done?: () => void): Promise<void> {
    this.#begun += 1;
    if (!task || this.#begun <= MIN_FILES_FOR_THREAD) return this.#run(work);
    this.#batch.push({ work, task, done });
    if (this.#batch.length >= BATCH) await this.#runBatch();
  }

  /** Resolves when all work has ended. Throws the first failure. */
  async end(): Promise<void> {
    try {
      if (this.#batch.length > 0) await this.#runBatch();
    } finally {
      await this.#until(() => this.#underWay === 0);
      await this.#thread?.end();
    }
    this.#check();
  }

  async #runBatch(): Promise<void> {
    const batch = this.#batch.splice(0);
    await this.#run(async () => {
      this.#thread ??= new FileThread();
      const results = await this.#thread.run(batch.map(({ task }) => task));
      for (const [index, { work, done }] of batch.entries()) await (results[index] ? done?.() : work());
    });
  }

  async #run(work: Work): Promise<void> {
    await this.#until(() => this.#underWay < WIDTH);
    this.#check();
    this.#underWay += 1;
    work()
      .catch((error) => this.#failures.push(error))
      .finally(() => {
        this.#underWay -= 1;
        this.#wake();
      });
  }

  async #until(condition: () => boolean): Promise<void> {
    while (!condition()) {
      await new Promise<void>((resolve) => {
        this.#wake = resolve;
      });
    }
  }

  #check(): void {
    if (this.#failures.length > 0) throw this.#failures[0];
  }
}
