import { messageOf } from '#node/errors';
import { readWhole, startRealtimeSubscription, stopRealtimeSubscription } from '../mirror';
import { hasRole } from './role';
import { copyOf, type SharedServer } from './shared-servers';

/** Live changes can get lost on a bad line. */
const LOOK_MS = 20_000;
/** A computer that was asleep knows by its clock that it has to look again. Its timers have not run meanwhile. */
const TICK_MS = 2000;

/**
 * While a game of a shared world runs here, this computer can lose the role of the host: its user is removed from the
 * group, or it was asleep, and another computer of the same account has taken over. The rows that tell of it are followed
 * also while nobody looks at the window. What is done about it hangs on these rows. Returns a function that ends this.
 */
export function watchRole(server: SharedServer): () => void {
  const { cloudServerId, userId } = copyOf(server);
  const world = [{ column: 'id', operator: 'eq', value: cloudServerId }] as const;
  const requests = [
    { table: 'multihost_servers', filters: world },
    {
      table: 'multihost_server_users',
      filters: [{ column: 'user_id', operator: 'eq', value: userId }],
    },
  ] as const;
  const idOf = (table: string) => `host_role_${table}_${server.id}`;
  const follow = requests.map(({ table, filters }) =>
    startRealtimeSubscription({
      subscriptionId: idOf(table),
      table,
      filters,
      options: { isNeverSuspended: true },
    }),
  );
  Promise.all(follow).catch((error) => console.warn('[Shared worlds] The role is not followed:', error));

  const look = async () => {
    if (await hasRole({ cloudServerId, userId }, AbortSignal.timeout(LOOK_MS))) return;
    await readWhole('multihost_servers', world);
  };
  let lookedAt = Date.now();
  const timer = setInterval(() => {
    if (Math.abs(Date.now() - lookedAt) < LOOK_MS) return;
    lookedAt = Date.now();
    look().catch((error) => console.warn('[Shared worlds] Nobody says who hosts:', messageOf(error)));
  }, TICK_MS).unref();
  return () => {
    clearInterval(timer);
    for (const { table } of requests) stopRealtimeSubscription(idOf(table));
  };
}
