import type { CacheUser } from '#shared/types/backend-rows';
import type { BackendRow, RealtimeRequest } from '#shared/types/contract/online/data';
import { backendClient } from '../backend';
import { changeAccountOfSubscriptions, startRealtimeSubscription } from './live-changes';
import { profilesLoaded } from './lookups';
import { fetchSupabaseWithCache } from './reading';
import { clearMirror, createAccountCheck, getSupabaseCache, setUser } from './state';

async function readOwnRow(
  table: string,
  select: readonly string[],
  id: string,
): Promise<BackendRow | undefined> {
  const query = { table, select, filters: [{ column: 'id', operator: 'eq', value: id }] } as const;
  return (await fetchSupabaseWithCache({ query })).fetchedEntries[0];
}

const PROFILE = [
  'id',
  'username',
  'profile_icon',
  'status',
  'mojang_uuid',
  'mojang_xuid',
  'equipped_variants',
];

async function readUser(id: string): Promise<CacheUser> {
  const [profile, own, session] = await Promise.all([
    readOwnRow('users', PROFILE, id),
    readOwnRow('users_private', ['id', 'pinned_servers'], id),
    backendClient().then((client) => client?.auth.getSession()),
  ]);
  if (!profile) throw new Error('User not found');
  const account = session?.data.session?.user;
  // All users may read a profile, but only its owner sees the private row.
  if (account?.id !== id) throw new Error('The sign-in cannot be renewed at the moment');
  // `clean-rows.ts` ensures that the columns match the type.
  const { username = null, profile_icon = null, equipped_variants = null } = profile as Partial<CacheUser>;
  const { mojang_uuid = null, mojang_xuid = null } = profile as Partial<CacheUser>;
  const { pinned_servers = null } = (own ?? {}) as Partial<CacheUser>;
  const email = account.email || null;
  return { id, username, email, profile_icon, equipped_variants, mojang_uuid, mojang_xuid, pinned_servers };
}

/**
 * Loads the signed-in user's rows into the mirror and keeps them up to date. A second call reloads the
 * user. Throws when the user cannot be read; missing friends and notifications are loaded later.
 */
export async function initializeSupabaseCache(userId: string): Promise<void> {
  const mirroredUser = getSupabaseCache().user;
  if (mirroredUser && mirroredUser.id !== userId) clearSupabaseCache();
  const isSameAccount = createAccountCheck();
  const user = await readUser(userId);
  if (!isSameAccount()) throw new Error('The account was changed meanwhile');
  setUser(user);
  const options = { initialFetch: true } as const;
  const ofUser = [{ column: 'receiver_id', operator: 'eq', value: userId }] as const;
  const requests: readonly RealtimeRequest[] = [
    {
      subscriptionId: 'own_private',
      table: 'users_private',
      filters: [{ column: 'id', operator: 'eq', value: userId }],
      select: ['id', 'pinned_servers'],
    },
    { subscriptionId: 'friends_all', table: 'friends', cacheKey: 'friends_all', options },
    {
      subscriptionId: 'notifications_all',
      table: 'notifications',
      filters: ofUser,
      cacheKey: 'notifications_all',
      options,
    },
  ];
  await Promise.all(requests.map((request) => startRealtimeSubscription(request)));
  await profilesLoaded();
}

/** Removes all rows of the account. Answers that arrive later are ignored. */
export function clearSupabaseCache(): void {
  clearMirror();
  changeAccountOfSubscriptions();
}
