import { useEffect, useRef, useState } from 'react';
import { failureIn } from '../../../locales/useHostTexts';
import type { FoundProject } from './found-project';
import type { ResultStream } from './result-stream';
import { SearchResults } from './search-results';

interface FoundPage {
  readonly page: number;
  readonly pageCount: number;
  /** Undefined while loading. */
  readonly found?: readonly FoundProject[];
  /** Why the results of a catalogue are incomplete. */
  readonly problems: readonly unknown[];
  /** The total number according to the catalogue, if only one was searched. */
  readonly total?: number;
}

interface Search {
  readonly results: SearchResults;
  /** Set if only one catalogue was searched. */
  readonly only: ResultStream | undefined;
  page: number;
  /** The page that the user has asked for, which may not exist. */
  wanted: number;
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
 * Pages of search results. A new `key` starts a new search: the previous one's signal aborts, and its late
 * answers are ignored.
 */
export function useResultPages(
  open: (signal: AbortSignal) => readonly ResultStream[],
  key: string,
  pageSize: number,
) {
  const [shown, setShown] = useState(NOTHING_YET);
  const current = useRef<Search>(undefined);

  const showPage = async (search: Search, page: number): Promise<void> => {
    const found = await search.results.page(page);
    if (current.current !== search || search.page !== page) return;
    const { pageCount, problems } = search.results;
    if (found.length === 0 && page > pageCount) {
      // There were fewer results than announced.
      search.page = pageCount;
      return showPage(search, pageCount);
    }
    // If CurseForge is not available at all, the other catalogue's results count as complete.
    const shownProblems = search.only ? problems : problems.filter((problem) => !isCurseForgeClosed(problem));
    const next = { page, pageCount, found, problems: shownProblems, total: search.only?.total };
    setShown((before) => (isSamePage(before, next) ? before : next));
  };
  const show = async (page: number) => {
    const search = current.current;
    if (!search) return;
    search.page = page;
    search.wanted = page;
    // Shows placeholders only if the page takes a moment.
    const waiting = setTimeout(() => {
      if (current.current !== search || search.page !== page) return;
      setShown((before) => ({ ...before, page, found: undefined }));
    });
    await showPage(search, page);
    clearTimeout(waiting);
    if (current.current !== search) return;
    await search.results.countPages();
    await showPage(search, search.page);
  };

  /** Repeats the failed requests, and shows the page that the user wanted. */
  const retry = () => {
    const search = current.current;
    if (!search) return;
    search.results.resume();
    setShown(({ found, ...before }) => ({
      ...before,
      found: found?.length ? found : undefined,
      problems: [],
    }));
    void show(search.wanted);
  };

  // biome-ignore lint/correctness/useExhaustiveDependencies: `key` identifies the search.
  useEffect(() => {
    const isOver = new AbortController();
    const streams = open(isOver.signal);
    current.current = {
      results: new SearchResults(streams, pageSize),
      only: streams.length === 1 ? streams[0] : undefined,
      page: 1,
      wanted: 1,
    };
    // Keeps the pager in place.
    setShown(({ pageCount }) => ({ ...NOTHING_YET, pageCount }));
    void show(1);
    return () => {
      current.current = undefined;
      isOver.abort();
    };
  }, [key, pageSize]);

  return {
    ...shown,
    show: (page: number) => void show(page),
    retry,
    /** Loads the next page in advance. */
    readAhead: () => void current.current?.results.page(shown.page + 1),
  };
}
