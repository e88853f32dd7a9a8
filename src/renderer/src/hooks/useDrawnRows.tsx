import { useCallback, useState } from 'react';

const STEP = 30;

/**
 * The first rows of a long list, and what stands at their end: as soon as that comes into view, more rows are drawn. A
 * list of hundreds would hold the window up at each change.
 */
export function useDrawnRows<Row>(rows: readonly Row[]) {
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
    // Another element each time, so that one that stays in view is seen again.
    end: rows.length > count && <li key={`end ${count}`} ref={watch} aria-hidden className="h-px" />,
  };
}
