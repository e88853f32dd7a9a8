/*
 * Measures the element in a layout effect, so a narrow one is corrected before the browser paints,
 * and again at each resize. Until an element is measured, the answer is true.
 */
import { type RefObject, useLayoutEffect, useState } from 'react';

/** Whether an element is at least this many pixels wide. */
export function useHasMinWidth(width: number, element: RefObject<HTMLElement | null>): boolean {
  const [isWide, setIsWide] = useState(true);
  useLayoutEffect(() => {
    const { current } = element;
    if (!current) return;
    const measure = () => setIsWide(current.clientWidth >= width);
    measure();
    const observer = new ResizeObserver(measure);
    observer.observe(current);
    return () => observer.disconnect();
  }, [element, width]);
  return isWide;
}
