import { type RefObject, useLayoutEffect, useRef, useState } from 'react';

/** The height of the fade at the end of a list. */
const MARGIN = 24;

/** Scrolls the choice into view without scrolling anything outside the list. */
function showChoice(list: HTMLElement | null): void {
  const choice = list?.querySelector('[data-state=checked]');
  const view = choice?.closest('[data-radix-scroll-area-viewport]');
  if (!choice || !view) return;
  const [row, frame] = [choice.getBoundingClientRect(), view.getBoundingClientRect()];
  const [above, below] = [frame.top - row.top, row.bottom + MARGIN - frame.bottom];
  if (above > 0) view.scrollTop -= above;
  else if (below > 0) view.scrollTop += below;
}

interface SteadyList<Ranking> {
  /** The values to sort the list by. */
  readonly ranking: Ranking;
  readonly props: {
    readonly ref: RefObject<HTMLDivElement | null>;
    readonly onPointerEnter: () => void;
    readonly onPointerLeave: () => void;
    readonly onFocus: () => void;
    readonly onBlur: () => void;
  };
}

/**
 * For lists that are sorted again as results arrive. The order stays while the user points at the list or
 * moves through it with the keyboard, and the choice stays in view after each change.
 */
export function useSteadyList<Ranking>(latest: Ranking, choice: string): SteadyList<Ranking> {
  const ref = useRef<HTMLDivElement>(null);
  const [held, setHeld] = useState<{ readonly ranking: Ranking }>();
  const holdOrRelease = () => {
    const isInUse = ref.current?.matches(':hover, :has(:focus-visible)');
    setHeld((before) => (isInUse ? (before ?? { ranking: latest }) : undefined));
  };
  const ranking = held ? held.ranking : latest;
  const isHeld = held !== undefined;
  // biome-ignore lint/correctness/useExhaustiveDependencies: a change of these moves the choice.
  useLayoutEffect(() => {
    if (!isHeld) showChoice(ref.current);
  }, [ranking, choice, isHeld]);
  return {
    ranking,
    props: {
      ref,
      onPointerEnter: holdOrRelease,
      onPointerLeave: holdOrRelease,
      onFocus: holdOrRelease,
      // The next element receives the focus only after this event.
      onBlur: () => setTimeout(holdOrRelease),
    },
  };
}
