import { appendFileSync, renameSync, statSync } from 'node:fs';
import { open, readFile, stat, truncate } from 'node:fs/promises';
import { join } from 'node:path';
import { inspect } from 'node:util';
import { messageOf } from '#node/errors';
import { renameWhenFree } from '#node/safe-file';
import { SerialQueue } from '#node/serial-queue';

const MAX_FILE_SIZE_BYTES = 5 * 1024 * 1024;
const MAX_OUTPUT_BYTES = 2 * MAX_FILE_SIZE_BYTES;
/** In characters, of which each becomes at most three bytes: what waits always finds room in an empty file. */
const MOST_WAITING = MAX_FILE_SIZE_BYTES / 4;
const PAUSE_MS = 100;
const PAUSE_AFTER_FAILURE_MS = 10_000;

/** The end of a text, without a character that the cut would break. */
function lastBytes(text: string, most: number): string {
  const bytes = Buffer.from(text);
  let start = Math.max(0, bytes.length - most);
  while (start > 0 && ((bytes[start] ?? 0) & 0xc0) === 0x80) start++;
  return bytes.toString('utf8', start);
}

/**
 * Keeps for support what the host says: all that goes to its two outputs goes into `app-console.log` as well, without
 * secrets. The host never waits for it and hears of no failure here; the two files together stay below 10 MiB.
 */
export class AppConsoleLogger {
  readonly #path: string;
  readonly #oldPath: string;
  /** What was said and is not in the file yet. The newest stays when the file refuses for long. */
  #waiting = '';
  #mayStore = false;
  #next: NodeJS.Timeout | undefined;
  readonly #stores = new SerialQueue();
  /** The error output itself, past this log. */
  #terminal: ((text: string) => boolean) | undefined;

  constructor(
    folder: string,
    private readonly redact: (text: string) => string,
  ) {
    this.#path = join(folder, 'app-console.log');
    this.#oldPath = join(folder, 'app-console.old.log');
  }

  /** Listens from now on. */
  initialize(): void {
    if (this.#terminal) return;
    this.#terminal = process.stderr.write.bind(process.stderr);
    for (const stream of [process.stdout, process.stderr]) {
      const write = stream.write.bind(stream) as (...args: unknown[]) => boolean;
      stream.write = (chunk: string | Uint8Array, ...rest: unknown[]) => {
        this.#take(chunk);
        return write(chunk, ...rest);
      };
      // Whoever read along may be gone while servers run.
      stream.on('error', () => {});
    }
    // The runtime tells this past the two outputs.
    process.on('uncaughtExceptionMonitor', (error) => this.#take(`Uncaught ${inspect(error)}\n`));
    process.on('exit', () => this.#storeLast());
  }

  /**
   * What was said goes into the file, now and from now on. Only the running application may do this: another start of
   * it, which gives way at once, would get into its files.
   */
  openFile(): void {
    this.#mayStore = true;
    this.#storeSoon();
  }

  /** All that is known of this run and the one before, for a report. */
  async getConsoleOutput(): Promise<string> {
    await this.#store();
    const { size = 0 } = await stat(this.#oldPath).catch(() => ({ size: 0 }));
    const isOldFit = size > 0 && size < MAX_FILE_SIZE_BYTES;
    const old = isOldFit ? await readFile(this.#oldPath, 'utf8').catch(() => '') : '';
    const current = await readFile(this.#path, 'utf8').catch(() => '');
    const parts = [
      old && `=== PREVIOUS RUN CONSOLE OUTPUT (app-console.old.log) ===\n${old}`,
      current.trim() && `=== CURRENT RUN CONSOLE OUTPUT (app-console.log) ===\n${current}`,
      this.#waiting,
    ];
    const output = parts.filter(Boolean).join('\n\n');
    return output.trim() ? lastBytes(output, MAX_OUTPUT_BYTES) : 'No console output recorded.';
  }

  #take(chunk: string | Uint8Array): void {
    try {
      const text = typeof chunk === 'string' ? chunk : Buffer.from(chunk).toString();
      // Cut at its end: without its beginning, a secret would not be known for one.
      this.#keep(this.redact(text.slice(0, MOST_WAITING)));
      this.#storeSoon();
    } catch {
      // What cannot be kept is still said.
    }
  }

  #keep(text: string): void {
    this.#waiting += text;
    // By half, so that a flood is not cut at each of its lines.
    if (this.#waiting.length > MOST_WAITING) this.#waiting = this.#waiting.slice(-MOST_WAITING / 2);
  }

  #storeSoon(pauseMs = PAUSE_MS): void {
    if (!this.#mayStore || !this.#waiting) return;
    this.#next ??= setTimeout(async () => {
      const isStored = await this.#store();
      this.#next = undefined;
      this.#storeSoon(isStored ? PAUSE_MS : PAUSE_AFTER_FAILURE_MS);
    }, pauseMs).unref();
  }

  /** False when the file refuses; then everything goes on waiting. */
  async #store(): Promise<boolean> {
    if (!this.#mayStore) return false;
    try {
      await this.#stores.run(() => this.#append());
      return true;
    } catch (error) {
      this.#terminal?.(`[AppConsoleLogger Error] ${messageOf(error)}\n`);
      return false;
    }
  }

  async #append(): Promise<void> {
    if (!this.#waiting) return;
    const file = await open(this.#path, 'a');
    try {
      const { size } = await file.stat();
      // From here to the writing, nothing more can be said: what is measured is what is written.
      if (size === 0 || size + Buffer.byteLength(this.#waiting) <= MAX_FILE_SIZE_BYTES) {
        const text = this.#waiting;
        this.#waiting = '';
        try {
          return await file.appendFile(text);
        } catch (error) {
          const since = this.#waiting;
          this.#waiting = '';
          this.#keep(text + since);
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
    // A file that cannot be moved away is emptied. It would fill the disk otherwise.
    await renameWhenFree(this.#path, this.#oldPath).catch(() => truncate(this.#path));
  }

  /** The last words tell most about an end that nobody wanted. */
  #storeLast(): void {
    if (!this.#mayStore || !this.#waiting) return;
    try {
      const size = statSync(this.#path, { throwIfNoEntry: false })?.size ?? 0;
      if (size + Buffer.byteLength(this.#waiting) > MAX_FILE_SIZE_BYTES)
        renameSync(this.#path, this.#oldPath);
      appendFileSync(this.#path, this.#waiting);
    } catch {
      // There is nobody left to tell.
    }
  }
}
