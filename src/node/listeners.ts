/** Event listeners, called in the order of their registration. An error in one does not stop the others. */
export class Listeners<Args extends readonly unknown[]> {
  readonly #all = new Set<(...args: Args) => unknown>();

  /** `name` appears in the log when a listener fails. */
  constructor(private readonly name: string) {}

  get any(): boolean {
    return this.#all.size > 0;
  }

  /** The returned function ends the subscription. It may be called inside a listener. */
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
