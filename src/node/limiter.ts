type Limiter = <Value>(task: () => Promise<Value>) => Promise<Value>;

/** Runs so many tasks at a time. The others wait, in the order in which they came. */
export function createLimiter(most: number): Limiter {
  const waiting: (() => void)[] = [];
  let running = 0;
  return async (task) => {
    // Whoever finishes hands the place on, so that nobody who comes just then takes it.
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
