import { useEffect, useReducer, useRef, useState } from 'react';
import { failureIn } from '../../../locales/useHostTexts';
import type { FoundProject } from './found-project';
import type { ResultStream } from './result-stream';
import { SearchResults } from './search-results';

interface FoundPage {
  readonly page: number;
  readonly pageCount: number;
  /** Undefined while they are on their way. */
  readonly found?: readonly FoundProject[];
  /** Why a catalogue has not told all that it has. */
  readonly problems: readonly unknown[];
  /** What a catalogue says of the whole, where only one was asked. */
  readonly total?: number;
}

interface Search {
  readonly results: SearchResults;
  /** Where only one catalogue was asked. */
  readonly only: ResultStream | undefined;
  page: number;
}

const NOTHING_YET: FoundPage = { page: 1, pageCount: 1, problems: [] };

const isSameList = (one: readonly unknown[] = [], other: readonly unknown[] = []) =>
  one.length === other.length && one.every((entry, index) => entry === other[index]);

const isSamePage = (one: FoundPage, other: FoundPage) =>
  one.page === other.page &&
  one.pageCount === other.pageCount &&
  one.total === other.total &&
  one.found !== undefined &&
  isSameList(one.found, other.found) &&
  isSameList(one.problems, other.problems);

const isCurseForgeClosed = (problem: unknown) => failureIn(problem).code === 'curseForgeNotSetUp';

/**
 * Pages of what catalogues find. With another `key`, the search begins anew: answers to the one before are not heeded
 * any more, and its signal tells that nobody needs to read on.
 */
export function useResultPages(
  open: (signal: AbortSignal) => readonly ResultStream[],
  key: string,
  pageSize: number,
) {
  const [shown, setShown] = useState(NOTHING_YET);
  const [attempt, retry] = useReducer((count: number) => count + 1, 0);
  const current = useRef<Search>(undefined);

  const tell = async (search: Search, page: number): Promise<void> => {
    const found = await search.results.page(page);
    if (current.current !== search || search.page !== page) return;
    const { pageCount, problems } = search.results;
    if (found.length === 0 && page > pageCount) {
      // There were fewer than it seemed.
      search.page = pageCount;
      return tell(search, pageCount);
    }
    // Where one catalogue cannot be asked at all, the other one is all there is.
    const told = search.only ? problems : problems.filter((problem) => !isCurseForgeClosed(problem));
    const next = { page, pageCount, found, problems: told, total: search.only?.total };
    setShown((before) => (isSamePage(before, next) ? before : next));
  };
  const show = async (page: number) => {
    const search = current.current;
    if (!search) return;
    search.page = page;
    // What is here already comes at once, and needs nothing in its place.
    const waiting = setTimeout(() => {
      if (current.current !== search || search.page !== page) return;
      setShown((before) => ({ ...before, page, found: undefined }));
    });
    await tell(search, page);
    clearTimeout(waiting);
    if (current.current !== search) return;
    await search.results.settle();
    await tell(search, search.page);
  };

  // biome-ignore lint/correctness/useExhaustiveDependencies: the key says what `open` searches for, and `attempt` asks again.
  useEffect(() => {
    const isOver = new AbortController();
    const streams = open(isOver.signal);
    current.current = {
      results: new SearchResults(streams, pageSize),
      only: streams.length === 1 ? streams[0] : undefined,
      page: 1,
    };
    // The pager keeps its place.
    setShown(({ pageCount }) => ({ ...NOTHING_YET, pageCount }));
    void show(1);
    return () => {
      current.current = undefined;
      isOver.abort();
    };
  }, [key, pageSize, attempt]);

  return {
    ...shown,
    show: (page: number) => void show(page),
    retry,
    /** The user is about to turn the page. */
    readAhead: () => void current.current?.results.page(shown.page + 1),
  };
}
