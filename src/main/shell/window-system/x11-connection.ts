import x11, { type XClient, type XDisplay, type XEvent, type XResources } from 'x11';

const REPLACE = 0;
const APPEND = 2;
const ANY_TYPE = 0;
/** The mask that asks for a client's process id. */
const PROCESS = 2;
/** Longer than any property that is read here. */
const MAX_WORDS = 4096;
/** The size that always fits into one request. */
const MAX_BYTES = 128 * 1024;

/** A connection to the X server. Requests about a closed window return undefined. */
export class XConnection {
  readonly #atoms = new Map<string, number>();
  readonly #listeners = new Set<(event: XEvent) => void>();

  private constructor(
    readonly client: XClient,
    readonly root: number,
    private readonly resourceMask: number,
    private readonly resources: XResources,
  ) {
    // Errors about closed windows are expected.
    client.on('error', () => {});
    client.on('event', (event) => {
      for (const listener of this.#listeners) listener(event);
    });
  }

  static async open(): Promise<XConnection> {
    const display = await new Promise<XDisplay>((resolve, reject) => {
      const client = x11.createClient({ shm: false }, (error, opened) =>
        error ? reject(error) : resolve(opened),
      );
      client.on('error', reject);
    });
    const [screen] = display.screen;
    if (!screen) throw new Error('The X server has no screen');
    const resources = await new Promise<XResources>((resolve, reject) => {
      display.client.require('res', (error, extension) => (error ? reject(error) : resolve(extension)));
    });
    return new XConnection(display.client, screen.root, display.resource_mask, resources);
  }

  onEvent(listener: (event: XEvent) => void): () => void {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  }

  ask<Value>(
    request: (answer: (error: Error | null | undefined, value: Value) => void) => void,
  ): Promise<Value | undefined> {
    return new Promise((resolve) => request((error, value) => resolve(error ? undefined : value)));
  }

  /** The part of a window's id that is the same for all windows of a program. */
  programOf(window: number): number {
    return window - (window & this.resourceMask);
  }

  /** The process id of a window's program, if it runs on this computer. */
  async pidOf(window: number): Promise<number | undefined> {
    const specs = [{ client: window, mask: PROCESS }];
    const ids = await this.ask<readonly { readonly value: readonly number[] }[]>((answer) =>
      this.resources.QueryClientIds(specs, answer),
    );
    return ids?.[0]?.value[0];
  }

  async atom(name: string): Promise<number> {
    const cachedAtom = this.#atoms.get(name);
    if (cachedAtom !== undefined) return cachedAtom;
    const atom = (await this.ask<number>((answer) => this.client.InternAtom(false, name, answer))) ?? 0;
    this.#atoms.set(name, atom);
    return atom;
  }

  /** The values of a property; empty when the window does not have it. */
  async numbers(window: number, name: string): Promise<readonly number[]> {
    const atom = await this.atom(name);
    const property = await this.ask<{ readonly data: Buffer }>((answer) =>
      this.client.GetProperty(0, window, atom, ANY_TYPE, 0, MAX_WORDS, answer),
    );
    const data = Buffer.from(property?.data ?? []);
    return Array.from({ length: data.length >> 2 }, (_, index) => data.readUInt32LE(index * 4));
  }

  /** Sets a property to a list of 32-bit values. */
  async setNumbers(
    window: number,
    name: string,
    type: string,
    numbers: readonly number[] | Buffer,
  ): Promise<void> {
    const [atom, typeAtom] = await Promise.all([this.atom(name), this.atom(type)]);
    const data = Buffer.isBuffer(numbers) ? numbers : Buffer.from(Uint32Array.from(numbers).buffer);
    for (let at = 0; at === 0 || at < data.length; at += MAX_BYTES) {
      const mode = at === 0 ? REPLACE : APPEND;
      this.client.ChangeProperty(mode, window, atom, typeAtom, 32, data.subarray(at, at + MAX_BYTES));
    }
  }

  close(): void {
    this.client.terminate();
  }
}
