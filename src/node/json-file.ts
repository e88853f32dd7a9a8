import { readFile } from 'node:fs/promises';
import { codeOf, messageOf } from './errors';
import { renameWhenFree, replaceFile } from './safe-file';
import { SerialQueue } from './serial-queue';

interface JsonFileOptions<Value> {
  /** Makes a value of what was read, or answers undefined when it is not one. */
  readonly parse: (read: unknown) => Value | undefined;
  /** What counts as stored while there is no file. */
  readonly initial: () => Value;
  /** Finds what is still whole in a damaged text. */
  readonly salvage?: (text: string) => string | undefined;
  readonly space?: number;
  /** 0o600 for what only the user may read. */
  readonly mode?: number;
}

/**
 * One value kept in one JSON file. Reads and writes follow one another, and a change starts from what is stored.
 * A file that holds something else is set aside under a name of its own, never overwritten; a file that cannot
 * be read at all (no right, a failing disk) is a failure, not an empty one.
 */
export class JsonFile<Value> {
  readonly #queue = new SerialQueue();
  /** True once the file holds what we wrote. */
  #isOurs = false;

  constructor(
    readonly path: string,
    private readonly options: JsonFileOptions<Value>,
  ) {}

  read(): Promise<Value> {
    return this.#queue.run(() => this.#read());
  }

  write(value: Value): Promise<void> {
    return this.#queue.run(async () => {
      if (!this.#isOurs) await this.#read(); // what is damaged is set aside first
      await this.#write(value);
    });
  }

  /** Stores what `change` makes of the stored value, and answers it. */
  update(change: (stored: Value) => Value): Promise<Value> {
    return this.#queue.run(async () => {
      const changed = change(await this.#read());
      await this.#write(changed);
      return changed;
    });
  }

  async #write(value: Value): Promise<void> {
    const { space, mode } = this.options;
    await replaceFile(this.path, JSON.stringify(value, null, space), { mode });
    this.#isOurs = true;
  }

  async #read(): Promise<Value> {
    let text: string;
    try {
      text = await readFile(this.path, 'utf8');
    } catch (error) {
      if (codeOf(error) === 'ENOENT') return this.options.initial();
      throw error;
    }
    let value: Value | undefined;
    try {
      value = this.options.parse(JSON.parse(text.replace(/^\uFEFF/, '')));
    } catch (error) {
      console.warn(`[Files] ${this.path} is damaged: ${messageOf(error)}`);
    }
    if (value !== undefined) return value;
    const aside = `${this.path}.damaged-${new Date().toISOString().replace(/[:.]/g, '-')}`;
    await renameWhenFree(this.path, aside);
    console.warn(`[Files] Set it aside as ${aside}`);
    const whole = this.#salvage(text);
    if (whole === undefined) return this.options.initial();
    await this.#write(whole);
    return whole;
  }

  #salvage(text: string): Value | undefined {
    const found = this.options.salvage?.(text);
    try {
      return found === undefined ? undefined : this.options.parse(JSON.parse(found));
    } catch {
      return undefined;
    }
  }
}
