import { useEffect, useState } from 'react';
import { SERVER_LIST_COLUMNS } from '#shared/rules/server-facts';
import type { BackendFilter } from '#shared/types/contract/online/data';
import { useStableCallback } from '../../../hooks/useStableCallback';
import { useSupabaseRealtime } from '../../../hooks/useSupabaseRealtime';
import {
  mergeCloudServersByIds,
  mergeCloudServersByOwner,
  mergeMemberships,
  mergeProfiles,
} from '../../../lib/cloud-rows';
import { useSupabaseCacheStore } from '../../../stores/useSupabaseCacheStore';

const log = (error: unknown) => console.error('[Window] Could not request rows of the backend:', error);

/** The state of reading rows. After a failure, the rows of the last answer stay. */
export type Reading = 'reading' | 'read' | 'failed';

/** Reads the rows for each key, and again whenever the backend becomes reachable. */
function useReading(key: string, read: () => Promise<boolean>): Reading {
  const isOutOfReach = useSupabaseCacheStore(({ snapshot }) => snapshot.isOutOfReach === true);
  const [ended, setEnded] = useState<{ readonly key: string; readonly isRead: boolean }>();
  const readNow = useStableCallback(read);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the same key is also read again after an outage.
  useEffect(() => {
    let isWanted = true;
    const end = (isRead: boolean) => isWanted && setEnded({ key, isRead });
    readNow().then(end, (error) => {
      log(error);
      end(false);
    });
    return () => {
      isWanted = false;
    };
  }, [key, isOutOfReach, readNow]);
  if (ended?.key === key && ended.isRead) return 'read';
  return isOutOfReach || ended?.key === key ? 'failed' : 'reading';
}

/**
 * Subscribes to servers. Reads them once the subscription has started, because changes may have been missed since
 * the caller read them.
 */
function useServers(filter: BackendFilter, enabled: boolean, select?: readonly string[]): void {
  useSupabaseRealtime({
    table: 'servers',
    filters: [filter],
    select,
    enabled,
    options: { postSubscribeFetch: true },
  });
}

/** Keeps servers of other users up to date while they are shown, with the given columns or all. */
export function useCloudServers(ids: readonly string[], columns?: readonly string[]): Reading {
  const value = [...new Set(ids)].sort();
  const key = value.join();
  useServers({ column: 'id', operator: 'in', value }, value.length > 0, columns);
  return useReading(key, () => mergeCloudServersByIds(value, columns));
}

/** The same for all servers of one user that the signed-in user may see, without their lists of mods. */
export function useCloudServersOf(ownerId: string, enabled: boolean): Reading {
  useServers({ column: 'owner', operator: 'eq', value: ownerId }, enabled, SERVER_LIST_COLUMNS);
  const owner = enabled ? ownerId : '';
  return useReading(owner, () => mergeCloudServersByOwner(owner));
}

/** Reads which servers a user belongs to. Until then, an empty list says nothing. */
export const useMemberships = (userId: string): Reading => useReading(userId, () => mergeMemberships(userId));

/** Loads the names and pictures of these users, unless they are already loaded. */
export function useProfiles(userIds: readonly string[]): void {
  const users = useSupabaseCacheStore(({ snapshot }) => snapshot.users);
  const loadedIds = new Set(users.flatMap(({ id, profile_icon }) => (profile_icon === undefined ? [] : id)));
  const missing = [...new Set(userIds)].filter((id) => id && !loadedIds.has(id)).sort();
  const key = missing.join();
  useReading(key, () => mergeProfiles(missing));
}
