import { useCallback, useState } from 'react';

const STEP = 30;

/**
 * The first rows of a long list, and an end marker that adds more rows when it scrolls into view. Drawing
 * hundreds of rows at once would block the window at each change.
 */
export function useIncrementalRows<Row>(rows: readonly Row[]) {
  const [count, setCount] = useState(STEP);
  const watch = useCallback((end: HTMLElement | null) => {
    if (!end) return;
    const observer = new IntersectionObserver((seen) => {
      if (seen.some(({ isIntersecting }) => isIntersecting)) setCount((drawn) => drawn + STEP);
    });
    observer.observe(end);
    return () => observer.disconnect();
  }, []);
  return {
    drawn: rows.slice(0, count),
    // A new key creates a new element, so that a marker still in view is observed again.
    end: rows.length > count && <li key={`end ${count}`} ref={watch} aria-hidden className="h-px" />,
  };
}
