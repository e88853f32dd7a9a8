import { defaultRangeExtractor, type Range, useVirtualizer } from '@tanstack/react-virtual';
import { ArrowDown, ChevronRight } from 'lucide-react';
import { memo, useEffect, useLayoutEffect, useRef } from 'react';
import { readPlayerEvent } from '#shared/rules/player-lines';
import { MAX_LOG_LINES, SCROLL_BOTTOM_THRESHOLD } from '../../../../lib/console-limits';
import { cx } from '../../../../lib/cx';
import { isJavaStackFrameLine, stackTraceSummary } from '../../../../lib/log-lines';
import { useTranslation } from '../../../../locales/useTranslation';
import { Button } from '../../../ui/Button';
import { ScrollArea } from '../../../ui/ScrollArea';
import type { LogLevel, LogLine } from './log-parser';
import { useLogSelection } from './useLogSelection';
import type { LogRow, LogWindow } from './useLogWindow';

const LINE_HEIGHT = 20;
/** Longer lines are truncated on the screen. Copied and saved texts contain them in full. */
const MAX_VISIBLE_LENGTH = 5000;

interface Props {
  readonly log: LogWindow;
  /** The accessible name. */
  readonly label: string;
  /** Called when the user reaches or leaves the end of a live log. */
  readonly setFollowing: (isFollowing: boolean) => void;
  /** Another view covers this one, so it need not update. */
  readonly isBehind: boolean;
}

/** As many rows as are visible now, but at the end of the log. */
const rangeAtEnd = (range: Range): number[] => {
  const endIndex = range.count - 1;
  return defaultRangeExtractor({
    ...range,
    endIndex,
    startIndex: endIndex - range.endIndex + range.startIndex,
  });
};

/**
 * The lines of a log; only those near the visible part are rendered. A live log scrolled to its end follows
 * new lines. Anywhere else, the visible lines stay in place.
 */
export const LogView = memo(
  function LogView({ log, label, setFollowing }: Props) {
    const { t } = useTranslation(['dashboard', 'setup']);
    const { rows, jump, isLive, isFollowing } = log;
    const viewport = useRef<HTMLDivElement>(null);
    const selection = useLogSelection(viewport, rows);
    const virtualizer = useVirtualizer({
      count: rows.length,
      getScrollElement: () => viewport.current,
      getItemKey: (place) => rows[place]?.id ?? place,
      estimateSize: () => LINE_HEIGHT,
      overscan: 8,
      paddingStart: 8,
      paddingEnd: 8,
      anchorTo: isLive ? 'end' : 'start',
      // Renders new lines only once, at their position after the scroll.
      rangeExtractor: (range) =>
        isFollowing && !selection.hasSelection() ? rangeAtEnd(range) : selection.rangeExtractor(range),
    });
    useEffect(() => {
      // Otherwise the heights of removed lines would accumulate while the server runs.
      const heights = virtualizer.itemSizeCache;
      if (heights.size < 4 * MAX_LOG_LINES) return;
      const held = new Set(rows.map(({ id }) => id));
      for (const id of heights.keys()) if (!held.has(id as LogRow['id'])) heights.delete(id);
    });
    const height = virtualizer.getTotalSize();

    // biome-ignore lint/correctness/useExhaustiveDependencies: runs for each new line to scroll to it.
    useLayoutEffect(() => {
      // The view does not scroll while the user selects text.
      if (isFollowing && !selection.hasSelection()) viewport.current?.scrollTo(0, height);
    }, [rows, height, isFollowing]);
    useEffect(() => {
      const element = viewport.current;
      if (!element || !isFollowing) return;
      const observer = new ResizeObserver(() => element.scrollTo(0, element.scrollHeight));
      observer.observe(element);
      return () => observer.disconnect();
    }, [isFollowing]);

    const lastScrollTop = useRef(0);
    const updateFollowing = () => {
      if (!viewport.current) return;
      const { scrollTop, clientHeight, scrollHeight } = viewport.current;
      const isAtEnd = scrollTop + clientHeight >= scrollHeight - SCROLL_BOTTOM_THRESHOLD;
      // When the view shrinks, its end is out of sight although the user has not scrolled up.
      if (isLive && (isAtEnd || scrollTop < lastScrollTop.current)) setFollowing(isAtEnd);
      lastScrollTop.current = scrollTop;
    };

    // biome-ignore lint/correctness/useExhaustiveDependencies: each jump scrolls the view once.
    useEffect(() => {
      const place = rows.findIndex(({ id }) => id === jump?.lineIndex);
      if (place < 0) return;
      setFollowing(false);
      virtualizer.scrollToIndex(place, { align: 'center' });
    }, [jump]);

    /** The first line before older ones were loaded, and its distance from the upper edge. */
    const firstBefore = useRef<{ readonly id: LogRow['id']; readonly top: number }>(undefined);
    const loadMore = () => {
      const element = viewport.current;
      const place = rows.findIndex(({ kind }) => kind === 'line');
      const first = element?.querySelector(`[data-index="${place}"]`);
      if (element && first) {
        const top = first.getBoundingClientRect().top - element.getBoundingClientRect().top;
        firstBefore.current = { id: rows[place]?.id ?? '', top };
        // The button scrolls out of view, so the log itself gets the focus.
        element.querySelector<HTMLElement>('[role=log]')?.focus({ preventScroll: true });
      }
      log.loadMore();
    };
    // biome-ignore lint/correctness/useExhaustiveDependencies: runs for the new rows to restore the position.
    useLayoutEffect(() => {
      const before = firstBefore.current;
      firstBefore.current = undefined;
      const place = before ? rows.findIndex(({ id }) => id === before.id) : -1;
      const [start] = virtualizer.getOffsetForIndex(place, 'start') ?? [];
      if (before && start !== undefined) viewport.current?.scrollTo(0, start - before.top);
    }, [rows]);

    const items = virtualizer.getVirtualItems();
    const lastLine = rows.findLast((row) => row.kind === 'line');
    const digits = String((lastLine?.line.index ?? 0) + 1).length;
    return (
      <div
        className="relative flex min-h-0 flex-1 flex-col -outline-offset-2 outline-accent has-[[role=log]:focus-visible]:outline-2"
        onScrollCapture={updateFollowing}
        onWheel={({ deltaY }) => deltaY < 0 && viewport.current?.scrollTop && setFollowing(false)}
      >
        <ScrollArea viewportRef={viewport} className="min-h-0 flex-1">
          <div
            role="log"
            aria-live="off"
            aria-label={label}
            // biome-ignore lint/a11y/noNoninteractiveTabindex: keyboard users need the focus to scroll.
            tabIndex={0}
            {...selection.handlers}
            className="relative font-mono text-xs/5 outline-none"
            style={{ height, ['--digits' as string]: `${Math.max(3, digits)}ch` }}
          >
            <div
              className={cx('absolute inset-x-0 top-0', selection.isAllSelected && 'bg-accent/25')}
              style={{ transform: `translateY(${items[0]?.start ?? 0}px)` }}
            >
              {items.map(({ index, key }) => {
                const row = rows[index];
                return (
                  row && (
                    <div key={key} data-index={index} ref={virtualizer.measureElement}>
                      {row.kind === 'line' ? (
                        <Line line={row.line} isStack={row.isStack} isMarked={row.id === jump?.lineIndex} />
                      ) : (
                        <Control row={row} onLoadMore={loadMore} onToggleStack={log.toggleStack} />
                      )}
                    </div>
                  )
                );
              })}
            </div>
          </div>
        </ScrollArea>
        {isLive && !isFollowing && (
          <div className="absolute right-5 bottom-3 animate-appear rounded-lg shadow-card">
            <Button size="small" onClick={() => setFollowing(true)}>
              <ArrowDown aria-hidden />
              {t('serverStartup.scrollToBottom')}
            </Button>
          </div>
        )}
      </div>
    );
  },
  (_before, next) => next.isBehind,
);

const COLOURS: Readonly<Record<LogLevel, string>> = {
  error: 'text-danger bg-danger/7',
  warn: 'text-starting bg-starting/7',
  info: 'text-text/85',
  debug: 'text-faint',
  other: 'text-muted',
};

interface ControlProps {
  readonly row: Exclude<LogRow, { readonly kind: 'line' }>;
  readonly onLoadMore: () => void;
  readonly onToggleStack: (lineIndex: number) => void;
}

/** A button between the lines. */
function Control({ row, onLoadMore, onToggleStack }: ControlProps) {
  const { t, language } = useTranslation('dashboard');
  switch (row.kind) {
    case 'more':
      return (
        <Button size="small" variant="quiet" onClick={onLoadMore} className="mx-3 my-1 font-sans">
          {t(row.id === 'earlier' ? 'logs.loadEarlierLines' : 'logs.loadNextLines', {
            count: row.hidden,
          }).replace(String(row.hidden), row.hidden.toLocaleString(language))}
        </Button>
      );
    case 'cut':
      return (
        <p className="px-3 pb-1 font-sans text-muted">
          {t(row.by === 'size' ? 'logs.exceededLimit' : 'logs.exceededLines')}
        </p>
      );
    case 'fold': {
      const { line, stack } = row.entry;
      return (
        <button
          type="button"
          aria-expanded={row.isOpen}
          onClick={() => onToggleStack(line.index)}
          className="flex w-full items-center gap-1 truncate pl-[calc(var(--digits)+9ch+2.25rem)] text-danger hover:underline"
        >
          <ChevronRight className={cx('size-3.5 shrink-0 transition-transform', row.isOpen && 'rotate-90')} />
          <span className="truncate">
            {row.isOpen ? t('logs.hideStack') : stackTraceSummary(stack.map(({ raw }) => raw))}
          </span>
          <span className="shrink-0">· {t('logs.linesCount', { count: stack.length })}</span>
        </button>
      );
    }
  }
}

interface LineProps {
  readonly line: LogLine;
  readonly isStack: boolean;
  readonly isMarked: boolean;
}

const colourOf = ({ line, isStack }: LineProps): string => {
  if (isStack || isJavaStackFrameLine(line.raw)) return 'text-muted';
  return readPlayerEvent(line.raw)?.kind === 'joined' ? 'text-online' : COLOURS[line.level];
};

const Line = memo(function Line(props: LineProps) {
  const { index, timestamp, content, raw } = props.line;
  return (
    <p
      className={cx(
        'flex gap-3 px-3',
        colourOf(props),
        props.isMarked && 'rounded-sm outline-2 -outline-offset-2 outline-accent',
      )}
    >
      <span className="w-(--digits) shrink-0 text-right text-faint">{index + 1}</span>
      <span className="w-[8ch] shrink-0 text-muted">{timestamp}</span>
      <span className="selectable min-w-0 flex-1 wrap-anywhere whitespace-pre-wrap">
        {(content || raw).slice(0, MAX_VISIBLE_LENGTH)}
      </span>
    </p>
  );
});
