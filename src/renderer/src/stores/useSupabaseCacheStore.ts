import { create } from 'zustand';
import type { CachedRows, CacheSnapshot, CacheUser } from '#shared/types/backend-rows';
import { isSameData, keepUnchanged } from '../lib/same-data';

const EMPTY: CacheSnapshot = {
  multihost_servers: [],
  multihost_server_users: [],
  friends: [],
  notifications: [],
  users: [],
  backups: [],
  servers: [],
};

/** What tells one row of a list from the others. */
const KEYS: { readonly [List in keyof CachedRows]: (row: CachedRows[List][number]) => string } = {
  multihost_servers: ({ id }) => id,
  multihost_server_users: ({ server_id, user_id }) => `${server_id} ${user_id}`,
  friends: ({ requester_user, receiver_user }) => `${requester_user} ${receiver_user}`,
  notifications: ({ id }) => id,
  users: ({ id }) => id,
  backups: ({ id }) => id,
  servers: ({ id }) => id,
};

interface SupabaseCacheState {
  /** The backend's rows as the host last sent them. Lists and rows that say what they said before stay the same objects. */
  readonly snapshot: CacheSnapshot;
  readonly setSnapshot: (snapshot: CacheSnapshot | null) => void;
}

export const useSupabaseCacheStore = create<SupabaseCacheState>()((set) => ({
  snapshot: EMPTY,
  setSnapshot: (snapshot) =>
    set(({ snapshot: before }) => {
      const next = snapshot ?? EMPTY;
      const list = <List extends keyof CachedRows>(name: List) =>
        keepUnchanged<CachedRows[List][number]>(before[name], next[name], KEYS[name]) as CachedRows[List];
      return {
        snapshot: {
          account: isSameData(before.account, next.account) ? before.account : next.account,
          user: isSameData(before.user, next.user) ? before.user : next.user,
          complete: isSameData(before.complete, next.complete) ? before.complete : next.complete,
          isOutOfReach: next.isOutOfReach,
          multihost_servers: list('multihost_servers'),
          multihost_server_users: list('multihost_server_users'),
          friends: list('friends'),
          notifications: list('notifications'),
          users: list('users'),
          backups: list('backups'),
          servers: list('servers'),
        },
      };
    }),
}));

/** Who is signed in, once the account was read. Until then, and for somebody out of reach, there is `selectAccount`. */
export const selectUser = ({ snapshot }: SupabaseCacheState): CacheUser | undefined => snapshot.user;

/** Who is signed in, also while the backend cannot be reached; nobody when it is undefined. */
export const selectAccount = ({ snapshot }: SupabaseCacheState): CacheSnapshot['account'] => snapshot.account;
