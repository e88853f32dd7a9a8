import { useEffect } from 'react';
import { announce } from '../lib/announce';
import { t } from '../locales/i18n';

/** The result is announced when the user has stopped typing for this long. */
const DEBOUNCE_MS = 800;

/** Announces the number of search results to screen readers, whose focus is still in the search field. */
export function useAnnouncedCount(query: string | undefined, count: number | undefined): void {
  useEffect(() => {
    if (!query || count === undefined) return;
    const timer = setTimeout(() => announce(t('common:resultCount', { count })), DEBOUNCE_MS);
    return () => clearTimeout(timer);
  }, [query, count]);
}
