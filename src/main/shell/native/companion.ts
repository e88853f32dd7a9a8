import type { ChildProcessWithoutNullStreams } from 'node:child_process';
import { abortableSleep, TimeoutError } from '#node/cancellation';
import { messageOf } from '#node/errors';
import { endGroup, startProgram } from '#node/processes';

/** What goes along with a request, and what an event tells: data only, never text that the other side runs. */
export type Details = Readonly<Record<string, unknown>>;

export interface CompanionProgram {
  readonly command: string;
  readonly args: readonly string[];
}

export interface CompanionLimits {
  /** How long a start may take. Windows compiles the companion first. */
  readonly startMs: number;
  /** How long an answer may take that does not wait for the user. */
  readonly answerMs: number;
  /** The pause before the companion is started again after it died; doubled while it dies at once. */
  readonly pauseMs: number;
}

const LIMITS: CompanionLimits = { startMs: 120_000, answerMs: 30_000, pauseMs: 500 };
const LONGEST_PAUSE_MS = 60_000;
/** Who ran this long did not die of its start. */
const STEADY_MS = 60_000;

/** The companion runs and says no. */
class Refusal extends Error {}

interface Waiting {
  readonly what: string;
  readonly patient: boolean;
  readonly resolve: (value: unknown) => void;
  readonly reject: (error: Error) => void;
  timer?: NodeJS.Timeout;
}

interface Request {
  readonly what: string;
  readonly details: Details;
}

type Said =
  | { readonly id: number; readonly value: unknown }
  | { readonly id: number; readonly error: string }
  | { readonly event: string; readonly details: Details };

/** Undefined for everything that is not an answer or an event. */
function understand(line: string): Said | undefined {
  let said: unknown;
  try {
    said = JSON.parse(line);
  } catch {
    return undefined;
  }
  if (typeof said !== 'object' || said === null) return undefined;
  const { id, ok, value, error, event } = said as Record<string, unknown>;
  if (typeof event === 'string') return { event, details: said as Details };
  if (typeof id !== 'number') return undefined;
  if (ok === true) return { id, value };
  return ok === false ? { id, error: typeof error === 'string' ? error : 'No reason given' } : undefined;
}

const escaped = (character: string): string => `\\u${character.charCodeAt(0).toString(16).padStart(4, '0')}`;

/** ASCII alone: whatever code page a system reads with, it reads the same. */
const asLine = (message: Details): string =>
  `${JSON.stringify(message).replace(/[\u0080-\uffff]/g, escaped)}\n`;

/**
 * The program that does for the host what only the system's own script language can: started when it is first
 * needed, started again when it died or hangs, ended with the host.
 */
export class Companion {
  readonly #limits: CompanionLimits;
  readonly #waiting = new Map<number, Waiting>();
  /** In the order in which they were first asked for. */
  readonly #kept = new Map<string, Request>();
  readonly #listeners = new Map<string, Set<(details: Details) => void>>();
  #child: ChildProcessWithoutNullStreams | undefined;
  #ready = false;
  #startTimer: NodeJS.Timeout | undefined;
  #restart: NodeJS.Timeout | undefined;
  #pauseMs: number;
  #lastId = 0;

  constructor(
    private readonly program: () => CompanionProgram,
    limits: Partial<CompanionLimits> = {},
  ) {
    this.#limits = { ...LIMITS, ...limits };
    this.#pauseMs = this.#limits.pauseMs;
  }

  /** A `patient` request waits for the user and has no time-out. */
  ask(what: string, details: Details = {}, { patient = false } = {}): Promise<unknown> {
    return this.#send(this.#running(), { what, details }, patient);
  }

  /**
   * Asks for something that is to last: it is asked for again whenever the companion had to be started anew, until
   * it is forgotten or something else is kept under the same key.
   */
  keep(key: string, what: string, details: Details = {}): Promise<unknown> {
    const child = this.#running();
    const request = { what, details };
    this.#kept.set(key, request);
    return this.#send(child, request, false);
  }

  forget(key: string): void {
    this.#kept.delete(key);
  }

  /** Nothing needs undoing in a companion that does not run. */
  get runs(): boolean {
    return this.#child !== undefined;
  }

  listen(event: string, listener: (details: Details) => void): () => void {
    const listeners = this.#listeners.get(event) ?? new Set();
    this.#listeners.set(event, listeners.add(listener));
    return () => void listeners.delete(listener);
  }

  async close(): Promise<void> {
    this.#kept.clear();
    clearTimeout(this.#restart);
    const child = this.#child;
    if (!child) return;
    const gone = new Promise<void>((resolve) => child.once('close', () => resolve()));
    child.stdin.end(); // its sign to take the icon out of the tray and leave
    await Promise.race([gone, abortableSleep(2000)]);
    await endGroup(child, { graceMs: 0 });
  }

  #running(): ChildProcessWithoutNullStreams {
    if (this.#child) return this.#child;
    clearTimeout(this.#restart);
    const child = this.#start();
    for (const [key, request] of this.#kept) {
      this.#send(child, request, false).catch((error) => {
        if (!(error instanceof Refusal) || this.#kept.get(key) !== request) return;
        this.#kept.delete(key);
        console.warn(`[Desktop] "${request.what}" could not be restored:`, error.message);
      });
    }
    return child;
  }

  #start(): ChildProcessWithoutNullStreams {
    const { command, args } = this.program();
    const child = startProgram(command, args);
    const startedAt = performance.now();
    let complaints = '';
    let rest = '';
    this.#child = child;
    this.#ready = false;
    this.#startTimer = setTimeout(() => this.#replace(child), this.#limits.startMs);

    child.stdin.on('error', () => {}); // its end is told below
    child.stdout.setEncoding('utf8').on('data', (chunk: string) => {
      const lines = (rest + chunk).split('\n');
      rest = lines.pop() ?? '';
      for (const line of lines) if (line.trim()) this.#hear(child, line);
    });
    child.stderr.setEncoding('utf8').on('data', (chunk: string) => {
      complaints = (complaints + chunk).slice(-2000);
    });
    child.once('error', (error) => this.#ended(child, messageOf(error), startedAt));
    child.once('close', (code, signal) => {
      this.#ended(child, complaints.trim() || `exit ${code ?? signal}`, startedAt);
    });
    return child;
  }

  #send(child: ChildProcessWithoutNullStreams, { what, details }: Request, patient: boolean) {
    const id = ++this.#lastId;
    return new Promise<unknown>((resolve, reject) => {
      const waiting: Waiting = { what, patient, resolve, reject };
      this.#waiting.set(id, waiting);
      if (this.#ready) this.#limit(child, waiting);
      child.stdin.write(asLine({ ...details, id, do: what }));
    });
  }

  /** Begins when the companion can hear, not when it is started. */
  #limit(child: ChildProcessWithoutNullStreams, waiting: Waiting): void {
    if (waiting.patient) return;
    waiting.timer = setTimeout(() => {
      waiting.reject(new TimeoutError(`The desktop did not answer "${waiting.what}" in time`));
      this.#replace(child);
    }, this.#limits.answerMs);
  }

  /** Who does not answer in time hangs, and takes the tray icon with it: a new one does better. */
  #replace(child: ChildProcessWithoutNullStreams): void {
    endGroup(child, { graceMs: 0 }).catch((error) => console.warn('[Desktop]', messageOf(error)));
  }

  #begin(child: ChildProcessWithoutNullStreams): void {
    this.#ready = true;
    clearTimeout(this.#startTimer);
    for (const waiting of this.#waiting.values()) this.#limit(child, waiting);
  }

  #hear(child: ChildProcessWithoutNullStreams, line: string): void {
    const said = understand(line);
    if (!said) {
      console.warn('[Desktop] The companion said something else:', line.slice(0, 200));
      return;
    }
    if ('event' in said) {
      if (said.event === 'ready') this.#begin(child);
      this.#tell(said.event, said.details);
      return;
    }
    const waiting = this.#waiting.get(said.id);
    if (!waiting) return;
    this.#waiting.delete(said.id);
    clearTimeout(waiting.timer);
    if ('error' in said) waiting.reject(new Refusal(said.error));
    else waiting.resolve(said.value);
  }

  #tell(event: string, details: Details): void {
    for (const listener of [...(this.#listeners.get(event) ?? [])]) {
      try {
        listener(details);
      } catch (error) {
        console.error(`[Desktop] "${event}" could not be handled:`, error);
      }
    }
  }

  #ended(child: ChildProcessWithoutNullStreams, why: string, startedAt: number): void {
    if (this.#child !== child) return;
    this.#child = undefined;
    clearTimeout(this.#startTimer);
    for (const { timer, reject } of this.#waiting.values()) {
      clearTimeout(timer);
      reject(new Error(`The desktop's companion ended: ${why}`));
    }
    this.#waiting.clear();
    // One that never got as far as listening would not do so now either; the next request tries.
    if (this.#kept.size === 0 || !this.#ready) return;
    console.warn('[Desktop] The companion ended and is started again:', why);
    if (performance.now() - startedAt > STEADY_MS) this.#pauseMs = this.#limits.pauseMs;
    this.#restart = setTimeout(() => this.#running(), this.#pauseMs);
    this.#restart.unref();
    this.#pauseMs = Math.min(2 * this.#pauseMs, LONGEST_PAUSE_MS);
  }
}
