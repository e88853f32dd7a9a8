/** Runs tasks one after another, in the order they were handed in. A failed task does not stop the next one. */
export class SerialQueue {
  #last: Promise<unknown> = Promise.resolve();

  run<Value>(task: () => Value | Promise<Value>): Promise<Value> {
    const result = this.#last.then(task);
    this.#last = result.catch(() => {});
    return result;
  }

  /** Resolves when everything handed in so far is done. */
  async idle(): Promise<void> {
    await this.#last;
  }
}

/** A queue for each key: only the tasks of the same one wait for each other. */
export class KeyedQueue {
  readonly #queues = new Map<string, SerialQueue>();

  run<Value>(key: string, task: () => Value | Promise<Value>): Promise<Value> {
    const queue = this.#queues.get(key) ?? new SerialQueue();
    this.#queues.set(key, queue);
    return queue.run(task);
  }
}
