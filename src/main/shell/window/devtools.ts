import type { Readable, Writable } from 'node:stream';
import type { Commands, Events } from './protocol';

type Method = keyof Commands;
type EventName = keyof Events;
type Listener = (event: never) => void;

interface Incoming {
  readonly id?: number;
  readonly method?: string;
  readonly params?: unknown;
  readonly result?: unknown;
  readonly error?: { readonly message: string };
  readonly sessionId?: string;
}

interface Waiting {
  readonly method: Method;
  readonly resolve: (answer: unknown) => void;
  readonly reject: (error: Error) => void;
}

/** The browser has ended, or has closed its connection. */
export class BrowserGoneError extends Error {}

/** Splits a stream into messages, which end with a NUL byte. */
function readMessages(stream: Readable, take: (text: string) => void): void {
  // Joined as bytes, because a chunk may end within a character.
  let parts: Buffer[] = [];
  stream.on('data', (chunk: Buffer) => {
    let from = 0;
    for (let end = chunk.indexOf(0); end >= 0; end = chunk.indexOf(0, from)) {
      parts.push(chunk.subarray(from, end));
      const text = parts.length === 1 ? String(parts[0]) : Buffer.concat(parts).toString();
      parts = [];
      from = end + 1;
      take(text);
    }
    if (from < chunk.length) parts.push(chunk.subarray(from));
  });
}

/** The DevTools connection to one browser, over its pipe. */
export class DevTools {
  readonly #waiting = new Map<number, Waiting>();
  readonly #listeners = new Map<string, Set<Listener>>();
  #lastId = 0;
  #closed = false;
  /** Resolves when the browser has closed the connection. */
  readonly closed: Promise<void>;

  constructor(
    private readonly toBrowser: Writable,
    fromBrowser: Readable,
  ) {
    readMessages(fromBrowser, (text) => this.#handleMessage(JSON.parse(text) as Incoming));
    this.closed = new Promise((resolve) => {
      const handleClose = () => {
        this.#closed = true;
        for (const { method, reject } of this.#waiting.values())
          reject(new BrowserGoneError(`${method}: the browser is gone`));
        this.#waiting.clear();
        resolve();
      };
      fromBrowser.on('close', handleClose).on('error', handleClose);
      toBrowser.on('error', handleClose);
    });
  }

  /** Sends a command to the browser, or to a page if `sessionId` is given. */
  send<Name extends Method>(
    method: Name,
    params: Commands[Name]['takes'],
    sessionId?: string,
  ): Promise<Commands[Name]['answers']> {
    return new Promise((resolve, reject) => {
      if (this.#closed) throw new BrowserGoneError(`${method}: the browser is gone`);
      const id = ++this.#lastId;
      this.#waiting.set(id, { method, resolve: resolve as Waiting['resolve'], reject });
      this.toBrowser.write(`${JSON.stringify({ id, method, params, sessionId })}\0`);
    });
  }

  /** Listens to events of the browser or of one page. The returned function removes the listener. */
  on<Name extends EventName>(
    name: Name,
    listener: (params: Events[Name]) => void,
    sessionId?: string,
  ): () => void {
    const key = `${sessionId ?? ''} ${name}`;
    const listeners = this.#listeners.get(key) ?? new Set();
    this.#listeners.set(key, listeners);
    listeners.add(listener);
    return () => {
      listeners.delete(listener);
      if (listeners.size === 0) this.#listeners.delete(key);
    };
  }

  #handleMessage({ id, method, params, result, error, sessionId }: Incoming): void {
    if (id === undefined) {
      for (const listener of this.#listeners.get(`${sessionId ?? ''} ${method}`) ?? [])
        listener(params as never);
      return;
    }
    const waiting = this.#waiting.get(id);
    this.#waiting.delete(id);
    if (error) waiting?.reject(new Error(`${waiting.method}: ${error.message}`));
    else waiting?.resolve(result);
  }
}

/** The DevTools connection to one page. */
export class PageSession {
  constructor(
    readonly devTools: DevTools,
    readonly id: string,
  ) {}

  send<Name extends Method>(
    method: Name,
    params: Commands[Name]['takes'],
  ): Promise<Commands[Name]['answers']> {
    return this.devTools.send(method, params, this.id);
  }

  on<Name extends EventName>(name: Name, listener: (event: Events[Name]) => void): () => void {
    return this.devTools.on(name, listener, this.id);
  }
}
