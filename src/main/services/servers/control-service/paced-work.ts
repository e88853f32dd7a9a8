/** The longest time that messages from control services block other work of the host. */
const SLICE_MS = 5;

/**
 * Runs tasks in order and in short slices, so that the output of many servers does not block the rest of the program.
 */
export class PacedWork {
  #tasks: (() => void)[] = [];
  #next = 0;

  /** Adds a task. A failed task does not stop the following ones. */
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
        console.error('[PacedWork] A message from a control service could not be processed:', error);
      }
    }
    this.#tasks = [];
    this.#next = 0;
  };
}
