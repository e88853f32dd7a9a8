import { useEffect, useMemo, useState } from 'react';
import { useStableCallback } from '../../../../hooks/useStableCallback';
import { INITIAL_RENDER_LIMIT } from '../../../../lib/console-limits';
import type { LogEntry, LogLine } from './log-parser';

const LOAD_STEP = 2000;
const JUMP_MARGIN = 500;
const HIGHLIGHT_MS = 3000;

/**
 * A row of the log: a line, the toggle of a stack trace, the button that shows more lines, or the note that the
 * beginning is missing.
 */
export type LogRow =
  | { readonly kind: 'line'; readonly id: number; readonly line: LogLine; readonly isStack: boolean }
  | { readonly kind: 'fold'; readonly id: string; readonly entry: LogEntry; readonly isOpen: boolean }
  | { readonly kind: 'more'; readonly id: 'earlier' | 'next'; readonly hidden: number }
  | { readonly kind: 'cut'; readonly id: 'cut'; readonly by: CutBy };

/** Why the beginning of the log is missing: too many lines, or too large a file. */
type CutBy = 'lines' | 'size';

/**
 * A request to scroll to a line. Each request is a new object, so that the same line can be requested again.
 */
interface Jump {
  readonly lineIndex: number;
}

interface Extent {
  /** The number of displayed entries. */
  readonly limit: number;
  /** The expanded stack traces, by the numbers of the lines that they explain. */
  readonly open: ReadonlySet<number>;
}

interface Shown extends Extent {
  readonly jump?: Jump;
}

const INITIAL: Shown = { limit: INITIAL_RENDER_LIMIT, open: new Set() };

const holds = ({ line, stack }: LogEntry, lineIndex: number): boolean =>
  line.index === lineIndex || stack.some(({ index }) => index === lineIndex);

interface Log {
  readonly file: string;
  /** New lines arrive at the end. */
  readonly isLive: boolean;
  /** The user is at the end. Anywhere else, no lines are removed at the beginning. */
  readonly isFollowing: boolean;
  /** The entries that pass the filters. */
  readonly entries: readonly LogEntry[];
  readonly cutBy?: CutBy;
}

function rowsOf(
  { entries, isLive, cutBy }: Omit<Log, 'file' | 'isFollowing'>,
  { limit, open }: Extent,
): readonly LogRow[] {
  const rows: LogRow[] = [];
  const hidden = entries.length - limit;
  if (isLive && hidden > 0) rows.push({ kind: 'more', id: 'earlier', hidden });
  else if (cutBy && entries.length) rows.push({ kind: 'cut', id: 'cut', by: cutBy });
  for (const entry of isLive ? entries.slice(-limit) : entries.slice(0, limit)) {
    const { line, stack } = entry;
    rows.push({ kind: 'line', id: line.index, line, isStack: false });
    if (!stack.length) continue;
    const isOpen = open.has(line.index);
    rows.push({ kind: 'fold', id: `fold ${line.index}`, entry, isOpen });
    if (isOpen)
      for (const each of stack) rows.push({ kind: 'line', id: each.index, line: each, isStack: true });
  }
  if (!isLive && hidden > 0) rows.push({ kind: 'more', id: 'next', hidden });
  return rows;
}

/** The displayed part of a log, shared by all views of it. Resets for each file. */
export function useLogWindow({ file, isLive, isFollowing, entries, cutBy }: Log) {
  const [shownFile, setShownFile] = useState(file);
  const [shown, setShown] = useState(INITIAL);
  if (shownFile !== file) {
    setShownFile(file);
    setShown(INITIAL);
  }

  // While the user reads older lines, the limit grows with each new entry, so that no line disappears above.
  const [countWhenLeft, setCountWhenLeft] = useState<number>();
  if (isFollowing !== (countWhenLeft === undefined))
    setCountWhenLeft(isFollowing ? undefined : entries.length);
  const limit = shown.limit + Math.max(0, entries.length - (countWhenLeft ?? entries.length));

  const { jump, open } = shown;
  useEffect(() => {
    if (!jump) return;
    const fading = setTimeout(() => setShown((now) => ({ ...now, jump: undefined })), HIGHLIGHT_MS);
    return () => clearTimeout(fading);
  }, [jump]);

  return {
    rows: useMemo(
      () => rowsOf({ isLive, entries, cutBy }, { limit, open }),
      [isLive, entries, cutBy, limit, open],
    ),
    jump,
    isLive,
    isFollowing: isLive && isFollowing,
    loadMore: () => setShown((now) => ({ ...now, limit: now.limit + LOAD_STEP })),
    toggleStack: (lineIndex: number) =>
      setShown((now) => {
        const open = new Set(now.open);
        if (!open.delete(lineIndex)) open.add(lineIndex);
        return { ...now, open };
      }),
    jumpTo: useStableCallback((lineIndex: number) =>
      setShown(({ limit, open }) => {
        const place = entries.findIndex((entry) => holds(entry, lineIndex));
        const entry = entries[place];
        const distance = isLive ? entries.length - 1 - place : place;
        return {
          jump: { lineIndex },
          limit: entry && distance >= limit ? distance + JUMP_MARGIN : limit,
          open: entry && entry.line.index !== lineIndex ? new Set(open).add(entry.line.index) : open,
        };
      }),
    ),
  };
}

export type LogWindow = ReturnType<typeof useLogWindow>;
