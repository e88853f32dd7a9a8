import { useEffect, useReducer, useRef, useState } from 'react';
import type { ContentSource } from '#shared/types/content';
import { failureIn } from '../../../locales/useHostTexts';
import { type ContentSearch, SEARCHES } from './catalogues';
import type { FoundProject } from './found-project';
import { SearchResults } from './search-results';

export type SearchedSource = ContentSource | 'all';

interface FoundPage {
  readonly page: number;
  readonly pageCount: number;
  /** Undefined while they are on their way. */
  readonly found?: readonly FoundProject[];
  /** Why a catalogue has not told all that it has. */
  readonly problems: readonly unknown[];
}

const NOTHING_YET: FoundPage = { page: 1, pageCount: 1, problems: [] };

const isCurseForgeClosed = (problem: unknown) => failureIn(problem).code === 'curseForgeNotSetUp';

/** Searches as soon as one of the wishes changes. What was searched for before is forgotten then. */
export function useContentSearch(search: ContentSearch, source: SearchedSource) {
  const { query, gameVersion, loader, content, side } = search;
  const [shown, setShown] = useState(NOTHING_YET);
  const [attempt, retry] = useReducer((count: number) => count + 1, 0);
  const current = useRef<{ readonly results: SearchResults; page: number }>(undefined);

  const show = async (page: number) => {
    const mine = current.current;
    if (!mine) return;
    mine.page = page;
    setShown((before) => ({ ...before, page, found: undefined }));
    const found = await mine.results.page(page);
    const tell = () => {
      if (current.current !== mine || mine.page !== page) return;
      const { pageCount, problems } = mine.results;
      // Where one catalogue cannot be asked at all, the other one is all there is.
      const told = source === 'all' ? problems.filter((problem) => !isCurseForgeClosed(problem)) : problems;
      setShown({ page, pageCount, found, problems: told });
    };
    tell();
    if (current.current !== mine) return;
    await mine.results.settle();
    tell();
  };

  // biome-ignore lint/correctness/useExhaustiveDependencies: `show` is made anew with each render, and `attempt` asks again.
  useEffect(() => {
    const sources = source === 'all' ? (['modrinth', 'curseforge'] as const) : [source];
    const wanted = { query, gameVersion, loader, content, side };
    const results = new SearchResults(sources.map((name) => SEARCHES[name](wanted)));
    current.current = { results, page: 1 };
    void show(1);
    return () => {
      current.current = undefined;
    };
  }, [query, gameVersion, loader, content, side, source, attempt]);

  return {
    ...shown,
    show: (page: number) => void show(page),
    retry,
    /** The user is about to turn the page. */
    readAhead: () => void current.current?.results.page(shown.page + 1),
  };
}
