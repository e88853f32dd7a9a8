import type { PropertyValue } from '#shared/rules/server-properties';
import { useServerProperty } from '../../../hooks/server-hooks';

const DEFAULT_LIMIT = 20;
/** Higher limits are shortened to "50K", because the tab has little space. */
const LONG_LIMIT = 10_000;
/** Always English, because other languages have longer forms, such as "2147 M" in Spanish. */
const SHORT = new Intl.NumberFormat('en', { notation: 'compact', maximumFractionDigits: 0 });

function limitOf(value: PropertyValue | undefined): number {
  const limit = Number.parseInt(String(value), 10);
  return Number.isNaN(limit) ? DEFAULT_LIMIT : limit;
}

/** The maximum number of players. */
export const usePlayerLimit = (serverId: string): number =>
  useServerProperty('max-players', serverId, limitOf);

/** The number of online players and the limit: "3/20". */
export function usePlayerCount(serverId: string, playing: number): string {
  const limit = usePlayerLimit(serverId);
  return `${playing}/${limit < LONG_LIMIT ? limit : SHORT.format(limit)}`;
}
