import { useMemo } from 'react';
import type { CacheSnapshot, PresenceStatus } from '#shared/types/backend-rows';
import { useSupabaseRealtime } from '../../../hooks/useSupabaseRealtime';
import { useSupabaseCacheStore } from '../../../stores/useSupabaseCacheStore';

export interface FriendEntry {
  readonly id: string;
  readonly username: string;
  readonly status: PresenceStatus;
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
}: Pick<CacheSnapshot, 'user' | 'friends' | 'users'>): readonly FriendEntry[] {
  if (!user) return [];
  const ids = friends.map(({ requester_user, receiver_user }) =>
    requester_user === user.id ? receiver_user : requester_user,
  );
  const profiles = new Map(users.map((profile) => [profile.id, profile]));
  const entries = [...new Set(ids)].filter(Boolean).map((id): FriendEntry => {
    const profile = profiles.get(id);
    return {
      id,
      username: profile?.username || UNKNOWN,
      status: profile?.status === 'online' ? 'online' : 'offline',
    };
  });
  return entries.sort((a, b) => Number(b.status === 'online') - Number(a.status === 'online'));
}

/** The user's friends, and whether they are there at this moment. */
export function useFriends(): readonly FriendEntry[] {
  const { user, friends: pairs, users } = useSupabaseCacheStore(({ snapshot }) => snapshot);
  const friends = useMemo(() => friendEntries({ user, friends: pairs, users }), [user, pairs, users]);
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
