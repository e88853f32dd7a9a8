/*
 * Holds the latest failures in memory and mirrors them to a JSON file. Recording is synchronous:
 * it redacts the report, replaces the list with a new trimmed one and restarts a save timer. The
 * file is loaded once, on an explicit call or before the first write, and its entries are merged
 * in front of those already recorded.
 */
import { release } from 'node:os';
import { join } from 'node:path';
import { JsonFile } from '#node/json-file';
import type { ErrorRingEntry } from '#shared/types/contract/app/diagnostics';
import { getDetailedOsInfo } from '../analytics';
import { redactDetails, redactStack, redactText } from '../redaction';
import { generateCorrelationId } from './correlation-id';

const MAX_ENTRIES = 75;
const SAVE_DELAY_MS = 500;

interface FailureReport {
  readonly category: string;
  readonly code: string;
  readonly correlationId: string;
  readonly error: unknown;
  readonly context?: Readonly<Record<string, unknown>>;
}

function firstLineOf(error: unknown): string {
  const message = (error as { message?: unknown } | null | undefined)?.message;
  const text = typeof message === 'string' && message ? message : String(error);
  return text.split(/\r?\n/, 1)[0] ?? '';
}

/** Keeps the last failures across restarts, for support reports. */
export class ErrorRingBufferService {
  readonly #file: JsonFile<readonly ErrorRingEntry[]>;
  #entries: readonly ErrorRingEntry[] = [];
  #loaded: Promise<void> | undefined;
  #pendingSave: NodeJS.Timeout | undefined;
  #saving: Promise<void> | undefined;
  /**
   * Used for entries recorded before loading has finished; they keep this text.
   */
  #os = `${process.platform} ${release()}`;

  constructor(
    userDataDir: string,
    private readonly appVersion: string,
  ) {
    this.#file = new JsonFile(join(userDataDir, 'local_error_ring_buffer.json'), {
      parse: (read) => (Array.isArray(read) ? read : undefined),
      initial: () => [],
      space: 2,
    });
  }

  /** Reads the failures of earlier runs, once, and puts them before those of this run. */
  initialize(): Promise<void> {
    // Keeping the promise lets callers that arrive during the load wait for the same one.
    this.#loaded ??= (async () => {
      const { distro, name, platform } = await getDetailedOsInfo();
      this.#os = `${distro || name} (${platform})`;
      const earlier = await this.#file.read().catch(() => []);
      // `#entries` is read after the waits, so failures recorded meanwhile are kept; 100 earlier
      // and 2 new ones leave 73 earlier and 2 new.
      this.#entries = [...earlier, ...this.#entries].slice(-MAX_ENTRIES);
    })();
    return this.#loaded;
  }

  recordFailure({ category, code, correlationId, error, context }: FailureReport): ErrorRingEntry {
    const now = new Date();
    const stack = error instanceof Error ? error.stack : undefined;
    const entry: ErrorRingEntry = {
      id: generateCorrelationId('err'),
      correlationId,
      timestamp: now.getTime(),
      isoTime: now.toISOString(),
      category,
      code,
      message: redactText(firstLineOf(error)),
      appVersion: this.appVersion,
      os: this.#os,
      ...(stack && { redactedStack: redactStack(stack) }),
      ...(context && { context: redactDetails(context) }),
    };
    this.#entries = [...this.#entries, entry].slice(-MAX_ENTRIES);
    clearTimeout(this.#pendingSave);
    this.#pendingSave = setTimeout(() => void this.flush(), SAVE_DELAY_MS);
    return entry;
  }

  /** The latest failures, newest first. */
  getRecentErrors(limit = 50): readonly ErrorRingEntry[] {
    // Without the lower bound, a negative limit would count from the end and return entries.
    return this.#entries.toReversed().slice(0, Math.max(0, limit));
  }

  async clearErrors(): Promise<void> {
    // A load that finished after the clearing would bring the earlier failures back.
    await this.initialize();
    this.#entries = [];
    await this.#save();
  }

  /** Saves pending changes at once and waits for them. */
  async flush(): Promise<void> {
    // The handle is still set when the timer itself calls this, so that call saves too. With
    // nothing pending, only a save already running is awaited.
    if (this.#pendingSave !== undefined) this.#saving = this.#save();
    await this.#saving;
  }

  async #save(): Promise<void> {
    // Done before the first wait, so a failure recorded during the save sets a new timer that
    // stays pending.
    clearTimeout(this.#pendingSave);
    this.#pendingSave = undefined;
    // Saving before the earlier failures are read would delete them.
    await this.initialize();
    // A failure to save is ignored; the list stays in memory.
    await this.#file.write(this.#entries).catch(() => {});
  }
}
