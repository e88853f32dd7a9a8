/** Runs only one call at a time for each key. Parallel callers share its result. */
export class SingleFlight<Key, Value> {
  readonly #running = new Map<Key, Promise<Value>>();

  run(key: Key, start: () => Promise<Value>): Promise<Value> {
    const running = this.#running.get(key);
    if (running) return running;
    const run = Promise.resolve()
      .then(start)
      .finally(() => this.#running.delete(key));
    this.#running.set(key, run);
    return run;
  }

  has(key: Key): boolean {
    return this.#running.has(key);
  }

  keys(): Iterable<Key> {
    return this.#running.keys();
  }
}
