/** After this long, everything else in the program gets its turn. */
const SLICE_MS = 5;

/**
 * Does what comes in, in its order, a slice at a time: twenty servers that all start to talk at once must not hold up
 * the rest of the program.
 */
export class PacedWork {
  #tasks: (() => void)[] = [];
  #next = 0;

  /** A task that fails stands in nobody's way. */
  add(task: () => void): void {
    if (this.#tasks.push(task) === 1) setImmediate(this.#run);
  }

  readonly #run = () => {
    const end = performance.now() + SLICE_MS;
    while (this.#next < this.#tasks.length) {
      if (performance.now() > end) return void setImmediate(this.#run);
      try {
        this.#tasks[this.#next++]?.();
      } catch (error) {
        console.error('[PacedWork] A task failed:', error);
      }
    }
    this.#tasks = [];
    this.#next = 0;
  };
}
