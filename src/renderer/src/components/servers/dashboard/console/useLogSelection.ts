import { defaultRangeExtractor, type Range } from '@tanstack/react-virtual';
import { type ClipboardEvent, type KeyboardEvent, type RefObject, useEffect, useRef, useState } from 'react';
import type { LogRow } from './useLogWindow';

/** The original lines, including those of collapsed stack traces. */
const textOf = (rows: readonly LogRow[]): string =>
  rows
    .flatMap((row) => {
      if (row.kind === 'line') return [row.line.raw];
      return row.kind === 'fold' && !row.isOpen ? row.entry.stack.map(({ raw }) => raw) : [];
    })
    .join('\n');

/**
 * Text selection in a partly rendered log. The selected rows stay rendered while they are scrolled out of
 * view, and a selection of several lines is copied with the lines in full.
 */
export function useLogSelection(view: RefObject<HTMLElement | null>, rows: readonly LogRow[]) {
  const [isAllSelected, setIsAllSelected] = useState(false);
  /** The first and the last selected row. */
  const ends = useRef<readonly LogRow['id'][]>([]);
  const drawn = useRef(rows);
  useEffect(() => {
    drawn.current = rows;
  }, [rows]);

  useEffect(() => {
    const rowAround = (node: Node | null): LogRow['id'] | undefined => {
      const element = node instanceof Element ? node : node?.parentElement;
      const row = element?.closest<HTMLElement>('[data-index]');
      return row && view.current?.contains(row) ? drawn.current[Number(row.dataset.index)]?.id : undefined;
    };
    const readSelection = () => {
      const selection = getSelection();
      if (!selection || selection.isCollapsed) {
        ends.current = [];
        return;
      }
      const [begin, end] = [rowAround(selection.anchorNode), rowAround(selection.focusNode)];
      // The pointer may have left the log while selecting.
      if (begin !== undefined && end !== undefined) ends.current = [begin, end];
    };
    document.addEventListener('selectionchange', readSelection);
    return () => document.removeEventListener('selectionchange', readSelection);
  }, [view]);

  const selectedPlaces = (): readonly number[] =>
    ends.current
      .map((end) => rows.findIndex(({ id }) => id === end))
      .filter((place) => place >= 0)
      .sort((a, b) => a - b);

  return {
    isAllSelected,
    hasSelection: () => ends.current.length > 0,
    rangeExtractor: (range: Range): number[] => {
      const [first = range.startIndex, last = range.endIndex] = selectedPlaces();
      return defaultRangeExtractor({
        ...range,
        startIndex: Math.min(range.startIndex, first),
        endIndex: Math.max(range.endIndex, last),
      });
    },
    handlers: {
      onCopy: (event: ClipboardEvent) => {
        const [first, last] = selectedPlaces();
        const isPartOfLine = first === undefined || last === undefined || first === last;
        if (isPartOfLine && !isAllSelected) return; // the browser copies the selected text itself
        event.preventDefault();
        event.clipboardData.setData(
          'text/plain',
          textOf(isAllSelected ? rows : rows.slice(first, (last ?? 0) + 1)),
        );
      },
      onKeyDown: (event: KeyboardEvent) => {
        if (event.key.toLowerCase() !== 'a' || !(event.ctrlKey || event.metaKey)) return;
        event.preventDefault();
        getSelection()?.removeAllRanges();
        setIsAllSelected(true);
      },
      onPointerDown: () => setIsAllSelected(false),
      onBlur: () => setIsAllSelected(false),
    },
  };
}
