const MIN_INTERVAL_MS = 1000;

interface Pinger {
  /** Reports user input. */
  readonly ping: () => void;
  readonly dispose: () => void;
}

/**
 * Reports the user's input at most once a second: the first at once, later ones together, with the age of the
 * latest.
 */
export function createInputPinger(send: (agoMs: number) => void, now = () => performance.now()): Pinger {
  let lastSent = Number.NEGATIVE_INFINITY;
  let lastInput = 0;
  let pending: ReturnType<typeof setTimeout> | undefined;

  const sendPending = () => {
    pending = undefined;
    lastSent = now();
    send(Math.max(0, lastSent - lastInput));
  };
  return {
    ping: () => {
      lastInput = now();
      const since = lastInput - lastSent;
      if (pending !== undefined) return;
      if (since < MIN_INTERVAL_MS) {
        pending = setTimeout(sendPending, MIN_INTERVAL_MS - since);
        return;
      }
      lastSent = lastInput;
      send(0);
    },
    dispose: () => clearTimeout(pending),
  };
}
