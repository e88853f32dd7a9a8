import { useEffect, useRef, useState, useSyncExternalStore } from 'react';
import { useLocation } from 'react-router';
import { useSonner } from 'sonner';
import { isFree, type Obstacle, quietestPlace, type ToastPlace, WEIGHTS } from './toast-place';

export const CONTROLS = 'button, a, input, textarea, select, [role=switch], [role=tab], [role^=menuitem]';

const GAP = 8;
/** After this time, a new screen or dialog has its final layout. */
const SETTLED_MS = 300;

const isDialogOpen = () => document.querySelector('[data-dialog]') !== null;

/** Dialogs are added directly to the body element. */
function followDialogs(onChange: () => void): () => void {
  const observer = new MutationObserver(onChange);
  observer.observe(document.body, { childList: true });
  return () => observer.disconnect();
}

/** The controls and texts that the user sees. An open dialog excludes those behind it. */
function findObstacles(): readonly Obstacle[] {
  const obstacles: Obstacle[] = [];
  const add = (element: Element, { left, top, right, bottom }: DOMRect, weight: number) => {
    const isInWindow = right > 0 && bottom > 0 && left < innerWidth && top < innerHeight;
    if (!isInWindow || element.closest('[data-sonner-toast]')) return;
    if (document.elementsFromPoint((left + right) / 2, (top + bottom) / 2).includes(element))
      obstacles.push({ left, top, right, bottom, weight });
  };
  for (const control of document.querySelectorAll(CONTROLS)) {
    const weight = control === document.activeElement ? WEIGHTS.focused : WEIGHTS.control;
    add(control, control.getBoundingClientRect(), weight);
  }
  const texts = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT);
  const range = document.createRange();
  while (texts.nextNode()) {
    const { currentNode: text } = texts;
    if (!text.parentElement || !text.nodeValue?.trim()) continue;
    range.selectNodeContents(text);
    add(text.parentElement, range.getBoundingClientRect(), WEIGHTS.text);
  }
  return obstacles;
}

interface ToastLayout {
  readonly place: ToastPlace;
  /** Whether several toasts are shown below each other, or behind the newest one. */
  readonly isExpanded: boolean;
}

/** `before` is kept as long as the toasts cover no control there. */
function layOut(before: ToastLayout, isNew: boolean): ToastLayout {
  const toasts = [...document.querySelectorAll<HTMLElement>('[data-sonner-toast]:not([data-removed=true])')];
  if (toasts.length === 0) return before;
  const width = Math.max(...toasts.map(({ offsetWidth }) => offsetWidth));
  // The library gives the hidden toasts of a stack the height of the newest one.
  const heights = toasts.map(
    ({ style, offsetHeight }) =>
      Number.parseFloat(style.getPropertyValue('--initial-height')) || offsetHeight,
  );
  const all = { width, height: heights.reduce((sum, height) => sum + height + GAP, -GAP) };
  const newest = { width, height: heights[0] ?? 0 };
  const window = { width: innerWidth, height: innerHeight };
  const obstacles = findObstacles();
  if (!isNew && isFree(before.place, before.isExpanded ? all : newest, window, obstacles)) return before;
  const place = quietestPlace(all, window, obstacles);
  if (isFree(place, all, window, obstacles)) return { place, isExpanded: true };
  return { place: quietestPlace(newest, window, obstacles), isExpanded: false };
}

const AT_BOTTOM: ToastLayout = { place: { right: 8, edge: 'bottom', distance: 8 }, isExpanded: true };

/**
 * Places the toasts where they cover the least. They move only when they would cover a control, for example
 * in a new dialog or below the keyboard's focus.
 */
export function useToastPlace(): ToastLayout {
  const { toasts } = useSonner();
  const { pathname } = useLocation();
  const isInDialog = useSyncExternalStore(followDialogs, isDialogOpen);
  const [layout, setLayout] = useState(AT_BOTTOM);
  const wasShown = useRef(false);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each of these changes what the toasts cover.
  useEffect(() => {
    if (toasts.length === 0) {
      wasShown.current = false;
      return;
    }
    const update = () => {
      const isNew = !wasShown.current;
      wasShown.current = true;
      setLayout((before) => layOut(before, isNew));
    };
    let timers: readonly ReturnType<typeof setTimeout>[] = [];
    const clear = () => timers.forEach(clearTimeout);
    const follow = () => {
      clear();
      timers = [0, SETTLED_MS].map((delay) => setTimeout(update, delay));
    };
    follow();
    addEventListener('focusin', follow);
    addEventListener('resize', follow);
    return () => {
      clear();
      removeEventListener('focusin', follow);
      removeEventListener('resize', follow);
    };
  }, [toasts, pathname, isInDialog]);
  return layout;
}
