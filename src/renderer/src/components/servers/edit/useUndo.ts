import { useRef } from 'react';

const MOST_STEPS = 50;

/**
 * What a text was before. The browser forgets that as soon as a program changes the text, and here buttons do. Whoever
 * changes the text tells it; undoing answers the text before, or nothing at the beginning.
 */
export function useUndo(initial: string) {
  const history = useRef([initial]);
  return {
    record(text: string) {
      if (history.current.at(-1) !== text) history.current = [...history.current, text].slice(-MOST_STEPS);
    },
    undo(): string | undefined {
      if (history.current.length < 2) return undefined;
      history.current = history.current.slice(0, -1);
      return history.current.at(-1);
    },
  };
}
