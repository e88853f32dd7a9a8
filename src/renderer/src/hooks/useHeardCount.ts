import { useEffect } from 'react';
import { announce } from '../lib/announce';
import { t } from '../locales/i18n';

/** So long, nothing was typed any more. */
const REST_MS = 800;

/** Says how much a search has found: the list changes far from the field in which the user types. */
export function useHeardCount(query: string | undefined, count: number | undefined): void {
  useEffect(() => {
    if (!query || count === undefined) return;
    const timer = setTimeout(() => announce(t('common:resultCount', { count })), REST_MS);
    return () => clearTimeout(timer);
  }, [query, count]);
}
