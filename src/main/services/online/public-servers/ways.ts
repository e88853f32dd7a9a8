import { inGroups } from '#node/side-by-side';
import type { CloudServerRow } from '#shared/types/backend-rows';
import type { PublicServersQuery } from '#shared/types/contract/online/social';

/** More ids than these do not fit into an address. */
export const IDS_AT_ONCE = 100;
const LONGEST_LIST = 1000;

/** The ids in what the window has sent. */
export const idsIn = (list: unknown): readonly string[] =>
  (Array.isArray(list) ? list : [])
    .filter((id): id is string => typeof id === 'string' && /^[\w-]+$/.test(id))
    .slice(0, LONGEST_LIST);

export const pageSize = (limit: unknown): number =>
  Math.min(500, Math.max(1, Math.trunc(Number(limit)) || 20));

/** Conditions of one request, which all hold. Undefined: any will do. */
export interface Way {
  readonly name?: string;
  readonly owners?: readonly string[];
  readonly ids?: readonly string[];
}

const portions = (ids: readonly string[] | undefined): readonly (readonly string[] | undefined)[] =>
  ids ? inGroups(ids, IDS_AT_ONCE) : [undefined];

/**
 * The requests that together find what is wanted: a search finds servers by their name, and those of the owners whose
 * names it has found. None when nothing can be found.
 */
export function waysTo(
  { search, filters = [], pinnedIds, friendIds }: PublicServersQuery,
  ownersFound: readonly string[],
): readonly Way[] {
  const friends = filters.includes('friends') ? idsIn(friendIds) : undefined;
  const pinned = filters.includes('favorited') ? idsIn(pinnedIds) : undefined;
  const found = friends ? ownersFound.filter((id) => friends.includes(id)) : ownersFound;
  const byOwner: readonly Way[] = [
    ...portions(friends).map((owners) => ({ owners, ...(search && { name: search }) })),
    ...portions(found).map((owners) => ({ owners })),
  ];
  return byOwner.flatMap((way) => portions(pinned).map((ids) => ({ ...way, ids })));
}

const lastOnline = ({ last_online }: CloudServerRow): number =>
  last_online ? Date.parse(last_online) : Number.MAX_VALUE;

/** The liveliest first, as the backend sorts them. */
export const byLiveliness = (a: CloudServerRow, b: CloudServerRow): number =>
  Number(b.status === 'online') - Number(a.status === 'online') ||
  b.online_player_count - a.online_player_count ||
  lastOnline(b) - lastOnline(a);

/** Whether everybody can join at once. */
export const isOpen = ({ server_url, whitelist_enabled }: CloudServerRow): boolean =>
  Boolean(server_url) && whitelist_enabled === false;
