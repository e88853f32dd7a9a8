import { timeLimit } from '#node/cancellation';
import { messageOf } from '#node/errors';
import { readAllRows, startRealtimeSubscription, stopRealtimeSubscription } from '../mirror';
import { hasRole } from './role-requests';
import { copyOf, type SharedServer } from './shared-servers';

/** Live changes can get lost on a bad connection, so the role is also checked regularly. */
const CHECK_MS = 20_000;
/** Timers do not run while the computer sleeps, so a short timer compares the clock. */
const TICK_MS = 2000;

/**
 * Watches the host role while a game runs, also while the window is hidden. The role can be lost when the user is
 * removed from the group, or when another computer of the account takes over during sleep. Listeners of the mirrored
 * rows react to the change. Returns a function that stops watching.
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
  Promise.all(follow).catch((error) =>
    console.warn('[Shared worlds] Changes of the host role are not watched:', error),
  );

  const checkRole = async () => {
    if (await hasRole({ cloudServerId, userId }, timeLimit(CHECK_MS))) return;
    await readAllRows('multihost_servers', world);
  };
  let checkedAt = Date.now();
  const timer = setInterval(() => {
    if (Math.abs(Date.now() - checkedAt) < CHECK_MS) return;
    checkedAt = Date.now();
    checkRole().catch((error) =>
      console.warn('[Shared worlds] The host role could not be checked:', messageOf(error)),
    );
  }, TICK_MS).unref();
  return () => {
    clearInterval(timer);
    for (const { table } of requests) stopRealtimeSubscription(idOf(table));
  };
}
