import { SERVER_LIST_COLUMNS } from '#shared/rules/server-facts';
import type { CloudServerRow } from '#shared/types/backend-rows';
import type { BackendFilter } from '#shared/types/contract/online/data';
import { host } from './host';

/*
 * Makes the host read rows of the backend, which arrive in `useSupabaseCacheStore`. The functions return
 * whether the rows could be read. The host logs the reason of a failure, and the screens keep the rows they
 * have.
 */

async function merge(
  table: 'servers' | 'users' | 'multihost_server_users',
  select: string,
  filter: BackendFilter,
): Promise<boolean> {
  const answer = await host().supabase.fetchWithCache({ query: { table, select, filters: [filter] } });
  return answer.success;
}

const distinct = (ids: readonly (string | null | undefined)[]): readonly string[] => [
  ...new Set(ids.map((id) => String(id ?? '').trim()).filter(Boolean)),
];

export async function mergeCloudServersByIds(
  ids: readonly string[],
  columns: readonly string[] = ['*'],
): Promise<boolean> {
  const value = distinct(ids);
  if (!value.length) return true;
  return merge('servers', columns.join(','), { column: 'id', operator: 'in', value });
}

/** Reads a server with its mods, which the lists leave out. */
export async function readCloudServer(id: string): Promise<CloudServerRow | undefined> {
  const filters = [{ column: 'id', operator: 'eq', value: id }] as const;
  const answer = await host().supabase.fetchWithCache({ query: { table: 'servers', filters } });
  if (!answer.success) throw answer;
  return answer.data.fetchedEntries[0] as CloudServerRow | undefined; // the request reads all columns
}

export async function mergeCloudServersByOwner(ownerId: string): Promise<boolean> {
  const [value] = distinct([ownerId]);
  if (!value) return true;
  // The lists of mods can be long.
  return merge('servers', SERVER_LIST_COLUMNS.join(','), { column: 'owner', operator: 'eq', value });
}

/** Reads which servers a user belongs to. */
export const mergeMemberships = (userId: string): Promise<boolean> =>
  merge('multihost_server_users', '*', { column: 'user_id', operator: 'eq', value: userId });

/** Reads names, pictures and online states of users. */
export async function mergeProfiles(userIds: readonly (string | null | undefined)[]): Promise<boolean> {
  const value = distinct(userIds);
  const columns = 'id,username,profile_icon,status';
  if (!value.length) return true;
  return merge('users', columns, { column: 'id', operator: 'in', value });
}
