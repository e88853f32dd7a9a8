const LEAST_BETWEEN_MS = 1000;

interface Pinger {
  /** The user has done something. */
  readonly ping: () => void;
  readonly dispose: () => void;
}

/**
 * Tells of the user's input once a second at most: of the first at once, and of those that follow together, with how
 * long ago the newest one was.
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
      if (since < LEAST_BETWEEN_MS) {
        pending = setTimeout(sendPending, LEAST_BETWEEN_MS - since);
        return;
      }
      lastSent = lastInput;
      send(0);
    },
    dispose: () => clearTimeout(pending),
  };
}
