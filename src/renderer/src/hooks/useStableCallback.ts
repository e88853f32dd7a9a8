import { useCallback, useLayoutEffect, useRef } from 'react';

/**
 * A function with a stable identity that always runs the latest version. Memoised components that receive
 * only such functions do not render again with every console line.
 */
export function useStableCallback<Args extends readonly unknown[], Answer>(
  newest: (...args: Args) => Answer,
): (...args: Args) => Answer {
  const current = useRef(newest);
  useLayoutEffect(() => {
    current.current = newest;
  });
  return useCallback((...args) => current.current(...args), []);
}
