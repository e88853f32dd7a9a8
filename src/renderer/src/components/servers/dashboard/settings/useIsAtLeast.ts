/*
 * Starts with true, then compares the element's inner width, padding included, before the first
 * paint and whenever the observer reports a new size. Exactly `width` pixels are enough.
 */
import { type RefObject, useLayoutEffect, useState } from 'react';

/** Whether an element is at least this many pixels wide. */
export function useIsAtLeast(width: number, element: RefObject<HTMLElement | null>): boolean {
  const [isWide, setIsWide] = useState(true);
  useLayoutEffect(() => {
    const { current } = element;
    if (!current) return;
    const look = () => setIsWide(current.clientWidth >= width);
    look();
    const observer = new ResizeObserver(look);
    observer.observe(current);
    return () => observer.disconnect();
  }, [element, width]);
  return isWide;
}
