import { inGroups } from '#node/map-concurrently';
import type { CloudServerRow } from '#shared/types/backend-rows';
import type { PublicServersQuery } from '#shared/types/contract/online/social';

/** More ids do not fit into the address of a request. */
export const MAX_IDS_PER_REQUEST = 100;
const MAX_IDS = 1000;

/** The valid ids in a list that comes from the window. */
export const idsIn = (list: unknown): readonly string[] =>
  (Array.isArray(list) ? list : [])
    .filter((id): id is string => typeof id === 'string' && /^[\w-]+$/.test(id))
    .slice(0, MAX_IDS);

export const pageSize = (limit: unknown): number =>
  Math.min(500, Math.max(1, Math.trunc(Number(limit)) || 20));

/** The conditions of one request, which must all match. Undefined conditions are not checked. */
export interface ServerConditions {
  readonly name?: string;
  readonly owners?: readonly string[];
  readonly ids?: readonly string[];
}

const splitIds = (ids: readonly string[] | undefined): readonly (readonly string[] | undefined)[] =>
  ids ? inGroups(ids, MAX_IDS_PER_REQUEST) : [undefined];

/**
 * The requests that a query needs. A search matches servers by their own names or by their owners' names.
 * Empty when nothing can match.
 */
export function getConditionSets(
  { search, filters = [], pinnedIds, friendIds }: PublicServersQuery,
  ownersFound: readonly string[],
): readonly ServerConditions[] {
  const friends = filters.includes('friends') ? idsIn(friendIds) : undefined;
  const pinned = filters.includes('favorited') ? idsIn(pinnedIds) : undefined;
  const ownerIds = friends ? ownersFound.filter((id) => friends.includes(id)) : ownersFound;
  const byOwner: readonly ServerConditions[] = [
    ...splitIds(friends).map((owners) => ({ owners, ...(search && { name: search }) })),
    ...splitIds(ownerIds).map((owners) => ({ owners })),
  ];
  return byOwner.flatMap((conditions) => splitIds(pinned).map((ids) => ({ ...conditions, ids })));
}

/** The backend sorts servers without this time first. */
const lastOnline = ({ last_online }: CloudServerRow): number =>
  last_online ? Date.parse(last_online) : Number.MAX_VALUE;

/** Sorts like the backend: online servers first, then by players and by the last time online. */
export const compareActivity = (a: CloudServerRow, b: CloudServerRow): number =>
  Number(b.status === 'online') - Number(a.status === 'online') ||
  b.online_player_count - a.online_player_count ||
  lastOnline(b) - lastOnline(a);

/** Whether any player can join at once. */
export const isJoinable = ({ server_url, whitelist_enabled }: CloudServerRow): boolean =>
  Boolean(server_url) && whitelist_enabled === false;
