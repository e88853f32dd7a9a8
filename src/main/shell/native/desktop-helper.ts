import type { ChildProcessWithoutNullStreams } from 'node:child_process';
import { abortableSleep, TimeoutError } from '#node/cancellation';
import { messageOf } from '#node/errors';
import { endGroup, startProgram } from '#node/processes';

/** The data of a request or an event. Never code that the other side runs. */
export type Details = Readonly<Record<string, unknown>>;

export interface HelperProgram {
  readonly command: string;
  readonly args: readonly string[];
}

export interface HelperLimits {
  /** The time limit for the start, which a slow disk or a virus scanner can delay. */
  readonly startMs: number;
  /** The time limit for answers that do not depend on the user. */
  readonly answerMs: number;
  /** The pause before a crashed helper is restarted; doubled after each immediate crash. */
  readonly pauseMs: number;
}

const LIMITS: HelperLimits = { startMs: 60_000, answerMs: 30_000, pauseMs: 500 };
const MAX_PAUSE_MS = 60_000;
/** A helper that ran this long did not crash because of its start. */
const STABLE_AFTER_MS = 60_000;

/** The helper has answered a request with an error. */
class Refusal extends Error {}

interface Waiting {
  readonly what: string;
  readonly waitsForUser: boolean;
  readonly resolve: (value: unknown) => void;
  readonly reject: (error: Error) => void;
  timer?: NodeJS.Timeout;
}

interface Request {
  readonly what: string;
  readonly details: Details;
}

type HelperMessage =
  | { readonly id: number; readonly value: unknown }
  | { readonly id: number; readonly error: string }
  | { readonly event: string; readonly details: Details };

/** Parses a line of output. Undefined when it is neither an answer nor an event. */
function parseMessage(line: string): HelperMessage | undefined {
  let message: unknown;
  try {
    message = JSON.parse(line);
  } catch {
    return undefined;
  }
  if (typeof message !== 'object' || message === null) return undefined;
  const { id, ok, value, error, event } = message as Record<string, unknown>;
  if (typeof event === 'string') return { event, details: message as Details };
  if (typeof id !== 'number') return undefined;
  if (ok === true) return { id, value };
  return ok === false ? { id, error: typeof error === 'string' ? error : 'No reason given' } : undefined;
}

const escaped = (character: string): string => `\\u${character.charCodeAt(0).toString(16).padStart(4, '0')}`;

/** Only ASCII, so that the system's code page does not matter. */
const asLine = (message: Details): string =>
  `${JSON.stringify(message).replace(/[\u0080-\uffff]/g, escaped)}\n`;

/**
 * A helper process for functions of the system that Node.js does not offer. It is started at the first request, restarted
 * when it crashes or hangs, and ended with the host.
 */
export class DesktopHelper {
  readonly #limits: HelperLimits;
  readonly #waiting = new Map<number, Waiting>();
  /** Requests that are repeated after a restart, in their original order. */
  readonly #lastingRequests = new Map<string, Request>();
  readonly #listeners = new Map<string, Set<(details: Details) => void>>();
  #child: ChildProcessWithoutNullStreams | undefined;
  #ready = false;
  #startTimer: NodeJS.Timeout | undefined;
  #restart: NodeJS.Timeout | undefined;
  #pauseMs: number;
  #lastId = 0;

  constructor(
    private readonly program: () => HelperProgram,
    limits: Partial<HelperLimits> = {},
  ) {
    this.#limits = { ...LIMITS, ...limits };
    this.#pauseMs = this.#limits.pauseMs;
  }

  /** Sends a request. With `waitsForUser` there is no time limit, because the answer depends on the user. */
  ask(what: string, details: Details = {}, { waitsForUser = false } = {}): Promise<unknown> {
    return this.#send(this.#running(), { what, details }, waitsForUser);
  }

  /**
   * Sends a request that must stay in effect. It is repeated after each restart of the helper, until
   * `forget` is called or the key is used again.
   */
  keep(key: string, what: string, details: Details = {}): Promise<unknown> {
    const child = this.#running();
    const request = { what, details };
    this.#lastingRequests.set(key, request);
    return this.#send(child, request, false);
  }

  forget(key: string): void {
    this.#lastingRequests.delete(key);
  }

  /** Whether the helper runs. If not, there is nothing to undo. */
  get runs(): boolean {
    return this.#child !== undefined;
  }

  listen(event: string, listener: (details: Details) => void): () => void {
    const listeners = this.#listeners.get(event) ?? new Set();
    this.#listeners.set(event, listeners.add(listener));
    return () => void listeners.delete(listener);
  }

  async close(): Promise<void> {
    this.#lastingRequests.clear();
    clearTimeout(this.#restart);
    const child = this.#child;
    if (!child) return;
    const gone = new Promise<void>((resolve) => child.once('close', () => resolve()));
    child.stdin.end(); // tells the helper to remove the tray icon and exit
    await Promise.race([gone, abortableSleep(2000)]);
    await endGroup(child, { graceMs: 0 });
  }

  #running(): ChildProcessWithoutNullStreams {
    if (this.#child) return this.#child;
    clearTimeout(this.#restart);
    const child = this.#start();
    for (const [key, request] of this.#lastingRequests) {
      this.#send(child, request, false).catch((error) => {
        if (!(error instanceof Refusal) || this.#lastingRequests.get(key) !== request) return;
        this.#lastingRequests.delete(key);
        console.warn(`[Desktop] "${request.what}" could not be restored:`, error.message);
      });
    }
    return child;
  }

  #start(): ChildProcessWithoutNullStreams {
    const { command, args } = this.program();
    const child = startProgram(command, args);
    const startedAt = performance.now();
    let errorOutput = '';
    let rest = '';
    this.#child = child;
    this.#ready = false;
    this.#startTimer = setTimeout(() => this.#replace(child), this.#limits.startMs);

    child.stdin.on('error', () => {}); // the exit is handled below
    child.stdout.setEncoding('utf8').on('data', (chunk: string) => {
      const lines = (rest + chunk).split('\n');
      rest = lines.pop() ?? '';
      for (const line of lines) if (line.trim()) this.#handleLine(child, line);
    });
    child.stderr.setEncoding('utf8').on('data', (chunk: string) => {
      errorOutput = (errorOutput + chunk).slice(-2000);
    });
    child.once('error', (error) => this.#ended(child, messageOf(error), startedAt));
    child.once('close', (code, signal) => {
      this.#ended(child, errorOutput.trim() || `exit ${code ?? signal}`, startedAt);
    });
    return child;
  }

  #send(child: ChildProcessWithoutNullStreams, { what, details }: Request, waitsForUser: boolean) {
    const id = ++this.#lastId;
    return new Promise<unknown>((resolve, reject) => {
      const waiting: Waiting = { what, waitsForUser, resolve, reject };
      this.#waiting.set(id, waiting);
      if (this.#ready) this.#startTimeout(child, waiting);
      child.stdin.write(asLine({ ...details, id, do: what }));
    });
  }

  /** Starts the time limit of a request. The helper's own start does not count. */
  #startTimeout(child: ChildProcessWithoutNullStreams, waiting: Waiting): void {
    if (waiting.waitsForUser) return;
    waiting.timer = setTimeout(() => {
      waiting.reject(new TimeoutError(`The desktop did not answer "${waiting.what}" in time`));
      this.#replace(child);
    }, this.#limits.answerMs);
  }

  /** Ends a helper that does not answer, so that a new one can show the tray icon again. */
  #replace(child: ChildProcessWithoutNullStreams): void {
    endGroup(child, { graceMs: 0 }).catch((error) => console.warn('[Desktop]', messageOf(error)));
  }

  #markReady(child: ChildProcessWithoutNullStreams): void {
    this.#ready = true;
    clearTimeout(this.#startTimer);
    for (const waiting of this.#waiting.values()) this.#startTimeout(child, waiting);
  }

  #handleLine(child: ChildProcessWithoutNullStreams, line: string): void {
    const message = parseMessage(line);
    if (!message) {
      console.warn('[Desktop] The helper printed an unexpected line:', line.slice(0, 200));
      return;
    }
    if ('event' in message) {
      if (message.event === 'ready') this.#markReady(child);
      this.#emit(message.event, message.details);
      return;
    }
    const waiting = this.#waiting.get(message.id);
    if (!waiting) return;
    this.#waiting.delete(message.id);
    clearTimeout(waiting.timer);
    if ('error' in message) waiting.reject(new Refusal(message.error));
    else waiting.resolve(message.value);
  }

  #emit(event: string, details: Details): void {
    for (const listener of [...(this.#listeners.get(event) ?? [])]) {
      try {
        listener(details);
      } catch (error) {
        console.error(`[Desktop] "${event}" failed in a listener:`, error);
      }
    }
  }

  #ended(child: ChildProcessWithoutNullStreams, why: string, startedAt: number): void {
    if (this.#child !== child) return;
    this.#child = undefined;
    clearTimeout(this.#startTimer);
    for (const { timer, reject } of this.#waiting.values()) {
      clearTimeout(timer);
      reject(new Error(`The desktop helper ended: ${why}`));
    }
    this.#waiting.clear();
    // A helper that failed to start would fail again, so only the next request restarts it.
    if (this.#lastingRequests.size === 0 || !this.#ready) return;
    console.warn('[Desktop] The helper has ended and will be restarted:', why);
    if (performance.now() - startedAt > STABLE_AFTER_MS) this.#pauseMs = this.#limits.pauseMs;
    this.#restart = setTimeout(() => this.#running(), this.#pauseMs);
    this.#restart.unref();
    this.#pauseMs = Math.min(2 * this.#pauseMs, MAX_PAUSE_MS);
  }
}
