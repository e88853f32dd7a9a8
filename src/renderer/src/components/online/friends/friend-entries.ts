import { useMemo } from 'react';
import type { CacheSnapshot, PresenceStatus } from '#shared/types/backend-rows';
import { useSupabaseRealtime } from '../../../hooks/useSupabaseRealtime';
import { useSupabaseCacheStore } from '../../../stores/useSupabaseCacheStore';

export interface FriendEntry {
  readonly id: string;
  readonly username: string;
  /** Nobody knows it while the backend is out of reach. */
  readonly status?: PresenceStatus;
  /** The profile is on its way: there is no name yet. */
  readonly isAwaited?: true;
}

const UNKNOWN = 'Unknown';

/** The name of a user whose profile may not have arrived yet. */
export const usernameOf = (users: CacheSnapshot['users'], userId: string): string =>
  users.find(({ id }) => id === userId)?.username || UNKNOWN;

/** Those who are there come first. */
export function friendEntries({
  user,
  friends,
  users,
  isOutOfReach,
}: Pick<CacheSnapshot, 'user' | 'friends' | 'users' | 'isOutOfReach'>): readonly FriendEntry[] {
  if (!user) return [];
  const ids = friends.map(({ requester_user, receiver_user }) =>
    requester_user === user.id ? receiver_user : requester_user,
  );
  const profiles = new Map(users.map((profile) => [profile.id, profile]));
  const entries = [...new Set(ids)].filter(Boolean).map((id): FriendEntry => {
    const profile = profiles.get(id);
    if (!profile) return { id, username: UNKNOWN, isAwaited: true };
    const username = profile.username || UNKNOWN;
    if (isOutOfReach) return { id, username };
    return { id, username, status: profile.status === 'online' ? 'online' : 'offline' };
  });
  return entries.sort((a, b) => Number(b.status === 'online') - Number(a.status === 'online'));
}

/** What an empty list means: there is nothing in it, it is on its way, or nobody answers. */
type ListState = 'known' | 'awaited' | 'outOfReach';

export const useListState = (table: 'friends' | 'notifications'): ListState =>
  useSupabaseCacheStore(({ snapshot: { complete = [], isOutOfReach } }) => {
    if (complete.includes(table)) return 'known';
    return isOutOfReach ? 'outOfReach' : 'awaited';
  });

/** The user's friends, and whether they are there at this moment. */
export function useFriends(): readonly FriendEntry[] {
  const { user, friends: pairs, users, isOutOfReach } = useSupabaseCacheStore(({ snapshot }) => snapshot);
  const friends = useMemo(
    () => friendEntries({ user, friends: pairs, users, isOutOfReach }),
    [user, pairs, users, isOutOfReach],
  );
  // In an order that stays when somebody comes or goes.
  const ids = friends.map(({ id }) => id).sort();
  useSupabaseRealtime({
    table: 'users',
    filters: [{ column: 'id', operator: 'in', value: ids }],
    enabled: ids.length > 0,
    cacheKey: 'users_friends',
    options: { postSubscribeFetch: true },
  });
  return friends;
}
