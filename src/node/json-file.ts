import { readFile } from 'node:fs/promises';
import { codeOf, messageOf } from './errors';
import { renameWhenFree, replaceFile } from './safe-file';
import { SerialQueue } from './serial-queue';

interface JsonFileOptions<Value> {
  /** Converts parsed JSON to a value, or returns undefined when it is invalid. */
  readonly parse: (read: unknown) => Value | undefined;
  /** The value while the file does not exist. */
  readonly initial: () => Value;
  /** Returns the part of a damaged text that is still valid. */
  readonly salvage?: (text: string) => string | undefined;
  readonly space?: number;
  /** Replaces `JSON` for files that are so large that other work would have to wait. */
  readonly format?: {
    readonly parse: (text: string) => Promise<unknown>;
    readonly stringify: (value: unknown) => Promise<string>;
  };
  /** 0o600 for private files. */
  readonly mode?: number;
}

/** A transfer of a shared world reads its large file many times within seconds. */
const REMEMBERED_MS = 10_000;

/**
 * A value stored in a JSON file. Reads and writes run one after another, and each change starts from the stored
 * value. A file with invalid content is renamed and never overwritten. An unreadable file (missing permission, broken
 * disk) is an error and does not count as empty.
 */
export class JsonFile<Value> {
  readonly #queue = new SerialQueue();
  /** True once this process has written the file. */
  #isOurs = false;
  /** The last value of a large file, which takes long to parse. */
  #recent: { readonly text: string; readonly value: Value } | undefined;
  #forgetting: NodeJS.Timeout | undefined;

  constructor(
    readonly path: string,
    private readonly options: JsonFileOptions<Value>,
  ) {}

  read(): Promise<Value> {
    return this.#queue.run(() => this.#read());
  }

  write(value: Value): Promise<void> {
    return this.#queue.run(async () => {
      if (!this.#isOurs) await this.#read(); // renames a damaged file first
      await this.#write(value);
    });
  }

  /** Stores the result of `change` and returns it. */
  update(change: (stored: Value) => Value | Promise<Value>): Promise<Value> {
    return this.#queue.run(async () => {
      const changed = await change(await this.#read());
      await this.#write(changed);
      return changed;
    });
  }

  async #write(value: Value): Promise<void> {
    const { format, space, mode } = this.options;
    const text = format ? await format.stringify(value) : JSON.stringify(value, null, space);
    await replaceFile(this.path, text, { mode });
    this.#isOurs = true;
    this.#remember(text, value);
  }

  #remember(text: string, value: Value): void {
    if (!this.options.format) return;
    this.#recent = { text, value };
    clearTimeout(this.#forgetting);
    this.#forgetting = setTimeout(() => {
      this.#recent = undefined;
    }, REMEMBERED_MS).unref();
  }

  async #read(): Promise<Value> {
    let text: string;
    try {
      text = await readFile(this.path, 'utf8');
    } catch (error) {
      if (codeOf(error) === 'ENOENT') return this.options.initial();
      throw error;
    }
    if (text === this.#recent?.text) return this.#recent.value;
    let value: Value | undefined;
    try {
      const json = text.replace(/^\uFEFF/, '');
      value = this.options.parse(await (this.options.format ?? JSON).parse(json));
    } catch (error) {
      console.warn(`[Files] ${this.path} is damaged: ${messageOf(error)}`);
    }
    if (value !== undefined) {
      this.#remember(text, value);
      return value;
    }
    const aside = `${this.path}.damaged-${new Date().toISOString().replace(/[:.]/g, '-')}`;
    await renameWhenFree(this.path, aside);
    console.warn(`[Files] The unreadable ${this.path} is now ${aside}`);
    const whole = this.#salvage(text);
    if (whole === undefined) return this.options.initial();
    await this.#write(whole);
    return whole;
  }

  #salvage(text: string): Value | undefined {
    const salvaged = this.options.salvage?.(text);
    try {
      return salvaged === undefined ? undefined : this.options.parse(JSON.parse(salvaged));
    } catch {
      return undefined;
    }
  }
}
