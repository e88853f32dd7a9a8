import type { PropertyValue } from '#shared/rules/server-properties';
import { useServerProperty } from '../../../hooks/server-hooks';

const USUAL_LIMIT = 20;

function limitOf(value: PropertyValue | undefined): number {
  const limit = Number.parseInt(String(value), 10);
  return Number.isNaN(limit) ? USUAL_LIMIT : limit;
}

/** How many players a server lets in. */
export const usePlayerLimit = (serverId: string): number =>
  useServerProperty('max-players', serverId, limitOf);
