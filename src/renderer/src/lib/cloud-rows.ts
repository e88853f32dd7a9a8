import type { CloudServerRow } from '#shared/types/backend-rows';
import type { BackendFilter } from '#shared/types/contract/online/data';
import { host } from './host';

/*
 * Has the host read rows of the backend. They arrive in `useSupabaseCacheStore`; what is answered here is whether they
 * could be read. Why not is in the host's log, and the screens go on with the rows they have.
 */

async function merge(
  table: 'servers' | 'users',
  select: string,
  filter: BackendFilter,
  name: string,
): Promise<boolean> {
  const answer = await host().supabase.fetchWithCache({
    query: { table, select, filters: [filter] },
    queryIdentifier: name,
  });
  return answer.success;
}

const distinct = (ids: readonly (string | null | undefined)[]): readonly string[] => [
  ...new Set(ids.map((id) => String(id ?? '').trim()).filter(Boolean)),
];

export async function mergeCloudServersByIds(
  ids: readonly string[],
  queryIdentifier: string,
  columns: readonly string[] = ['*'],
): Promise<boolean> {
  const value = distinct(ids);
  if (!value.length) return true;
  return merge('servers', columns.join(','), { column: 'id', operator: 'in', value }, queryIdentifier);
}

/** Reads a server with its mods, which lists leave out. */
export async function readCloudServer(id: string): Promise<CloudServerRow | undefined> {
  const filters = [{ column: 'id', operator: 'eq', value: id }] as const;
  const answer = await host().supabase.fetchWithCache({ query: { table: 'servers', filters } });
  if (!answer.success) throw answer;
  return answer.data.fetchedEntries[0] as CloudServerRow | undefined; // columns are those of the type
}

export async function mergeCloudServersByOwner(ownerId: string, queryIdentifier: string): Promise<boolean> {
  const [value] = distinct([ownerId]);
  if (!value) return true;
  return merge('servers', '*', { column: 'owner', operator: 'eq', value }, queryIdentifier);
}

/** Names, pictures and whether they are there. */
export async function mergeProfiles(
  userIds: readonly (string | null | undefined)[],
  queryIdentifier: string,
): Promise<boolean> {
  const value = distinct(userIds);
  const columns = 'id,username,profile_icon,status';
  if (!value.length) return true;
  return merge('users', columns, { column: 'id', operator: 'in', value }, queryIdentifier);
}
