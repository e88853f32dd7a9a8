import { type RefObject, useLayoutEffect } from 'react';

interface Place {
  readonly scrollTop: number;
  /** The first part of the screen in view. */
  readonly firstPart?: string;
  /** The part that had the focus, and the index of the focused control in it. */
  readonly focus?: { readonly part: string; readonly control: number };
}

/** The last place on each screen, kept until the window closes. */
const places = new Map<string, Place>();

const partsOf = (viewport: HTMLElement) => [...viewport.querySelectorAll<HTMLElement>('[data-part]')];
const controlsOf = (part: HTMLElement) => [...part.querySelectorAll<HTMLElement>('button, a[href], input')];

function placeIn(viewport: HTMLElement): Place {
  const top = viewport.getBoundingClientRect().top;
  const first = partsOf(viewport).find((part) => part.getBoundingClientRect().bottom > top);
  const focused = document.activeElement;
  const part = viewport.contains(focused) && focused?.closest<HTMLElement>('[data-part]');
  return {
    scrollTop: viewport.scrollTop,
    firstPart: first?.dataset['part'],
    focus: part
      ? { part: part.dataset['part'] ?? '', control: controlsOf(part).indexOf(focused as HTMLElement) }
      : undefined,
  };
}

/**
 * The part of a screen that was in view when the user left. Lists that draw their rows step by step need it, to draw
 * that part at once when the user returns.
 */
export const firstPartInSight = (screen: string): string | undefined => places.get(screen)?.firstPart;

/**
 * Restores a screen's scroll position and focus when the user returns. Parts of the screen that can be found
 * again, such as the cards of a list, carry their ids as `data-part`.
 */
export function useRememberedPlace(screen: string, viewportRef: RefObject<HTMLElement | null>): void {
  useLayoutEffect(() => {
    const viewport = viewportRef.current;
    if (!viewport) return;
    const { scrollTop = 0, focus } = places.get(screen) ?? {};
    viewport.scrollTop = scrollTop;
    if (focus && document.activeElement === document.body) {
      const part = partsOf(viewport).find((candidate) => candidate.dataset['part'] === focus.part);
      if (part) controlsOf(part)[focus.control]?.focus({ preventScroll: true });
    }
    return () => {
      places.set(screen, placeIn(viewport));
    };
  }, [screen, viewportRef]);
}
