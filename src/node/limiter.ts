type Limiter = <Value>(task: () => Promise<Value>) => Promise<Value>;

/** Runs at most this number of tasks at a time. The others wait in the order of their arrival. */
export function createLimiter(most: number): Limiter {
  const waiting: (() => void)[] = [];
  let running = 0;
  return async (task) => {
    // A finished task passes its place to the next waiting one, so that a new task cannot take it.
    if (running >= most) await new Promise<void>((resolve) => waiting.push(resolve));
    else running += 1;
    try {
      return await task();
    } finally {
      const next = waiting.shift();
      if (next) next();
      else running -= 1;
    }
  };
}
