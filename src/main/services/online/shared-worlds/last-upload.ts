import { computeDelayMs } from '#node/retry';

/** A server that restarts in this time keeps the host role and uploads nothing in between. */
const DELAY_MS = 4000;
/** Other members cannot host until the upload succeeds. */
const RETRY = { initialDelayMs: 15_000, maxDelayMs: 5 * 60_000, backoffStrategy: 'exponential' } as const;

/** The delay before an upload that other members wait for is tried again. */
export const uploadRetryDelayMs = (failures: number): number => computeDelayMs(failures, RETRY);

export interface LastUploadOptions {
  /** Called when the upload is scheduled. The returned function is called when it has ended or is not needed. */
  readonly onLastUploadDue?: () => () => void;
  readonly lastUploadDelayMs?: number;
}

/** Schedules the last upload after a game, and repeats it until the caller calls `cancel`. */
export class LastUpload {
  #timer: NodeJS.Timeout | undefined;
  #isPaused = false;
  #failures = 0;
  #waiting = new AbortController();
  #endAnnouncement: (() => void) | undefined;

  constructor(
    private readonly run: () => unknown,
    private readonly options: LastUploadOptions,
  ) {}

  /** Whether the upload is scheduled or running, and has not failed yet. */
  get isAnnounced(): boolean {
    return this.#endAnnouncement !== undefined;
  }

  /** Called when a game has ended. */
  announce(): void {
    this.endAnnouncement();
    this.#endAnnouncement = this.options.onLastUploadDue?.();
    this.schedule();
  }

  endAnnouncement(): void {
    this.#endAnnouncement?.();
    this.#endAnnouncement = undefined;
  }

  schedule(ms = this.options.lastUploadDelayMs ?? DELAY_MS): void {
    this.unschedule();
    if (!this.#isPaused) this.#timer = setTimeout(this.run, ms).unref();
  }

  scheduleRetry(): void {
    this.#failures += 1;
    this.schedule(uploadRetryDelayMs(this.#failures));
  }

  /** Repeats the upload earlier than scheduled, as soon as `ready` resolves. */
  retryAfter(ready: (signal: AbortSignal) => Promise<unknown>): void {
    if (this.#isPaused) return;
    this.#waiting = new AbortController();
    ready(this.#waiting.signal).then(this.run, () => {});
  }

  unschedule(): void {
    clearTimeout(this.#timer);
    this.#waiting.abort();
  }

  /** Called when a game starts or the host role is released. */
  cancel(): void {
    this.unschedule();
    this.endAnnouncement();
    this.#failures = 0;
  }

  /** Schedules nothing until `resume` is called. */
  pause(): void {
    this.#isPaused = true;
    this.unschedule();
  }

  resume(): void {
    this.#isPaused = false;
  }
}
