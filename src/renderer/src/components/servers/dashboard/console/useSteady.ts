import { useCallback, useLayoutEffect, useRef } from 'react';

/**
 * A function that is the same in every drawing and does what the newest one says. What is given only such functions need
 * not be drawn again for each line of the console.
 */
export function useSteady<Args extends readonly unknown[], Answer>(
  newest: (...args: Args) => Answer,
): (...args: Args) => Answer {
  const current = useRef(newest);
  useLayoutEffect(() => {
    current.current = newest;
  });
  return useCallback((...args) => current.current(...args), []);
}
