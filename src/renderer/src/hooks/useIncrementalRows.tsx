import { useCallback, useState } from 'react';

const STEP = 30;

/**
 * The first rows of a long list, and an end marker that adds more rows when it scrolls into view. Drawing
 * hundreds of rows at once would block the window at each change. `end` is for lists, `endRef` for other markers.
 */
export function useIncrementalRows<Row>(rows: readonly Row[], first = STEP) {
  const [count, setCount] = useState(first);
  // Depends on the count, so that a marker still in view is observed again.
  const watch = useCallback(
    (end: HTMLElement | null) => {
      if (!end) return;
      const observer = new IntersectionObserver((seen) => {
        if (seen.some(({ isIntersecting }) => isIntersecting)) setCount(count + STEP);
      });
      observer.observe(end);
      return () => observer.disconnect();
    },
    [count],
  );
  const endRef = rows.length > count ? watch : undefined;
  return {
    drawn: rows.slice(0, count),
    end: endRef && <li ref={endRef} aria-hidden className="h-px" />,
    endRef,
  };
}
