import { appendFileSync, renameSync, statSync } from 'node:fs';
import { open, readFile, stat, truncate } from 'node:fs/promises';
import { join } from 'node:path';
import { inspect } from 'node:util';
import { messageOf } from '#node/errors';
import { renameWhenFree } from '#node/safe-file';
import { SerialQueue } from '#node/serial-queue';

const MAX_FILE_SIZE_BYTES = 5 * 1024 * 1024;
const MAX_OUTPUT_BYTES = 2 * MAX_FILE_SIZE_BYTES;
/** In characters of at most three bytes each, so that the pending text always fits into an empty file. */
const MAX_PENDING_LENGTH = MAX_FILE_SIZE_BYTES / 4;
const PAUSE_MS = 100;
const PAUSE_AFTER_FAILURE_MS = 10_000;

/** The last bytes of a text, cut between characters. */
function lastBytes(text: string, most: number): string {
  const bytes = Buffer.from(text);
  let start = Math.max(0, bytes.length - most);
  while (start > 0 && ((bytes[start] ?? 0) & 0xc0) === 0x80) start++;
  return bytes.toString('utf8', start);
}

/**
 * Copies everything that the host writes to stdout and stderr into `app-console.log`, without secrets, for
 * support. Callers never wait for the file and never see its errors. The current and the old file together
 * stay below 10 MiB.
 */
export class AppConsoleLogger {
  readonly #path: string;
  readonly #oldPath: string;
  /** Text that is not in the file yet. If the file cannot be written for long, only the newest text is kept. */
  #pending = '';
  #mayStore = false;
  #next: NodeJS.Timeout | undefined;
  readonly #writeQueue = new SerialQueue();
  /** Writes to stderr without copying the text into this log. */
  #writeToTerminal: ((text: string) => boolean) | undefined;

  constructor(
    folder: string,
    private readonly redact: (text: string) => string,
  ) {
    this.#path = join(folder, 'app-console.log');
    this.#oldPath = join(folder, 'app-console.old.log');
  }

  /** Starts to copy the output. */
  initialize(): void {
    if (this.#writeToTerminal) return;
    this.#writeToTerminal = process.stderr.write.bind(process.stderr);
    for (const stream of [process.stdout, process.stderr]) {
      const write = stream.write.bind(stream) as (...args: unknown[]) => boolean;
      stream.write = (chunk: string | Uint8Array, ...rest: unknown[]) => {
        this.#record(chunk);
        return write(chunk, ...rest);
      };
      // The terminal that reads the output may close while servers run.
      stream.on('error', () => {});
    }
    // Node prints uncaught errors without going through `stream.write`.
    process.on('uncaughtExceptionMonitor', (error) => this.#record(`Uncaught ${inspect(error)}\n`));
    process.on('exit', () => this.#storeAtExit());
  }

  /**
   * Starts to write to the file. Only the running application may call this: a second start, which exits at
   * once, would write into the same files.
   */
  openFile(): void {
    this.#mayStore = true;
    this.#scheduleStore();
  }

  /** The output of this run and the previous one, for a support report. */
  async getConsoleOutput(): Promise<string> {
    await this.#store();
    const { size = 0 } = await stat(this.#oldPath).catch(() => ({ size: 0 }));
    const isOldFit = size > 0 && size < MAX_FILE_SIZE_BYTES;
    const old = isOldFit ? await readFile(this.#oldPath, 'utf8').catch(() => '') : '';
    const current = await readFile(this.#path, 'utf8').catch(() => '');
    const parts = [
      old && `=== PREVIOUS RUN CONSOLE OUTPUT (app-console.old.log) ===\n${old}`,
      current.trim() && `=== CURRENT RUN CONSOLE OUTPUT (app-console.log) ===\n${current}`,
      this.#pending,
    ];
    const output = parts.filter(Boolean).join('\n\n');
    return output.trim() ? lastBytes(output, MAX_OUTPUT_BYTES) : 'No console output recorded.';
  }

  #record(chunk: string | Uint8Array): void {
    try {
      const text = typeof chunk === 'string' ? chunk : Buffer.from(chunk).toString();
      // Cut before redaction and at the end: a secret without its beginning would not be recognised.
      this.#addPending(this.redact(text.slice(0, MAX_PENDING_LENGTH)));
      this.#scheduleStore();
    } catch {
      // The text is still printed.
    }
  }

  #addPending(text: string): void {
    this.#pending += text;
    // Cut to half, so that a flood of output does not cause a cut at every line.
    if (this.#pending.length > MAX_PENDING_LENGTH)
      this.#pending = this.#pending.slice(-MAX_PENDING_LENGTH / 2);
  }

  #scheduleStore(pauseMs = PAUSE_MS): void {
    if (!this.#mayStore || !this.#pending) return;
    this.#next ??= setTimeout(async () => {
      const isStored = await this.#store();
      this.#next = undefined;
      this.#scheduleStore(isStored ? PAUSE_MS : PAUSE_AFTER_FAILURE_MS);
    }, pauseMs).unref();
  }

  /** Returns false when the file could not be written; the text stays pending. */
  async #store(): Promise<boolean> {
    if (!this.#mayStore) return false;
    try {
      await this.#writeQueue.run(() => this.#append());
      return true;
    } catch (error) {
      this.#writeToTerminal?.(`[AppConsoleLogger Error] ${messageOf(error)}\n`);
      return false;
    }
  }

  async #append(): Promise<void> {
    if (!this.#pending) return;
    const file = await open(this.#path, 'a');
    try {
      const { size } = await file.stat();
      // No `await` until the write, so that exactly the measured text is written.
      if (size === 0 || size + Buffer.byteLength(this.#pending) <= MAX_FILE_SIZE_BYTES) {
        const text = this.#pending;
        this.#pending = '';
        try {
          return await file.appendFile(text);
        } catch (error) {
          const since = this.#pending;
          this.#pending = '';
          this.#addPending(text + since);
          throw error;
        }
      }
    } finally {
      await file.close();
    }
    await this.#rotate();
    await this.#append();
  }

  async #rotate(): Promise<void> {
    // When the file cannot be renamed, it is emptied, or it would fill the disk.
    await renameWhenFree(this.#path, this.#oldPath).catch(() => truncate(this.#path));
  }

  /** Writes the last lines at exit, because they explain a crash best. */
  #storeAtExit(): void {
    if (!this.#mayStore || !this.#pending) return;
    try {
      const size = statSync(this.#path, { throwIfNoEntry: false })?.size ?? 0;
      if (size + Buffer.byteLength(this.#pending) > MAX_FILE_SIZE_BYTES)
        renameSync(this.#path, this.#oldPath);
      appendFileSync(this.#path, this.#pending);
    } catch {
      // The process is ending, so the error cannot be reported.
    }
  }
}
