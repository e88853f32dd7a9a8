/** What was asked a moment ago, so that typing, paging and filtering do not ask the same again and again. */
export class Recent<Value> {
  readonly #known = new Map<string, { readonly at: number; readonly value: Promise<Value> }>();

  constructor(
    private readonly keptMs: number,
    private readonly most: number,
  ) {}

  /** Whoever asks while the answer is on its way shares it. A failure is not kept. */
  get(key: string, load: () => Promise<Value>): Promise<Value> {
    const known = this.#known.get(key);
    if (known && Date.now() - known.at < this.keptMs) return known.value;
    const value = load();
    this.#known.delete(key); // so that it comes last
    this.#known.set(key, { at: Date.now(), value });
    value.catch(() => {
      if (this.#known.get(key)?.value === value) this.#known.delete(key);
    });
    const [oldest] = this.#known.keys();
    if (oldest !== undefined && this.#known.size > this.most) this.#known.delete(oldest);
    return value;
  }
}
