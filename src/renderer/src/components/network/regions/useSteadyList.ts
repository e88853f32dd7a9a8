import { type RefObject, useLayoutEffect, useRef, useState } from 'react';

/** Below it a list fades out. */
const MARGIN = 24;

/** Brings the choice into view, and moves nothing but the area that scrolls the list. */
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
  /** What the list is to be sorted by. */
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
 * For a list of choices that is sorted anew as more becomes known. It holds still while somebody points at it or goes
 * through it with the keys; whenever it moves, the choice stays in view.
 */
export function useSteadyList<Ranking>(latest: Ranking, choice: string): SteadyList<Ranking> {
  const ref = useRef<HTMLDivElement>(null);
  const [held, setHeld] = useState<{ readonly ranking: Ranking }>();
  const look = () => {
    const isInUse = ref.current?.matches(':hover, :has(:focus-visible)');
    setHeld((before) => (isInUse ? (before ?? { ranking: latest }) : undefined));
  };
  const ranking = held ? held.ranking : latest;
  const isHeld = held !== undefined;
  // biome-ignore lint/correctness/useExhaustiveDependencies: these move the list, or the choice in it.
  useLayoutEffect(() => {
    if (!isHeld) showChoice(ref.current);
  }, [ranking, choice, isHeld]);
  return {
    ranking,
    props: {
      ref,
      onPointerEnter: look,
      onPointerLeave: look,
      onFocus: look,
      // The next element has the focus only afterwards.
      onBlur: () => setTimeout(look),
    },
  };
}
