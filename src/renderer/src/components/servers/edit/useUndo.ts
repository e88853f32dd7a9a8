import { useRef } from 'react';

const MAX_STEPS = 50;

/**
 * The undo history of a text. The browser loses its own when a script changes the text, as the buttons here
 * do. The caller reports each change; undoing returns the previous text, or undefined at the beginning.
 */
export function useUndo(initial: string) {
  const history = useRef([initial]);
  return {
    record(text: string) {
      if (history.current.at(-1) !== text) history.current = [...history.current, text].slice(-MAX_STEPS);
    },
    undo(): string | undefined {
      if (history.current.length < 2) return undefined;
      history.current = history.current.slice(0, -1);
      return history.current.at(-1);
    },
  };
}
