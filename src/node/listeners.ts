/** Functions that hear of something, in the order in which they came. One that fails keeps no other from hearing. */
export class Listeners<Args extends readonly unknown[]> {
  readonly #all = new Set<(...args: Args) => unknown>();

  /** `name` says in the log whose listener has failed. */
  constructor(private readonly name: string) {}

  get any(): boolean {
    return this.#all.size > 0;
  }

  /** The returned function ends the subscription, also from within a call. */
  add(listener: (...args: Args) => unknown): () => void {
    this.#all.add(listener);
    return () => this.remove(listener);
  }

  remove(listener: (...args: Args) => unknown): void {
    this.#all.delete(listener);
  }

  tell(...args: Args): void {
    const failed = (error: unknown) => console.error(`[${this.name}] A listener failed:`, error);
    for (const listener of this.#all) {
      try {
        const result = listener(...args);
        if (result instanceof Promise) result.catch(failed);
      } catch (error) {
        failed(error);
      }
    }
  }
}
