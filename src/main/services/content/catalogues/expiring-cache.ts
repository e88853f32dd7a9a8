/** A short-term cache, so that typing, paging and filtering do not repeat the same requests. */
export class ExpiringCache<Value> {
  readonly #known = new Map<string, { readonly at: number; readonly value: Promise<Value> }>();

  constructor(
    private readonly maxAgeMs: number,
    private readonly maxEntries: number,
  ) {}

  /** Returns the cached value or loads it. Concurrent calls share one request; failures are not cached. */
  get(key: string, load: () => Promise<Value>): Promise<Value> {
    const cached = this.#known.get(key);
    if (cached && Date.now() - cached.at < this.maxAgeMs) return cached.value;
    const value = load();
    this.#known.delete(key); // moves the key to the end, because the oldest are removed first
    this.#known.set(key, { at: Date.now(), value });
    value.catch(() => {
      if (this.#known.get(key)?.value === value) this.#known.delete(key);
    });
    const [oldest] = this.#known.keys();
    if (oldest !== undefined && this.#known.size > this.maxEntries) this.#known.delete(oldest);
    return value;
  }
}
