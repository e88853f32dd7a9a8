import { useEffect } from 'react';
import type { BackendFilter } from '#shared/types/contract/online/data';
import { useSupabaseRealtime } from '../../../hooks/useSupabaseRealtime';
import { mergeCloudServersByIds, mergeCloudServersByOwner, mergeProfiles } from '../../../lib/cloud-rows';
import { useSupabaseCacheStore } from '../../../stores/useSupabaseCacheStore';

const log = (error: unknown) => console.error('[Window] Rows of the backend were not asked for:', error);

/** Servers are read at once, and again when their changes can be followed: some may have been missed in between. */
function useServers(filter: BackendFilter, enabled: boolean): void {
  useSupabaseRealtime({
    table: 'servers',
    filters: [filter],
    enabled,
    options: { postSubscribeFetch: true },
  });
}

/** Keeps these servers of others up to date while they are shown. */
export function useCloudServers(ids: readonly string[]): void {
  const value = [...new Set(ids)].sort();
  const key = value.join();
  useServers({ column: 'id', operator: 'in', value }, value.length > 0);
  useEffect(() => {
    mergeCloudServersByIds(key.split(','), `servers_shown_${key}`).catch(log);
  }, [key]);
}

/** The same with all servers of one user that are open to the one who is signed in. */
export function useCloudServersOf(ownerId: string, enabled: boolean): void {
  useServers({ column: 'owner', operator: 'eq', value: ownerId }, enabled);
  useEffect(() => {
    if (enabled) mergeCloudServersByOwner(ownerId, `servers_owner_${ownerId}`).catch(log);
  }, [ownerId, enabled]);
}

/** Has the names and pictures of these users looked up that have not been so far. */
export function useProfiles(userIds: readonly string[]): void {
  const users = useSupabaseCacheStore(({ snapshot }) => snapshot.users);
  const known = new Set(users.flatMap(({ id, profile_icon }) => (profile_icon === undefined ? [] : id)));
  const missing = [...new Set(userIds)].filter((id) => id && !known.has(id)).sort();
  const key = missing.join();
  useEffect(() => {
    mergeProfiles(key.split(','), `users_shown_${key}`).catch(log);
  }, [key]);
}
