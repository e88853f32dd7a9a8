import { useEffect, useRef } from 'react';
import { announce } from '../../../../lib/announce';
import type { LogLine } from './log-parser';

const ANSWER_MS = 1000;
const MAX_LINES = 3;

/** The returned function makes screen readers announce the next lines, but not the whole console. */
export function useAnnouncedAnswer(lines: readonly LogLine[]): () => void {
  const newest = useRef(lines);
  useEffect(() => {
    newest.current = lines;
  });
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  useEffect(() => () => clearTimeout(timer.current), []);
  return () => {
    clearTimeout(timer.current);
    const last = newest.current.at(-1)?.index ?? -1;
    timer.current = setTimeout(() => {
      const answer = newest.current.filter(({ index }) => index > last).slice(0, MAX_LINES);
      if (answer.length > 0) announce(answer.map(({ content }) => content).join('\n'));
    }, ANSWER_MS);
  };
}
