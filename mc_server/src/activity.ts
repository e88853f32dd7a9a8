const IDLE_LIMIT_MS = 60_000;
const WATCHDOG_TICK_MS = 10_000;

/* The service ends after an idle minute. Each kind of activity is counted here. */
let lastActivity = Date.now();
let jobs = 0;
let requests = 0;

export function touchActivity(): void {
  lastActivity = Date.now();
}

/** Counts one activity as running until the returned function is called. Calling that twice is harmless. */
function count(change: (by: 1 | -1) => void): () => void {
  change(1);
  touchActivity();
  let ended = false;
  return () => {
    if (ended) return;
    ended = true;
    change(-1);
    touchActivity();
  };
}

/** A running job keeps the service alive even when no requests arrive. */
export const beginJob = (): (() => void) =>
  count((by) => {
    jobs += by;
  });

export const beginRequest = (): (() => void) =>
  count((by) => {
    requests += by;
  });

/** Runs `whenIdle` once nothing was under way for a minute. */
export function startIdleWatchdog(isServerRunning: () => boolean, whenIdle: () => void): void {
  let lastTick = Date.now();
  const timer = setInterval(() => {
    const sinceTick = Date.now() - lastTick;
    lastTick += sinceTick;
    // The time in which the computer sleeps does not count.
    const hasSlept = sinceTick > 2 * WATCHDOG_TICK_MS;
    if (hasSlept || isServerRunning() || jobs > 0 || requests > 0) return touchActivity();
    if (Date.now() - lastActivity < IDLE_LIMIT_MS) return;
    clearInterval(timer);
    whenIdle();
  }, WATCHDOG_TICK_MS);
  timer.unref();
}
