import { appendFileSync, mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';

/** An event as stored in one line of the file. */
export interface OutboxEntry {
  readonly uuid: string;
  readonly event: string;
  /** Milliseconds since 1970. */
  readonly timestamp: number;
  readonly properties: Readonly<Record<string, unknown>>;
}

interface OutboxOptions {
  readonly filePath: string;
  readonly maxEvents: number;
  readonly ttlMs: number;
  /** How many events may be sent without being confirmed yet. */
  readonly maxInflight: number;
  /** Sends an event. Returns false when the event was not accepted. */
  readonly send: (entry: OutboxEntry) => Promise<boolean>;
  /** An event that is not confirmed after this time is sent again. */
  readonly ackTimeoutMs?: number;
  readonly now?: () => number;
}

const lineOf = ({ uuid, event, timestamp, properties }: OutboxEntry): string =>
  `${JSON.stringify({ uuid, event, timestamp, properties })}\n`;

/** Returns undefined for a line that is incomplete after a crash, or invalid. */
function readLine(line: string): OutboxEntry | undefined {
  try {
    const entry = JSON.parse(line);
    return typeof entry?.uuid === 'string' ? entry : undefined;
  } catch {
    return undefined;
  }
}

/**
 * Stores events until the service has confirmed them, across crashes and restarts. An event is on the disk
 * when `enqueue` returns, even while the application quits; therefore the file is written synchronously. No
 * method throws when the file cannot be written.
 */
export class AnalyticsOutbox {
  /** In the order in which they are sent. */
  #entries = new Map<string, OutboxEntry>();
  /** When each event was sent. */
  readonly #inflight = new Map<string, number>();
  #isDraining = false;
  /** Whether the file differs from the entries in memory. */
  #isDirty = false;

  constructor(private readonly options: OutboxOptions) {}

  get size(): number {
    return this.#entries.size;
  }

  /** Loads the events of earlier runs. */
  load(): void {
    this.#entries.clear();
    let text: string;
    try {
      text = readFileSync(this.options.filePath, 'utf8');
    } catch {
      return;
    }
    for (const line of text.split('\n')) {
      const entry = readLine(line);
      if (entry && !this.#entries.has(entry.uuid)) this.#entries.set(entry.uuid, entry);
    }
    this.#applyCaps();
    this.#rewrite();
  }

  enqueue(entry: OutboxEntry): void {
    if (this.#entries.has(entry.uuid)) return;
    this.#entries.set(entry.uuid, entry);
    try {
      mkdirSync(dirname(this.options.filePath), { recursive: true });
      appendFileSync(this.options.filePath, lineOf(entry));
    } catch {
      this.#isDirty = true;
    }
    if (this.#entries.size <= this.options.maxEvents) return;
    this.#applyCaps();
    this.#isDirty = true;
  }

  /** Sends events, oldest first, until one is not accepted or too many are unconfirmed. */
  async drain(): Promise<void> {
    if (this.#isDraining) return;
    this.#isDraining = true;
    try {
      const { ackTimeoutMs = 60_000, maxInflight, send } = this.options;
      const startedAt = this.#now();
      for (const [uuid, at] of this.#inflight) {
        if (startedAt - at > ackTimeoutMs) this.#inflight.delete(uuid);
      }
      for (const entry of [...this.#entries.values()]) {
        if (this.#inflight.size >= maxInflight) return;
        // The event may have been confirmed or deleted while an earlier one was sent.
        if (this.#inflight.has(entry.uuid) || !this.#entries.has(entry.uuid)) continue;
        if (!(await send(entry))) return;
        if (this.#entries.has(entry.uuid)) this.#inflight.set(entry.uuid, startedAt);
      }
    } finally {
      this.#isDraining = false;
    }
  }

  /** The service has confirmed these events. */
  ack(uuids: readonly string[]): void {
    for (const uuid of uuids) {
      this.#inflight.delete(uuid);
      if (this.#entries.delete(uuid)) this.#isDirty = true;
    }
  }

  /** Removes confirmed events from the file. */
  compact(): void {
    if (this.#isDirty) this.#rewrite();
  }

  /** Deletes all events, in memory and on the disk. */
  purge(): void {
    this.#entries.clear();
    this.#inflight.clear();
    this.#rewrite();
  }

  #now(): number {
    return (this.options.now ?? Date.now)();
  }

  #applyCaps(): void {
    const oldest = this.#now() - this.options.ttlMs;
    const fresh = [...this.#entries].filter(([, { timestamp }]) => timestamp >= oldest);
    this.#entries = new Map(fresh.slice(-this.options.maxEvents));
  }

  /** When the file cannot be written, the next call tries again. */
  #rewrite(): void {
    const { filePath } = this.options;
    const temporaryPath = `${filePath}.tmp`;
    try {
      if (this.#entries.size === 0) {
        for (const path of [temporaryPath, filePath]) rmSync(path, { force: true });
      } else {
        mkdirSync(dirname(filePath), { recursive: true });
        writeFileSync(temporaryPath, [...this.#entries.values()].map(lineOf).join(''));
        renameSync(temporaryPath, filePath);
      }
      this.#isDirty = false;
    } catch {
      this.#isDirty = true;
    }
  }
}
