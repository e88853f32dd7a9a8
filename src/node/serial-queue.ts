/** Runs tasks one after another in the order of their arrival. A failed task does not stop the next one. */
export class SerialQueue {
  #last: Promise<unknown> = Promise.resolve();

  run<Value>(task: () => Value | Promise<Value>): Promise<Value> {
    const result = this.#last.then(task);
    this.#last = result.catch(() => {});
    return result;
  }

  /** Resolves when all tasks so far are done. */
  async idle(): Promise<void> {
    await this.#last;
  }
}

/** A queue for each key: only tasks with the same key wait for each other. */
export class KeyedQueue {
  readonly #queues = new Map<string, SerialQueue>();

  run<Value>(key: string, task: () => Value | Promise<Value>): Promise<Value> {
    const queue = this.#queues.get(key) ?? new SerialQueue();
    this.#queues.set(key, queue);
    return queue.run(task);
  }
}
