const MAX_EVENTS_PER_MINUTE = 10;
const RATE_LIMIT_MINUTE_MS = 60_000;
const MAX_EVENTS_PER_DAY = 120;
const RATE_LIMIT_DAY_MS = 86_400_000;

const LIMITS = [
  { kind: 'minute', max: MAX_EVENTS_PER_MINUTE, length: RATE_LIMIT_MINUTE_MS },
  { kind: 'day', max: MAX_EVENTS_PER_DAY, length: RATE_LIMIT_DAY_MS },
] as const;

/** Limits events per minute and per day, each counted from the first event of the period. */
export class EventRateLimit {
  readonly #windows = new Map<string, { count: number; readonly resetAt: number }>();

  /** Counts an event and returns true, or returns false when a limit is reached. */
  admit(id: string, now: number): boolean {
    const windows = LIMITS.map(({ kind, max, length }) => {
      const key = `${id}:${kind}`;
      const running = this.#windows.get(key);
      return {
        key,
        max,
        window: running && now < running.resetAt ? running : { count: 0, resetAt: now + length },
      };
    });
    if (windows.some(({ window, max }) => window.count >= max)) return false;
    for (const { key, window } of windows) {
      window.count += 1;
      this.#windows.set(key, window);
    }
    return true;
  }
}
