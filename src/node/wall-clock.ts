const LONGEST_WAIT_MS = 30_000;

/**
 * Calls `look` when something is due by the clock on the wall. `look` does what is due and returns when the next thing
 * will be. It is called at least every half minute: so a computer that slept, a clock that was set and instants beyond
 * the reach of a timer need no care of their own.
 */
export class WallClock {
  #timer: NodeJS.Timeout | undefined;

  constructor(private readonly look: (now: number) => number | undefined) {}

  /** Looks now, because something has changed. The first call starts the clock. */
  readonly wake = (): void => {
    clearTimeout(this.#timer);
    const now = Date.now();
    let waitMs = LONGEST_WAIT_MS;
    try {
      waitMs = Math.min(waitMs, Math.max(1, (this.look(now) ?? Number.POSITIVE_INFINITY) - now));
    } catch (error) {
      console.error('[WallClock]', error);
    }
    this.#timer = setTimeout(this.wake, waitMs).unref();
  };
}
