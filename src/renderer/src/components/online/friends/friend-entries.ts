import { useMemo } from 'react';
import type { CacheSnapshot, PresenceStatus } from '#shared/types/backend-rows';
import { useSupabaseRealtime } from '../../../hooks/useSupabaseRealtime';
import { t } from '../../../locales/i18n';
import { useSupabaseCacheStore } from '../../../stores/useSupabaseCacheStore';

export interface FriendEntry {
  readonly id: string;
  readonly username: string;
  /** Undefined while the backend is unreachable. */
  readonly status?: PresenceStatus;
  /** The profile is still loading, so there is no name yet. */
  readonly isLoading?: true;
}

/** The name of a user, or a placeholder until the profile has loaded. */
export const nameOrPlaceholder = (users: CacheSnapshot['users'], userId: string): string =>
  users.find(({ id }) => id === userId)?.username || t('common:unknown');

/** The friends, those who are online first. */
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
    if (!profile) return { id, username: t('common:unknown'), isLoading: true };
    const username = profile.username || t('common:unknown');
    if (isOutOfReach) return { id, username };
    return { id, username, status: profile.status === 'online' ? 'online' : 'offline' };
  });
  return entries.sort((a, b) => Number(b.status === 'online') - Number(a.status === 'online'));
}

/** Why a list is empty: it has no entries, it is loading, or the backend is unreachable. */
type ListState = 'loaded' | 'loading' | 'unreachable';

export const useListState = (table: 'friends' | 'notifications'): ListState =>
  useSupabaseCacheStore(({ snapshot: { complete = [], isOutOfReach } }) => {
    if (complete.includes(table)) return 'loaded';
    return isOutOfReach ? 'unreachable' : 'loading';
  });

/** The user's friends with their current status. */
export function useFriends(): readonly FriendEntry[] {
  const { user, friends: pairs, users, isOutOfReach } = useSupabaseCacheStore(({ snapshot }) => snapshot);
  const friends = useMemo(
    () => friendEntries({ user, friends: pairs, users, isOutOfReach }),
    [user, pairs, users, isOutOfReach],
  );
  // Sorted, so that the order does not change with the friends' status.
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
