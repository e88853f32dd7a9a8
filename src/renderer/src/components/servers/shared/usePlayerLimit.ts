import type { PropertyValue } from '#shared/rules/server-properties';
import { useServerProperty } from '../../../hooks/server-hooks';

const USUAL_LIMIT = 20;
/** From here on, "50K" stands for the number: there is little room beside the names of tabs. */
const LONG_LIMIT = 10_000;
/** Short in every language, where "2147 M" would be Spanish. */
const SHORT = new Intl.NumberFormat('en', { notation: 'compact', maximumFractionDigits: 0 });

function limitOf(value: PropertyValue | undefined): number {
  const limit = Number.parseInt(String(value), 10);
  return Number.isNaN(limit) ? USUAL_LIMIT : limit;
}

/** How many players a server lets in. */
export const usePlayerLimit = (serverId: string): number =>
  useServerProperty('max-players', serverId, limitOf);

/** "3/20": how many play, and how many may. */
export function usePlayerCount(serverId: string, playing: number): string {
  const limit = usePlayerLimit(serverId);
  return `${playing}/${limit < LONG_LIMIT ? limit : SHORT.format(limit)}`;
}
