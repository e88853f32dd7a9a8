/*
 * Runs the host's mirror against a sandbox backend and compares the snapshots that reach the
 * window with the rows in the database. Mara is signed in on the host. Changes by others come
 * either from Tom's separate client or from direct queries, so the host can learn of them only
 * through the backend. The host, the backend and the accounts are shared by the tests, while the
 * mirror, its channels and three tables are emptied before each one. Live changes arrive at no
 * fixed moment, so expectations about them are polled, usually after waiting for the expected
 * number of channels.
 */
import { createClient, type SupabaseClient, type WebSocketLikeConstructor } from '@supabase/supabase-js';
import { afterAll, beforeAll, beforeEach, expect, it, vi } from 'vitest';
import { WebSocket } from 'ws';
import type { CacheSnapshot } from '#shared/types/backend-rows';
import { HostedBackend, userIdOf } from '../../../../../sandbox/backend';
import { setUpHost } from '../../../testing/host';

// Longer than the 20 seconds of a single `until`, so a wait that fails early in a test can report
// its own expectation instead of a general timeout.
vi.setConfig({ testTimeout: 60_000, hookTimeout: 60_000 });

const cloud = new HostedBackend();
/** The host on Mara's computer. */
let host: Awaited<ReturnType<typeof startHost>>;
/**
 * A second user with a connection of its own. Its writes bypass the host's client and mirror
 * completely.
 */
let tom: SupabaseClient;
const idOf = (name: string) => userIdOf(`${name}@example.org`);
/**
 * Ids follow from the email addresses, so they are known before the accounts are opened.
 * Destructured elements may be undefined for the type checker, hence `mara ?? ''` further down.
 */
const [mara, tomsId, eve] = ['Mara', 'Tom', 'Eve'].map(idOf);
/** Begins like a PNG of 64 × 64 pixels. */
const PICTURE = `data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAEAAAABA${'x'.repeat(5000)}`;

/**
 * Imports the mirror only after `setUpHost` has resolved, and takes the client from the backend
 * module so that the tests sign in on the same client that the mirror reads with. Call it once:
 * `registerMirrorHandlers` adds row listeners on each call.
 */
async function startHost() {
  const { page, leave } = await setUpHost(cloud);
  const mirror = await import('.');
  const { backendClient } = await import('../backend');
  const client = await backendClient();
  if (!client) throw new Error('There is no client');
  mirror.registerMirrorHandlers();
  return { ...mirror, client, page, leave };
}

/**
 * The client returns a refused sign-in as a value, so it is thrown here. Otherwise a test would
 * continue without a user.
 */
const signIn = async (client: SupabaseClient, name: string) => {
  const { error } = await client.auth.signInWithPassword({ email: `${name}@example.org`, password: '-' });
  if (error) throw error;
};

/** The latest snapshot that was sent to the window. */
const shown = () => host.page.received('supabase-cache-updated').at(-1) as CacheSnapshot;
const names = () => shown().users.map(({ username }) => username);
/**
 * Makes Mara the requester of one friendship per given id: `unnest` turns an array of two ids into
 * two rows. The query runs directly on the database, not through a signed-in client.
 */
const befriend = (...friends: (string | undefined)[]) =>
  cloud.query(`insert into friends (requester_user, receiver_user) select $1, unnest($2::uuid[])`, [
    mara,
    friends,
  ]);
const until = (look: () => void) => vi.waitFor(look, 20_000);
/** Waits until this many channels are open. */
const followed = (count: number) => until(() => expect(cloud.live.topics).toHaveLength(count));

beforeAll(async () => {
  host = await startHost();
  for (const name of ['Mara', 'Tom', 'Eve']) {
    await cloud.accounts.open(`${name}@example.org`);
    await cloud.query('update users set username = $1, profile_icon = $2 where id = $3', [
      name,
      PICTURE,
      idOf(name),
    ]);
  }
  // The session stays in memory, so it cannot mix with a stored one.
  tom = createClient(cloud.url, 'sandbox', {
    auth: { persistSession: false },
    realtime: { transport: WebSocket as unknown as WebSocketLikeConstructor },
  });
  await signIn(tom, 'Tom');
});
// The order matters: the mirror is cleared first so that its channels close, and Mara signs in
// only when none is left. Messages are dropped last, so that `shown` and the count of snapshots
// cover only the current test. Rows in `users` survive, so a test that changes them affects later
// ones.
beforeEach(async () => {
  host.clearSupabaseCache();
  for (const table of ['notifications', 'friends', 'servers']) await cloud.query(`delete from ${table}`);
  await followed(0);
  await signIn(host.client, 'Mara');
  host.page.messages.length = 0;
});
// `host` is undefined if the setup failed. The optional calls keep that first error from being
// hidden by a second one.
afterAll(async () => {
  host?.clearSupabaseCache();
  await host?.client.removeAllChannels();
  await host?.leave();
});

it('loads the rows of the signed-in user with few snapshots, and follows changes of other users', async () => {
  await befriend(tomsId, eve);
  await host.initializeSupabaseCache(mara ?? '');
  expect(shown().user).toMatchObject({ id: mara, username: 'Mara', email: 'Mara@example.org' });
  expect(names().toSorted()).toEqual(['Eve', 'Mara', 'Tom']);
  expect(host.page.received('supabase-cache-updated').length).toBeLessThanOrEqual(5);
  expect(shown().complete?.toSorted()).toEqual(['friends', 'notifications']);

  await followed(3);
  await tom.from('users').update({ status: 'online' }).eq('id', tomsId);
  await tom.from('friends').delete().eq('receiver_user', tomsId);
  // Tom removes his own friendship, so only Eve's may remain.
  await until(() => expect(shown().friends.map((friend) => friend.receiver_user)).toEqual([eve]));
});

it('notices changes that are made before the backend sends them, and those that are too large to be sent', async () => {
  await host.initializeSupabaseCache(mara ?? '');
  await followed(3);
  await befriend(tomsId); // between the subscription and its first change
  await until(() => expect(names()).toContain('Tom'));

  const server = { server_name: 'Cove', owner: tomsId, visibility: 'public' };
  const { data } = await tom.from('servers').insert(server).select('id').single();
  const filters = [{ column: 'id', operator: 'eq', value: data?.id }] as const;
  const options = { initialFetch: true };
  await host.startRealtimeSubscription({ subscriptionId: 'cove', table: 'servers', filters, options });
  await followed(4);
  // The large update should arrive as a live change, not be picked up by a read that happens when
  // the channel starts.
  await until(() => expect(cloud.live.sentTopics).toHaveLength(4));
  const server_url = 'cove.example'.padEnd(100, 'x');
  // 400 entries of 1000 characters make 400,000, well above the limit of 100,000 set below. The
  // change then arrives with errors, and `handleChange` reads the subscription's rows again
  // instead of using its payload.
  const required_mods = Array.from({ length: 400 }, () => 'x'.repeat(1000));
  cloud.live.settings.largestChange = 100_000;
  await tom.from('servers').update({ server_url, required_mods }).eq('id', data?.id).throwOnError();
  await until(() => expect(shown().servers.map((row) => row.server_url)).toEqual([server_url]));
  host.stopRealtimeSubscription('cove');
});

it('loads more friends than the backend returns in one answer', async () => {
  await cloud.query(
    `with people as (
      insert into auth.users (id, email)
        select gen_random_uuid(), 'crowd' || n || '@example.org' from generate_series(1, 1001) n returning id
    ) insert into friends (requester_user, receiver_user) select $1, id from people`,
    [mara],
  );
  await host.initializeSupabaseCache(mara ?? '');
  expect(shown().friends).toHaveLength(1001);
  // The clean-up before each test does not remove accounts.
  await cloud.query("delete from auth.users where email like 'crowd%'");
});

it('shows friends with deleted accounts without a name, however often they are read', async () => {
  await befriend(tomsId, eve);
  await cloud.query('update users set deleted_at = now() where id = $1', [eve]);
  await host.initializeSupabaseCache(mara ?? '');
  const nameOfEve = () => shown().users.find(({ id }) => id === eve)?.username;
  expect(nameOfEve()).toBeNull();
  // Reads the same profiles a second way, through a subscription. The deleted account must not
  // regain its name from that read.
  const filters = [{ column: 'id', operator: 'in', value: [tomsId, eve] }] as const;
  const options = { initialFetch: true };
  await host.startRealtimeSubscription({ subscriptionId: 'friends', table: 'users', filters, options });
  expect([names().includes('Tom'), nameOfEve()]).toEqual([true, null]);
  host.stopRealtimeSubscription('friends');
  // Restores Eve for the later tests, since `users` is not emptied between them.
  await cloud.query('update users set deleted_at = null');
});

it("loads the names of an invitation's server and sender, and the server once it is accepted", async () => {
  await host.initializeSupabaseCache(mara ?? '');
  await followed(3);
  const server = { server_name: 'Cove', owner: tomsId };
  const { data } = await tom.from('servers').insert(server).select('id').single();
  await cloud.query(`select create_notification($1, 'server_invites', $2, $3)`, [tomsId, mara, data?.id]);
  await until(() => {
    expect(shown().notifications).toEqual([
      expect.objectContaining({ _server_name: 'Cove', sender_id: tomsId }),
    ]);
    expect(names()).toContain('Tom');
  });
  // Only the name was looked up and stored in the notification. The server's row must not appear
  // before Mara is a member.
  expect(shown().servers).toEqual([]);
  await host.startRealtimeSubscription({ subscriptionId: 'access', table: 'multihost_server_users' });
  await followed(4);
  // Mara's own new membership is what makes `followAccess` request the server.
  await host.client.from('multihost_server_users').insert({ server_id: data?.id, user_id: mara });
  await until(() => expect(shown().servers.map(({ server_name }) => server_name)).toEqual(['Cove']));
  expect(shown().servers[0]).not.toHaveProperty('required_mods'); // the list of mods can be long
});

it('loads the members and the owner of a shared world as soon as the user belongs to it', async () => {
  await host.initializeSupabaseCache(mara ?? '');
  await host.startRealtimeSubscription({ subscriptionId: 'access', table: 'multihost_server_users' });
  await followed(4);
  const { data } = await tom
    .from('servers')
    .insert({ server_name: 'Cove', owner: tomsId })
    .select('id')
    .single();
  await cloud.query('insert into multihost_servers (id, host_user_id) values ($1, $2)', [data?.id, tomsId]);
  const join = `insert into multihost_server_users (server_id, user_id, role) values ($1, $2, $3)`;
  await cloud.query(join, [data?.id, tomsId, 'owner']);
  // Tom's world and membership already exist, but Mara may not see them yet. No change will be
  // reported for them later, so they must be fetched when she joins.
  expect([shown().multihost_servers, names()]).toEqual([[], ['Mara']]);
  await cloud.query(join, [data?.id, mara, 'member']);
  await until(() => {
    expect(shown().multihost_servers).toMatchObject([{ host_user_id: tomsId }]);
    // The insert above gives only the role "owner", yet the mirrored row must have `is_owner` set.
    // Mara's own membership is in the list too, so one matching element is enough.
    expect(shown().multihost_server_users).toContainEqual(
      expect.objectContaining({ user_id: tomsId, is_owner: true }),
    );
    expect(names()).toContain('Tom');
  });
});

it('shows servers that the user pins on another computer', async () => {
  await host.initializeSupabaseCache(mara ?? '');
  await until(() => expect(cloud.live.sentTopics).toHaveLength(3));
  const pins = [crypto.randomUUID()];
  await cloud.query('update users_private set pinned_servers = $1 where id = $2', [pins, mara]);
  await until(() => expect(shown().user?.pinned_servers).toEqual(pins));
});

it('notices deletions that happened while live changes were suspended or disconnected', async () => {
  await befriend(tomsId, eve);
  await host.initializeSupabaseCache(mara ?? '');
  await followed(3);
  expect(await host.page.ask('APP_IDLE_STATUS', { idle: true })).toEqual({ success: true, suspended: 3 });
  await followed(0);
  // No channel is open now, so only the read on resuming can reveal this deletion. Eve's
  // friendship is the one that remains.
  await tom.from('friends').delete().eq('receiver_user', tomsId);
  expect(await host.page.ask('APP_IDLE_STATUS', { idle: false })).toEqual({ success: true, resumed: 3 });
  await until(() => expect(shown().friends).toHaveLength(1));

  // The user is away again, and no message will report the return. `cleanupSubscriptionsForWindow`
  // has to resume the channels itself.
  await host.page.ask('APP_IDLE_STATUS', { idle: true });
  host.cleanupSubscriptionsForWindow(host.page.window); // the page has crashed
  await followed(3);
  await cloud.stop();
  await cloud.query('delete from friends');
  await cloud.start();
  await until(() => expect(shown().friends).toEqual([]));
});

it('retries failed reads, and reports whether the backend answers', async () => {
  await host.initializeSupabaseCache(mara ?? '');
  await cloud.query(`insert into servers (server_name, owner) values ('Cove', $1)`, [mara]);
  cloud.behave({ route: 'GET /rest/v1/:name', refuse: 500 });
  const options = { initialFetch: true, postSubscribeFetch: false };
  await host.startRealtimeSubscription({ subscriptionId: 'own', table: 'servers', options });
  // The subscription call resolves although its first read failed, because `read` catches the
  // error and schedules a retry.
  expect(shown()).toMatchObject({ servers: [], isOutOfReach: true });
  cloud.behave();
  await until(() => expect(shown().servers).toHaveLength(1));
  expect(shown().isOutOfReach).toBeUndefined();
  host.stopRealtimeSubscription('own');

  await cloud.stop();
  await until(() => expect(shown().isOutOfReach).toBe(true));
  await cloud.start();
  await until(() => expect(shown().isOutOfReach).toBeUndefined());
});

it('reconnects with a new token when the backend has closed its channels because of an expired one', async () => {
  await befriend(tomsId);
  await host.initializeSupabaseCache(mara ?? '');
  await followed(3);
  // Only the session opened next gets the short lifetime. Sessions created after the reset last an
  // hour, so the reconnected channels stay open.
  cloud.sessions.lifetimeSeconds = 2;
  const old = await cloud.accounts.open('Mara@example.org');
  cloud.sessions.lifetimeSeconds = 3600;
  await host.client.realtime.setAuth(old.access_token);
  await followed(0);
  await cloud.query('delete from friends');
  await until(() => expect(shown().friends).toEqual([]));
  await followed(3);
});

it('deletes no rows when the backend does not recognise the user', async () => {
  await host.initializeSupabaseCache(mara ?? '');
  await cloud.query(`insert into servers (server_name, owner) values ('Cove', $1)`, [mara]);
  const filters = [{ column: 'owner', operator: 'eq', value: mara }] as const;
  const options = { initialFetch: true };
  await host.startRealtimeSubscription({ subscriptionId: 'own', table: 'servers', filters, options });
  await followed(4);
  expect(shown().servers).toHaveLength(1);

  // Without a session, the reads after resuming are anonymous and do not return Mara's server.
  // That empty answer must not count as a deletion.
  await host.client.auth.signOut({ scope: 'local' });
  host.suspendAllChannels();
  await followed(0);
  host.resumeAllSuspendedSubscriptions();
  const readBefore = cloud.requests.length;
  const reads = () => cloud.requests.slice(readBefore).filter(({ path }) => path === '/rest/v1/servers');
  await until(() => expect(reads()).toHaveLength(1));
  // The row is expected to stay, so there is no change to wait for. The pause gives the answer
  // time to be applied before the check.
  await new Promise((resolve) => setTimeout(resolve, 500));
  expect(shown().servers).toHaveLength(1);
  host.stopRealtimeSubscription('own');
});

it('removes all rows of an account, and ignores late answers', async () => {
  await befriend(tomsId);
  await host.initializeSupabaseCache(mara ?? '');
  // Keeps both answers under way until the mirror has been cleared. Awaiting either call before
  // `clearSupabaseCache` would defeat the test.
  cloud.behave({ delayMs: 500 });
  const query = { table: 'friends' };
  const late = host.fetchSupabaseWithCache({ query });
  const lateSignIn = host.initializeSupabaseCache(mara ?? '');
  host.clearSupabaseCache();
  await Promise.all([expect(late).rejects.toThrow(), expect(lateSignIn).rejects.toThrow()]);
  cloud.behave();
  expect(shown()).toEqual({
    multihost_servers: [],
    multihost_server_users: [],
    friends: [],
    notifications: [],
    users: [],
    backups: [],
    servers: [],
  });
  await followed(0);
});

it('follows rows until the last screen unsubscribes, and refuses invalid filters', async () => {
  const request = {
    subscriptionId: 'tom',
    table: 'users',
    filters: [{ column: 'id', operator: 'eq', value: tomsId }],
  };
  const [subscribe, unsubscribe] = ['subscribe-supabase-realtime', 'unsubscribe-supabase-realtime'];
  expect(await host.page.ask(subscribe, request)).toEqual({ success: true });
  expect(await host.page.ask(subscribe, request)).toEqual({ success: true });
  await until(() => expect(cloud.live.sentTopics).toHaveLength(1));
  // Earlier tests may have left Tom online. Setting him offline first makes the second update a
  // real change.
  await tom.from('users').update({ status: 'offline' }).eq('id', tomsId);
  await tom.from('users').update({ status: 'online' }).eq('id', tomsId);
  await until(() => {
    expect(shown().users).toEqual([expect.objectContaining({ status: 'online', profile_icon: PICTURE })]);
    expect(host.page.received('supabase-realtime-update').at(-1)).toMatchObject({
      subscriptionId: 'tom',
      payload: { eventType: 'UPDATE', new: { status: 'online' } },
    });
  });
  await host.page.ask(unsubscribe, { subscriptionId: 'tom' });
  // The window subscribed twice and unsubscribed once, so the channel must still be open.
  // `cleanupSubscriptionsForWindow` then ends what is left, regardless of the count.
  expect(cloud.live.topics).toHaveLength(1);
  host.cleanupSubscriptionsForWindow(host.page.window);
  await followed(0);

  // The comma and parenthesis would change the meaning of a filter if they were inserted as they
  // are. `channelFilters` throws before anything is dispatched, so no subscription remains.
  const odd = { ...request, filters: [{ column: 'id', operator: 'eq', value: 'x),status=neq.(y' }] };
  expect(await host.page.ask(subscribe, odd)).toMatchObject({ success: false });
  expect(
    await host.page.ask('fetch-supabase-with-cache', { query: { table: '../auth/v1/user' } }),
  ).toMatchObject({
    success: false,
  });
});

it('finds a user by name, ignoring case and without treating any character as a wildcard', async () => {
  const find = host.lookUpUser;
  expect(await find('tOM')).toEqual({ id: tomsId, username: 'Tom' });
  // "To*" is sent as the pattern "To_", which matches Tom, and is rejected only when `isNamed`
  // compares the names again. The empty name returns null without a request.
  for (const name of ['T%', 'T_m', '*', 'To*', '']) expect(await find(name)).toBeNull();
});
