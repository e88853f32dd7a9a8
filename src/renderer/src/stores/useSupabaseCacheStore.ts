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

/** The key of a row in each list. */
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
  /** The backend's rows as last sent by the host. Unchanged lists and rows keep their identity. */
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

/**
 * The profile of the signed-in user. Undefined until it is loaded or while the backend is unreachable: use
 * `selectAccount` then.
 */
export const selectUser = ({ snapshot }: SupabaseCacheState): CacheUser | undefined => snapshot.user;

/** The signed-in account, also while the backend is unreachable; undefined when the user is not signed in. */
export const selectAccount = ({ snapshot }: SupabaseCacheState): CacheSnapshot['account'] => snapshot.account;
