import { appendFileSync, mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';

/** An event as its line in the file tells it. */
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
  /** How many may be handed over and not confirmed yet. */
  readonly maxInflight: number;
  /** Hands an event over; false when it is not taken. */
  readonly send: (entry: OutboxEntry) => Promise<boolean>;
  /** One that was not confirmed for so long is handed over again. */
  readonly ackTimeoutMs?: number;
  readonly now?: () => number;
}

const lineOf = ({ uuid, event, timestamp, properties }: OutboxEntry): string =>
  `${JSON.stringify({ uuid, event, timestamp, properties })}\n`;

/** Nothing for a line that a crash has cut short, or that is not ours. */
function readLine(line: string): OutboxEntry | undefined {
  try {
    const entry = JSON.parse(line);
    return typeof entry?.uuid === 'string' ? entry : undefined;
  } catch {
    return undefined;
  }
}

/**
 * Keeps events until they have arrived, across crashes and restarts. Each is on the disk before `enqueue` returns, also
 * while the application ends; therefore the file is written at once here and not in turn. No operation fails for the
 * file's sake.
 */
export class AnalyticsOutbox {
  /** In the order in which they are sent. */
  #entries = new Map<string, OutboxEntry>();
  /** When each was handed over. */
  readonly #inflight = new Map<string, number>();
  #isDraining = false;
  /** The file does not say what is known here. */
  #isDirty = false;

  constructor(private readonly options: OutboxOptions) {}

  get size(): number {
    return this.#entries.size;
  }

  /** Takes in what earlier runs have left. */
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

  /** Hands events over, the oldest first, until one is not taken or too many are under way. */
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
        // It may have arrived, or been withdrawn, while an earlier one was handed over.
        if (this.#inflight.has(entry.uuid) || !this.#entries.has(entry.uuid)) continue;
        if (!(await send(entry))) return;
        if (this.#entries.has(entry.uuid)) this.#inflight.set(entry.uuid, startedAt);
      }
    } finally {
      this.#isDraining = false;
    }
  }

  /** These have arrived. */
  ack(uuids: readonly string[]): void {
    for (const uuid of uuids) {
      this.#inflight.delete(uuid);
      if (this.#entries.delete(uuid)) this.#isDirty = true;
    }
  }

  /** Takes out of the file what has arrived since. */
  compact(): void {
    if (this.#isDirty) this.#rewrite();
  }

  /** Forgets everything, on the disk too. */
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

  /** What cannot be written stands for the next time. */
  #rewrite(): void {
    const { filePath } = this.options;
    const aside = `${filePath}.tmp`;
    try {
      if (this.#entries.size === 0) {
        for (const path of [aside, filePath]) rmSync(path, { force: true });
      } else {
        mkdirSync(dirname(filePath), { recursive: true });
        writeFileSync(aside, [...this.#entries.values()].map(lineOf).join(''));
        renameSync(aside, filePath);
      }
      this.#isDirty = false;
    } catch {
      this.#isDirty = true;
    }
  }
}
