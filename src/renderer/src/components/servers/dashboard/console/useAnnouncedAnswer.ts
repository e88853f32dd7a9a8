import { useEffect, useRef } from 'react';
import type { ServerStatus } from '#shared/types/server-record';
import { announce } from '../../../../lib/announce';
import type { LogLine } from './log-parser';

const ANSWER_MS = 1000;
const MAX_LINES = 3;

/**
 * The returned function makes screen readers announce the next lines, but not the whole console. After a command that
 * stops the server, its new status is announced instead.
 */
export function useAnnouncedAnswer(lines: readonly LogLine[], status: ServerStatus | undefined): () => void {
  const newest = useRef({ lines, status });
  useEffect(() => {
    newest.current = { lines, status };
  });
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  useEffect(() => () => clearTimeout(timer.current), []);
  return () => {
    clearTimeout(timer.current);
    const before = newest.current;
    const last = before.lines.at(-1)?.index ?? -1;
    timer.current = setTimeout(() => {
      if (newest.current.status !== before.status) return;
      const answer = newest.current.lines.filter(({ index }) => index > last).slice(0, MAX_LINES);
      if (answer.length > 0) announce(answer.map(({ content }) => content).join('\n'));
    }, ANSWER_MS);
  };
}
