const LONGEST_WAIT_MS = 30_000;

/**
 * Calls `look` when a task is due by the system clock. `look` runs due tasks and returns the time of the next one. It
 * is called at least every half minute, which also covers suspended computers, changed clocks and times beyond the
 * range of a timer.
 */
export class WallClock {
  #timer: NodeJS.Timeout | undefined;

  constructor(private readonly look: (now: number) => number | undefined) {}

  /** Checks at once, because the tasks have changed. The first call starts the clock. */
  readonly wake = (): void => {
    clearTimeout(this.#timer);
    const now = Date.now();
    let waitMs = LONGEST_WAIT_MS;
    try {
      waitMs = Math.min(waitMs, Math.max(1, (this.look(now) ?? Number.POSITIVE_INFINITY) - now));
    } catch (error) {
      console.error('[WallClock] Could not run the tasks that are due:', error);
    }
    this.#timer = setTimeout(this.wake, waitMs).unref();
  };
}
