/*
 * Runs the Supabase client against a backend and a web API that it starts itself, and checks which
 * account can read, change and hear about which rows. Calls take three paths: client calls run
 * with the rights of the signed-in user, askSite passes that user's token to the web API, and
 * cloud.query or queryAsService prepare and inspect state that users cannot touch. All tests share
 * one backend, one site and three signed-in accounts. The four tables in beforeEach are emptied
 * before each test, while profiles, player accounts and the log of sent requests carry over, so
 * tests that depend on those reset them or allow for them.
 */
import { randomUUID } from 'node:crypto';
import { readdir, readFile } from 'node:fs/promises';
import { join, parse } from 'node:path';
import { PGlite } from '@electric-sql/pglite';
import { createClient, type SupabaseClient, type WebSocketLikeConstructor } from '@supabase/supabase-js';
import { afterAll, afterEach, beforeAll, beforeEach, expect, it, vi } from 'vitest';
import { WebSocket } from 'ws';
import { webApi } from '../stand-ins/web-api';
import { HostedBackend, userIdOf } from '.';

const cloud = new HostedBackend();
/**
 * The site works on the same backend as the clients, so a notification that it creates can be read
 * and deleted through them.
 */
const site = webApi(undefined, cloud);
/**
 * Holds every client that newClient makes. The cleanup after each test goes through this list, and
 * follow uses the position in it to name channels.
 */
const clients: SupabaseClient[] = [];

/**
 * Create clients here and not directly, or their channels stay open after the test.
 */
function newClient(): SupabaseClient {
  // Sessions stay in the memory of each client, so several accounts can be signed in side by side
  // in one process. The PKCE flow returns a code in the query of the redirect address, which the
  // sign-in test reads, and ties it to a verifier that the requesting client holds.
  const client = createClient(cloud.url, 'sandbox', {
    auth: { persistSession: false, autoRefreshToken: false, flowType: 'pkce' },
    realtime: { transport: WebSocket as unknown as WebSocketLikeConstructor },
  });
  clients.push(client);
  return client;
}

const mailOf = (name: string) => `${name.toLowerCase()}@example.org`;
/**
 * The ids can be computed before any account exists, since they depend on the address alone. The
 * cast is needed because map returns an array of unknown length.
 */
const [MARA, ILJA, OLEG] = ['Mara', 'Ilja', 'Oleg'].map((name) => userIdOf(mailOf(name))) as [
  string,
  string,
  string,
];

/**
 * Signs in, and then sets the name, because the backend derives the name of a new account from its
 * address. Later tests look for "Mara" in exactly this spelling.
 */
async function signIn(name: string): Promise<SupabaseClient> {
  const client = newClient();
  await client.auth.signInWithPassword({ email: mailOf(name), password: '-' });
  // This update runs with the rights of the new session, so it must follow the sign-in.
  await client
    .from('users')
    .update({ username: name })
    .eq('id', userIdOf(mailOf(name)))
    .throwOnError();
  return client;
}

/** Most tests use two accounts, and check what the third must not see. */
let mara: SupabaseClient;
let ilja: SupabaseClient;
let oleg: SupabaseClient;

beforeAll(async () => {
  // Both servers must run before the sign-ins below, which already send requests to the backend.
  await Promise.all([cloud.start(), site.start()]);
  [mara, ilja, oleg] = [await signIn('Mara'), await signIn('Ilja'), await signIn('Oleg')];
});
beforeEach(async () => {
  // Tests count rows and expect exact lists, so what an earlier test left in these tables would
  // break them.
  for (const table of ['notifications', 'friends', 'servers', 'user_instances']) {
    // Runs outside the rights of any user, so it also removes rows that no single client could
    // delete.
    await cloud.query(`delete from ${table}`);
  }
});
afterEach(async () => {
  // Includes clients made inside a test. A channel left open would keep receiving the changes of
  // the following tests.
  await Promise.all(clients.map((client) => client.removeAllChannels()));
});
afterAll(async () => {
  await Promise.all([cloud.stop(), site.stop()]);
});

/** Sends a request to the web API as the user of this client. */
async function askSite(client: SupabaseClient, method: string, path: string, body?: object) {
  // A client that has not signed in has no session. The header then reads "Bearer undefined", and
  // the site answers 401, which the friendship test uses.
  const { session } = (await client.auth.getSession()).data;
  const headers = { authorization: `Bearer ${session?.access_token}`, 'content-type': 'application/json' };
  // Without a body, JSON.stringify returns undefined, and fetch sends none, as the DELETE requests
  // need.
  const answer = await fetch(site.url + path, { method, headers, body: JSON.stringify(body) });
  // The HTTP status and the fields of the answer end up in one object, so a test can match both at
  // once. A field named "status" in the answer would replace the HTTP status.
  return {
    status: answer.status,
    ...((await answer.json()) as { readonly error?: string; readonly url?: string }),
  };
}
/**
 * Users cannot insert notifications themselves, as the friendship test shows with code 42501, so
 * tests send their requests through the site.
 */
const notify = (client: SupabaseClient, body: object) =>
  askSite(client, 'POST', '/api/supabase/add_notification', body);

/**
 * Inserts as this client, which becomes the owner without being named. The given values come last
 * and can replace the default name.
 */
async function addServer(client: SupabaseClient, values: object = {}): Promise<string> {
  const { data } = await client
    .from('servers')
    .insert({ server_name: 'Cove', ...values })
    .select('id')
    .single()
    .throwOnError();
  return data.id as string;
}

/**
 * Returns what this client may read. An empty list therefore means that no row is visible to it,
 * not that the table is empty.
 */
const rowsOf = async (client: SupabaseClient, table: string, columns = '*') =>
  (await client.from(table).select(columns).throwOnError()).data;

/**
 * Takes both steps of a friendship, since the insert is refused without a pending request. Mara is
 * always the requester, which is why tests end it with a filter on requester_user.
 */
async function befriend(): Promise<void> {
  await notify(mara, { type: 'friends', receiver_id: ILJA });
  await ilja.from('friends').insert({ requester_user: MARA, receiver_user: ILJA }).throwOnError();
}

it('signs in with a mailed code, with the mailed link and through another service', async () => {
  const client = newClient();
  await client.auth.signInWithOtp({ email: 'new@example.org' });
  const token = cloud.accounts.codeFor('new@example.org');
  // The wrong code must differ from the real one in every case: if the real code happens to be
  // "000000", "1" is sent, and otherwise "000000".
  const wrong = {
    email: 'new@example.org',
    token: token === '000000' ? '1' : '000000',
    type: 'email',
  } as const;
  expect((await client.auth.verifyOtp(wrong)).error?.code).toBe('otp_expired');
  expect((await client.auth.verifyOtp({ ...wrong, token })).data.user?.email).toBe('new@example.org');
  // The same code that worked a line earlier is refused now, so each code signs in once.
  expect((await client.auth.verifyOtp({ ...wrong, token })).error?.code).toBe('otp_expired');
  expect((await client.auth.getUser()).data.user?.id).toBe(userIdOf('new@example.org'));
  // Opening the account has also created its private row, with an empty list of pins.
  expect(await rowsOf(client, 'users_private', 'pinned_servers')).toEqual([{ pinned_servers: [] }]);

  // With skipBrowserRedirect the client only returns the address to visit. The test visits it with
  // fetch and reads the redirect itself, as fetch could not follow this scheme.
  const options = { redirectTo: 'vezorivarive://auth-callback', skipBrowserRedirect: true };
  const { data } = await client.auth.signInWithOAuth({ provider: 'google', options });
  const back = await fetch(data.url ?? '', { redirect: 'manual' });
  const code = new URL(back.headers.get('location') ?? '').searchParams.get('code') ?? '';
  // The code belongs to the client that asked for it. Oleg's client lacks the matching verifier,
  // so the exchange fails.
  expect((await oleg.auth.exchangeCodeForSession(code)).error).not.toBeNull();
  // A second visit yields a new code, so the next step does not depend on whether the failed
  // exchange used up the first.
  const again = await fetch(data.url ?? '', { redirect: 'manual' });
  const fresh = new URL(again.headers.get('location') ?? '').searchParams.get('code') ?? '';
  expect((await client.auth.exchangeCodeForSession(fresh)).data.user?.email).toBe('someone@google.example');
  // The return address is percent-encoded inside the link, so the scheme has to be replaced in its
  // encoded form. A return address with another scheme gets status 400 and no redirect.
  const elsewhere = `${data.url}`.replace(encodeURIComponent('vezorivarive:'), encodeURIComponent('https:'));
  expect((await fetch(elsewhere, { redirect: 'manual' })).status).toBe(400);

  await client.auth.signOut();
  // Without a session the private table answers with an error. This differs from a signed-in user
  // who lacks rights to a row and gets an empty list.
  expect(await client.from('users_private').select()).toMatchObject({
    status: 401,
    error: { code: '42501' },
  });
});

it('gives every new user a unique name', async () => {
  // The cases are a character that names cannot hold, a name taken in another spelling, one that
  // is too short and one that is too long.
  const addresses = [
    'ann.lee+games@example.org',
    'ANN.lee@example.net',
    'x@example.org',
    `${'w'.repeat(60)}@a.org`,
  ];
  const names: unknown[] = [];
  for (const email of addresses) {
    await cloud.accounts.open(email);
    const [row] = await cloud.query('select username from users where id = $1', [userIdOf(email)]);
    names.push(row?.username);
  }
  // "+" is dropped, "x" gets the prefix "Player", and 60 letters are cut to 20. "ANN.lee" is still
  // free, because the first account became "ann.leegames".
  expect(names).toEqual(['ann.leegames', 'ANN.lee', 'Playerx', 'w'.repeat(20)]);
  await cloud.accounts.open('ann.lee@example.com');
  const [row] = await cloud.query('select username from users where id = $1', [
    userIdOf('ann.lee@example.com'),
  ]);
  // "ann.lee" differs from "ANN.lee" only in case, so it counts as taken and gets four or five
  // digits. A base of 20 characters with five digits makes 25, still below the 26 that the profile
  // test sees refused.
  expect(row?.username).toMatch(/^ann\.lee\d{4,5}$/);
});

it('makes two users friends only when both agree, and lets either end the friendship', async () => {
  const friendship = { requester_user: MARA, receiver_user: ILJA };
  // A function, because each call must send a new request. The same insert is tried before, during
  // and after a pending request, and its outcome changes with that state.
  const accept = () => ilja.from('friends').insert(friendship);
  // Nobody has asked yet, so there is nothing to accept. The next two lines show that a user
  // cannot create the request directly in the database either.
  expect((await accept()).error?.code).toBe('42501');
  expect((await mara.from('notifications').insert({ type: 'friends' })).error?.code).toBe('42501');
  expect((await mara.rpc('create_notification', {})).error).not.toBeNull();

  const ask = () => notify(mara, { type: 'friends', receiver_id: ILJA });
  expect(await ask()).toMatchObject({ status: 201 });
  expect(await ask()).toMatchObject({ status: 400, error: 'This request is pending already' });
  // A pending request also blocks one in the opposite direction.
  expect(await notify(ilja, { type: 'friends', receiver_id: MARA })).toMatchObject({ status: 400 });
  expect(await notify(newClient(), { type: 'friends', receiver_id: ILJA })).toMatchObject({ status: 401 });
  // The sender cannot accept the own request. Only the receiver's insert below goes through.
  expect((await mara.from('friends').insert(friendship)).error?.code).toBe('42501');
  expect(await rowsOf(oleg, 'notifications')).toEqual([]);

  await accept().throwOnError();
  // The friendship exists now, so the repeat breaks a unique key (23505) and is not reported as a
  // lack of rights (42501).
  expect((await accept()).error?.code).toBe('23505');
  const quoted = JSON.stringify(ILJA);
  const either = `and(requester_user.eq.${quoted},receiver_user.eq."x"),receiver_user.eq.${quoted}`;
  // "x" is no valid id, and the database rejects it with 22P02. With a real id in its place, the
  // same nested filter finds the row.
  expect((await mara.from('friends').select('requester_user').or(either)).error?.code).toBe('22P02');
  const found = mara
    .from('friends')
    .select('requester_user')
    .or(either.replace('"x"', `"${MARA}"`));
  expect((await found).data).toEqual([{ requester_user: MARA }]);
  expect(await rowsOf(oleg, 'friends')).toEqual([]);
  // Deleting rows that one may not touch is no error and just matches nothing. The select returns
  // the deleted rows, which tells Oleg's empty attempt from Mara's real one.
  expect((await oleg.from('friends').delete().eq('requester_user', MARA).select()).data).toEqual([]);
  expect((await mara.from('friends').delete().eq('requester_user', MARA).select()).data).toHaveLength(1);
  // The first acceptance used up the request. After the friendship has ended, a new one needs a
  // new request.
  expect((await accept()).error?.code).toBe('42501');

  // Earlier versions let both send a request at the same moment. The end of the friendship deletes the leftover one.
  await notify(mara, { type: 'friends', receiver_id: ILJA });
  // The trigger would refuse the opposite request, as seen above, so it is off for this one
  // insert. It must be on again before the steps that follow.
  await cloud.query('alter table notifications disable trigger check_friend_request');
  await cloud.query(`insert into notifications (type, sender_id, receiver_id) values ('friends', $1, $2)`, [
    ILJA,
    MARA,
  ]);
  await cloud.query('alter table notifications enable trigger check_friend_request');
  await accept().throwOnError();
  await ilja.from('friends').delete().eq('requester_user', MARA).throwOnError();
  const back = { requester_user: ILJA, receiver_user: MARA };
  // Ilja's leftover request would have allowed exactly this insert by Mara, and so a friendship
  // that Ilja has just ended.
  expect((await mara.from('friends').insert(back)).error?.code).toBe('42501');
});

it('shows a server to its owner and to invited users, and a public one to all users', async () => {
  const open = await addServer(mara, { server_name: 'Open', visibility: 'public' });
  const closed = await addServer(mara, { server_name: 'Closed' });
  // Sorted by name, so the result does not depend on the order in which the servers were added.
  const names = async (client: SupabaseClient) =>
    (await client.from('servers').select('server_name').order('server_name')).data?.map(
      (row) => row.server_name,
    );
  expect(await names(mara)).toEqual(['Closed', 'Open']);
  expect(await names(ilja)).toEqual(['Open']);
  // A client without a session sees public servers too.
  expect(await names(newClient())).toEqual(['Open']);

  const access = { server_id: closed, user_id: ILJA };
  const enter = () => ilja.from('multihost_server_users').insert(access);
  // Knowing the id of a server is not enough to enter it; an invitation must be pending.
  expect((await enter()).error?.code).toBe('42501');
  expect(await notify(ilja, { type: 'server_invites', receiver_id: OLEG, server_id: closed })).toMatchObject({
    error: 'You must be the owner of this server to send invites',
  });
  await notify(mara, { type: 'server_invites', receiver_id: ILJA, server_id: closed });
  // The invitation keeps the id of its server inside the JSON column meta_data, so the filter has
  // to read it from there as text.
  const { data: asked } = await ilja.from('notifications').select('id').eq('meta_data->>server_id', closed);
  expect(asked).toHaveLength(1);
  // The pending invitation lets its receiver read the name of the server before entering.
  expect((await ilja.from('server_names').select('server_name').eq('id', closed).single()).data).toEqual({
    server_name: 'Closed',
  });
  await enter().throwOnError();
  expect((await enter()).error?.code).toBe('23505'); // a repeat after a lost response
  expect(await names(ilja)).toEqual(['Closed', 'Open']);
  expect(await names(oleg)).toEqual(['Open']);
  // This pattern fails for names that begin with "C", which would tell the name of a hidden server.
  const guess = oleg.from('server_names').select('id').eq('id', closed).like('server_name', 'C\\');
  // The pattern ends in a lone backslash, which the database reports as an error once the letter
  // before it has matched. No error and no rows mean that the hidden name was never compared.
  expect(await guess).toMatchObject({ error: null, data: [] });

  // A removed guest cannot return with the old invitation or a second one.
  const remove = () => mara.from('multihost_server_users').delete().match(access).throwOnError();
  await remove();
  expect((await enter()).error?.code).toBe('42501');
  const invite = () => notify(mara, { type: 'server_invites', receiver_id: ILJA, server_id: closed });
  await invite();
  await enter().throwOnError();
  // Ilja is a member already, so entering cannot use up this invitation. The removal has to cancel
  // it, or the last attempt to enter would succeed.
  await invite();
  await remove();
  expect((await enter()).error?.code).toBe('42501');
  expect(await names(ilja)).toEqual(['Open']);

  const rename = { server_name: 'Mine' };
  // An update of rows that belong to somebody else matches nothing and reports no error, even for
  // the public server that Ilja can read. The upsert and the insert below must add a row and fail
  // with 42501 instead.
  expect((await ilja.from('servers').update(rename).in('id', [open, closed]).select()).data).toEqual([]);
  expect((await ilja.from('servers').upsert({ id: open, ...rename })).error?.code).toBe('42501');
  expect((await ilja.from('servers').insert({ ...rename, owner: MARA })).error?.code).toBe('42501');
  expect((await ilja.from('servers').delete().eq('id', open).select()).data).toEqual([]);
  // An upsert that names the own account as owner is allowed and renames the existing server, as
  // the list afterwards shows.
  await mara
    .from('servers')
    .upsert([{ id: open, server_name: 'Wide open', owner: MARA }])
    .throwOnError();
  expect(await names(mara)).toEqual(['Closed', 'Wide open']);
});

it('finds names that contain special characters of requests', async () => {
  // Contains the characters that separate or quote values in a filter, and those with a meaning in
  // patterns. In the source, two backslashes stand for one.
  const name = `A,b(c)."d" 100%_\\ 'e'`;
  await addServer(mara, { server_name: name });
  // Shares its beginning with the first name and must not be found.
  await addServer(mara, { server_name: 'A,b(c)."d" 1000x' });
  // Puts a backslash before each backslash, percent sign and underscore, so that "100%" becomes
  // "100\%" and stands for itself. Only the outer percent signs still match any text.
  const pattern = `%${name.replace(/[\\%_]/g, '\\$&')}%`;
  const named = mara.from('servers').select('server_name');
  // JSON.stringify puts the pattern in quotes and escapes the quotes and backslashes in it, so its
  // commas and brackets do not end the condition. The second condition matches nothing, as only
  // Mara owns servers here.
  const either = `server_name.ilike.${JSON.stringify(pattern)},owner.in.("${ILJA}","${OLEG}")`;
  expect((await named.or(either)).data).toEqual([{ server_name: name }]);
  const exactly = mara.from('servers').select('server_name').ilike('server_name', pattern);
  expect((await exactly).data).toEqual([{ server_name: name }]);
  // The value holds a comma and brackets and must arrive as one value. It is only the beginning of
  // both names, and the comparison is with whole names, so nothing is found.
  const listed = mara.from('servers').select('server_name').in('server_name', ['A,b(c)', 'Other']);
  expect((await listed).data).toEqual([]);
  // The text is taken as the name of a table that does not exist. The table friends is still there
  // for the tests that follow.
  expect((await mara.from('servers; drop table friends').select()).error?.code).toBe('PGRST205');
});

it('lets only friends read the connection data of a running server', async () => {
  const id = await addServer(mara, { visibility: 'public' });
  const connection = { id, port: '25565', ICE_pwd: 'secret', ipv6_port: 7 };
  // A public server can be seen by all, but only its owner may publish connection data for it
  // here.
  expect((await ilja.from('servers_p2p_info').upsert(connection, { onConflict: 'id' })).error?.code).toBe(
    '42501',
  );
  await mara.from('servers_p2p_info').upsert(connection, { onConflict: 'id' }).throwOnError();
  // The repeat must replace the row and not fail on its key.
  await mara.from('servers_p2p_info').upsert(connection, { onConflict: 'id' }).throwOnError();
  await befriend();
  const read = (client: SupabaseClient) =>
    client.from('servers_p2p_info').select('ICE_pwd').eq('id', id).single();
  expect((await read(ilja)).data).toEqual({ ICE_pwd: 'secret' });
  // Oleg can see the server but not this row. As single demands exactly one row, the empty result
  // becomes status 406.
  expect(await read(oleg)).toMatchObject({ status: 406, error: { code: 'PGRST116' } });
});

it('shares a world with its members: settings, one host at a time, and backups', async () => {
  const id = await addServer(mara);
  // Shares the world of the server as this client. Only the owner may do so, and the second call
  // by Mara shows that a repeat is harmless.
  const share = (client: SupabaseClient) =>
    client.rpc('create_multihost_server_transaction_dev', {
      p_server_id: id,
      p_is_host: false,
      p_server_properties_json: 'motd=Hi',
      p_ops_json: null,
      p_usercache_json: [],
    });
  expect((await share(oleg)).error?.code).toBe('42501');
  await share(mara).throwOnError();
  await share(mara).throwOnError();

  const settings = (client: SupabaseClient) =>
    client
      .from('properties')
      .select('property_value')
      .in('property_key', ['server.properties', 'usercache.json'])
      .order('property_key');
  // The sorting puts "server.properties" before "usercache.json", which fixes the order of the
  // values expected below.
  await notify(mara, { type: 'server_invites', receiver_id: ILJA, server_id: id });
  await ilja.from('multihost_server_users').insert({ server_id: id, user_id: ILJA }).throwOnError();
  // Entering by invitation shows the server but not yet the settings of its world.
  expect((await settings(ilja)).data).toEqual([]);
  // The owner adds the same user again, and this time the insert returns a member row. From here
  // on the settings are readable.
  const added = mara.from('multihost_server_users').insert({ server_id: id, user_id: ILJA }).select();
  expect((await added).data).toMatchObject([{ role: 'member', is_owner: false }]);

  // The empty list that was passed for the user cache is stored as the text "[]".
  expect((await settings(ilja)).data).toEqual([{ property_value: 'motd=Hi' }, { property_value: '[]' }]);
  expect((await settings(oleg)).data).toEqual([]);

  // Takes over hosting in a single update whose filter demands that nobody else hosts. The
  // returned rows tell the outcome: one row means that the claim succeeded, none that it did not.
  const claim = (client: SupabaseClient, user: string) =>
    client
      .from('multihost_servers')
      .update({ host_user_id: user, action: 'hosting' })
      .eq('id', id)
      .or(`host_user_id.is.null,host_user_id.eq.${user}`)
      .select('host_user_id');
  expect((await claim(mara, MARA)).data).toHaveLength(1);
  // Mara hosts, so Ilja's filter matches nothing, and Oleg is no member at all. Neither case
  // reports an error, so callers have to look at the rows.
  const late = await Promise.all([claim(ilja, ILJA), claim(oleg, OLEG)]);
  expect(late.map(({ data }) => data)).toEqual([[], []]);
  // Leaves out the filter on the current host. The database itself refuses then, so the rule does
  // not rest on how the client asks.
  const seize = ilja.from('multihost_servers').update({ host_user_id: ILJA }).eq('id', id);
  expect((await seize).error?.message).toBe('Somebody else hosts this server');
  await mara
    .from('multihost_servers')
    .update({ host_user_id: null, action: null })
    .eq('id', id)
    .throwOnError();
  expect((await claim(ilja, ILJA)).data).toHaveLength(1);

  // Ilja updates a server that belongs to Mara. As the current host, Ilja may set its status and
  // address, but not its visibility.
  const run = (values: object) => ilja.from('servers').update(values).eq('id', id);
  await run({ status: 'online', server_url: 'ilja.example' }).throwOnError();
  await ilja.from('servers_p2p_info').insert({ id, ipv4: '203.0.113.7' }).throwOnError();
  expect((await run({ visibility: 'public' })).error?.code).toBe('42501');

  const keep = () => ilja.rpc('create_backup_transaction', { p_server_id: id, p_name: 'Before the dragon' });
  expect((await keep()).error?.message).toBe('Nothing of this server has been uploaded yet');
  const uploaded = '2026-12-21T18:00:00.123+00:00';
  // Sets the upload time directly, since a backup needs an upload to refer to.
  await cloud.query('update multihost_servers set last_uploaded = $1', [uploaded]);
  // The backup takes the time of the last upload, to the millisecond, and not the time of the
  // call.
  expect((await keep()).data).toMatchObject({ name: 'Before the dragon', timestamp: uploaded });

  // The rights of the rows let neither delete anything, and report no error.
  await mara.from('servers').delete().eq('owner', MARA).throwOnError();
  await mara.from('multihost_server_users').delete().match({ server_id: id, user_id: ILJA }).throwOnError();
  // The world still exists after the two calls, but has no host any more. Ilja can no longer read
  // its backups, and the connection data that Ilja published is gone.
  expect(await rowsOf(mara, 'multihost_servers', 'host_user_id')).toEqual([{ host_user_id: null }]);
  expect(await rowsOf(ilja, 'backups')).toEqual([]);
  expect(await cloud.query('select ipv4 from servers_p2p_info')).toEqual([]);

  const path = `/api/cloud/delete-server?server_id=${id}`;
  // The site answers 404 to a user who is not the owner, although Ilja knows the id.
  expect(await askSite(ilja, 'DELETE', path)).toMatchObject({ status: 404 });
  expect(await askSite(mara, 'DELETE', path)).toMatchObject({ status: 200 });
  expect(await rowsOf(mara, 'multihost_server_users')).toEqual([]);
  // Deleting the shared world has left the server itself, which a second request removes.
  expect(await askSite(mara, 'DELETE', `/api/servers?server_id=${id}`)).toMatchObject({ status: 200 });
});

it('lets only the owner change a profile, and refuses names that differ only in upper and lower case', async () => {
  const change = (client: SupabaseClient, values: object) =>
    client.from('users').update(values).eq('id', MARA).select();
  expect((await change(ilja, { username: 'Nobody' })).data).toEqual([]);
  // "ILJA" and "Ilja" count as the same name, so the unique key refuses it.
  expect((await change(mara, { username: 'ILJA' })).error?.code).toBe('23505');
  // Empty, too short, too long, with a space and with a line break at the end: each breaks the
  // rule for names (23514).
  for (const username of ['', 'ab', 'x'.repeat(26), 'Ma ra', 'Mara\n']) {
    expect((await change(mara, { username })).error?.code).toBe('23514');
  }
  // Neither an address on another site nor an SVG image is accepted as a profile icon.
  for (const profile_icon of ['https://elsewhere.example/a.png', 'data:image/svg+xml;base64,PHN2Zz4=']) {
    expect((await change(mara, { profile_icon })).error?.code).toBe('23514');
  }
  // Users may not write this column themselves. The link to a player goes through the site, which
  // checks it first.
  expect((await change(mara, { mojang_uuid: 'somebody' })).error?.code).toBe('42501');
  // An update without a filter would reach every row, so the backend refuses it as a whole.
  expect((await mara.from('users').update({ status: 'online' })).error?.code).toBe('21000');
  const lookUp = (name: string) =>
    mara.from('users').select('username').ilike('username', name).maybeSingle();
  expect((await lookUp('mara')).data).toEqual({ username: 'Mara' });
  // The underscore stands for any one character, so "m_ra" finds "Mara". Escaped in the next line,
  // it stands for itself and finds nothing, which maybeSingle turns into null.
  expect((await lookUp('m_ra')).data).toEqual({ username: 'Mara' });
  expect((await lookUp('m\\_ra')).data).toBeNull();

  const preferences = { notifications: false, marketing_emails: true };
  expect(await askSite(mara, 'PATCH', '/api/user/preferences', preferences)).toMatchObject(preferences);
  const handOff = (redirect: string) =>
    askSite(mara, 'POST', '/api/auth/desktop-handoff', { refresh_token: 'x', redirect });
  // Starts with a slash like a path on the same site, but two slashes lead to another host, so it
  // must be refused.
  expect(await handOff('//elsewhere.example')).toMatchObject({ status: 400 });
  const { url = '' } = await handOff('/account');
  expect(await (await fetch(url)).text()).toContain(MARA);
  // The link works once. The second visit gets 410, although the first succeeded a moment before.
  expect((await fetch(url)).status).toBe(410);
});

it('shows users as online, and as offline when their heartbeats stop', async () => {
  const id = await addServer(mara);
  const beat = { _user_id: MARA, _install_id: 'pc', _server_ids: [id] };
  // Nobody can send a heartbeat in the name of another user.
  expect((await ilja.rpc('handle_app_heartbeat', beat)).error?.code).toBe('42501');
  await mara.rpc('handle_app_heartbeat', beat).throwOnError();
  // Reads the status of Mara as another user sees it, and that of the one server as its owner sees
  // it.
  const states = async () => [
    (await ilja.from('users').select('status').eq('id', MARA).single()).data?.status,
    (await mara.from('servers').select('status').single()).data?.status,
  ];
  // Makes the rows of users and servers two minutes old and runs the check for silent ones, so the
  // test need not wait.
  const elapse = async () => {
    for (const table of ['users', 'servers']) {
      await cloud.query(`update ${table} set updated_at = now() - interval '2 minutes'`);
    }
    await cloud.query('select mark_silent_offline()');
  };
  await elapse();
  // Both stay online, because the last heartbeat of the installation is recent. The age of the
  // rows alone does not decide.
  expect(await states()).toEqual(['online', 'online']);
  // Now the heartbeat is old as well, which is what should turn both offline.
  await cloud.query(`update user_instances set last_seen = now() - interval '2 minutes'`);
  // A heartbeat of another user does not count for this server.
  await ilja.rpc('handle_app_heartbeat', { ...beat, _user_id: ILJA }).throwOnError();
  await elapse();
  expect(await states()).toEqual(['offline', 'offline']);

  // A time that the user writes into the row does not count either.
  const updated_at = '9999-01-01T00:00:00Z';
  await mara.from('servers').update({ status: 'online', updated_at }).eq('id', id).throwOnError();
  await elapse();
  expect(await states()).toEqual(['offline', 'offline']);
});

it('limits the number of players and the last online time to possible values', async () => {
  const show = async (values: object) => {
    // The largest 32-bit integer and a date far in the future, as a client might send them. Values
    // of the call come last and add to these.
    const row = { online_player_count: 2_147_483_647, last_online: '9999-01-01T00:00:00Z', ...values };
    const id = await addServer(mara, { visibility: 'public', ...row });
    const { data } = await oleg
      .from('servers')
      .select('online_player_count,last_online')
      .eq('id', id)
      .single();
    // Allows one minute of difference between the clocks of the database and the test.
    expect(Date.parse(data?.last_online)).toBeLessThan(Date.now() + 60_000);
    return data?.online_player_count;
  };
  // The count is cut to the allowed number of players: 20 if none is given, and 7 if 7 is given.
  // For a billion it stops at 1000.
  expect([await show({}), await show({ max_players: 7 }), await show({ max_players: 1e9 })]).toEqual([
    20, 7, 1000,
  ]);
});

it('lets owners add only friends and invited users, and only to shared worlds', async () => {
  const id = await addServer(mara);
  const add = () => mara.from('multihost_server_users').insert({ server_id: id, user_id: ILJA });
  await befriend();
  // The two are friends at this point, so only the unshared world stands in the way.
  expect((await add()).error?.message).toBe('The world of this server is not shared');
  await mara.rpc('create_multihost_server_transaction_dev', { p_server_id: id }).throwOnError();
  await mara.from('friends').delete().eq('requester_user', MARA).throwOnError();
  // Now the world is shared but the friendship has ended, so the other condition fails. Only with
  // both met does the insert below succeed.
  expect((await add()).error?.message).toBe('Only friends and invited users can become members');
  await befriend();
  await add().throwOnError();
  expect(await rowsOf(ilja, 'multihost_servers', 'id')).toEqual([{ id }]);
});

it('sets the update times itself, from which members detect a lost host', async () => {
  const id = await addServer(mara);
  await mara.rpc('create_multihost_server_transaction_dev', { p_server_id: id }).throwOnError();
  await befriend();
  await mara.from('multihost_server_users').insert({ server_id: id, user_id: ILJA }).throwOnError();
  // The tables name the server in different columns, so each comes with its own key.
  for (const [table, key] of [
    ['multihost_servers', 'id'],
    ['properties', 'server_id'],
  ] as const) {
    // The update itself must succeed, while the time in it is not kept.
    await ilja.from(table).update({ updated_at: '2999-01-01' }).eq(key, id).throwOnError();
    // Compares the latest time of the whole table. Without rows the result would be null and not
    // true, so this also proves that rows exist.
    const [row] = await cloud.query(`select max(updated_at) <= now() as "isPast" from ${table}`);
    expect(row).toEqual({ isPast: true });
  }
});

it('lets the new owner of a server remove the former one', async () => {
  const id = await addServer(mara);
  await mara.rpc('create_multihost_server_transaction_dev', { p_server_id: id }).throwOnError();
  // Changes the owner outside the rights of users. The list below shows that the memberships
  // follow: the former owner becomes a member and the new one the owner.
  await cloud.queryAsService('update servers set owner = $1 where id = $2', [ILJA, id]);
  const members = async () =>
    (await ilja.from('multihost_server_users').select('user_id,role').order('role')).data;
  expect(await members()).toEqual([
    { user_id: MARA, role: 'member' },
    { user_id: ILJA, role: 'owner' },
  ]);
  // The former owner has lost the right to remove others, and the attempt matches no row.
  expect((await mara.from('multihost_server_users').delete().eq('user_id', ILJA).select()).data).toEqual([]);
  await ilja.from('multihost_server_users').delete().eq('user_id', MARA).throwOnError();
  expect(await members()).toEqual([{ user_id: ILJA, role: 'owner' }]);
  expect(await rowsOf(mara, 'properties')).toEqual([]);
});

it('accepts whitelist requests only for servers that the sender can see, and a limited number of requests', async () => {
  const id = await addServer(mara);
  const request = {
    type: 'whitelist_requests',
    receiver_id: MARA,
    server_id: id,
    minecraft_username: 'Ilja',
  };
  // The server is not visible to Ilja yet, and the answer does not reveal that it exists.
  expect(await notify(ilja, request)).toMatchObject({ status: 400, error: 'Server not found' });
  await mara.from('servers').update({ visibility: 'public' }).eq('id', id).throwOnError();
  expect(await notify(ilja, request)).toMatchObject({ status: 201 });
  await mara.from('servers').update({ visibility: 'invite' }).eq('id', id).throwOnError();
  // The request is still pending, but unlike an invitation it does not let its sender read the
  // name of a server that is hidden again.
  expect(await rowsOf(ilja, 'server_names')).toEqual([]);

  const statuses: number[] = [];
  // Each round invites to a new server, so no refusal can come from a repeated request. The first
  // 20 go through, and the last two are refused.
  for (let count = 0; count < 22; count++) {
    const server_id = await addServer(oleg);
    statuses.push((await notify(oleg, { type: 'server_invites', receiver_id: MARA, server_id })).status);
  }
  expect(statuses).toEqual([...Array(20).fill(201), 400, 400]);
});

it('links a player only to the user who has signed in as this player', async () => {
  const uuid = '01234567-89ab-cdef-0123-456789abcdef';
  // Tells the site that Mara has signed in as this player. The key is the id without hyphens.
  site.playerOwners.set(uuid.replaceAll('-', ''), MARA);
  // Describes the player, links it to the user and then asks the site to confirm. The first two
  // steps succeed for anyone here, so the status of the last one decides.
  const claim = async (client: SupabaseClient, user: string, mc_username: string, xuid: string) => {
    await client
      .from('mc_accounts')
      .upsert({ uuid, mc_username, xuid }, { onConflict: 'uuid' })
      .throwOnError();
    const link = { mc_account_id: uuid, vezorivarive_account_id: user };
    await client.from('user_mc_accounts').insert(link).throwOnError();
    const body = { mojang_uuid: uuid, mojang_xuid: xuid };
    return (await askSite(client, 'POST', '/api/supabase/set_minecraft_account', body)).status;
  };
  // Oleg comes first, so that an unproven link exists before Mara claims the player. It must
  // neither succeed nor block Mara.
  expect(await claim(oleg, OLEG, 'Oleg', '11111')).toBe(403);
  expect(await claim(mara, MARA, 'Mara', '2535400000000001')).toBe(200);
  const { data } = await mara.from('mc_accounts').select('mc_username,xuid').eq('uuid', uuid).single();
  expect(data).toEqual({ mc_username: 'Mara', xuid: '2535400000000001' });
  const found = await cloud.query('select id from users where mojang_uuid = $1', [uuid]);
  expect(found).toEqual([{ id: MARA }]);
  // These rows and the column in users are not part of the cleanup before each test.
  await cloud.query('delete from mc_accounts');
  await cloud.query('update users set mojang_uuid = null');
});

it('keeps the name of a player whom another user has linked', async () => {
  const uuid = '0a0a0a0a-0a0a-4a0a-8a0a-0a0a0a0a0a0a';
  // Adds the player or updates its row if it exists. A refused change of name is not reported as
  // an error, so the name has to be read again.
  const describe = (client: SupabaseClient, mc_username: string) =>
    client.from('mc_accounts').upsert({ uuid, mc_username, xuid: '12345' }, { onConflict: 'uuid' });
  const link = (client: SupabaseClient, user: string) =>
    client.from('user_mc_accounts').insert({ mc_account_id: uuid, vezorivarive_account_id: user });
  const name = async () => (await rowsOf(oleg, 'mc_accounts', 'mc_username')) as readonly unknown[];

  await describe(mara, 'Mara_P').throwOnError();
  await link(mara, MARA).throwOnError();
  await describe(mara, 'Mara_Plays').throwOnError();
  // Neither this attempt nor the one after Ilja's own link changes the name, because Mara linked
  // the player first.
  await describe(ilja, 'Stranger').throwOnError();
  await link(ilja, ILJA).throwOnError();
  await describe(ilja, 'Stranger').throwOnError();
  expect(await name()).toEqual([{ mc_username: 'Mara_Plays' }]);

  // The web API has verified that Mara is this player.
  await cloud.queryAsService('update users set mojang_uuid = $1 where id = $2', [
    uuid.replaceAll('-', ''),
    MARA,
  ]);
  // Two users are linked to the player now, and the verified one can change the name.
  await describe(mara, 'Mara_Again').throwOnError();
  expect(await name()).toEqual([{ mc_username: 'Mara_Again' }]);
});

it('refuses very long texts', async () => {
  const long = 'x'.repeat(10_000);
  // The name has 10,000 characters and the mod list 510,000. Each row has one text that is too
  // long and is otherwise valid.
  for (const values of [{ server_name: long }, { required_mods: [{ name: long.repeat(51) }] }]) {
    expect((await mara.from('servers').insert({ server_name: 'Cove', ...values })).error?.code).toBe('23514');
  }
  const server_id = await addServer(mara, { visibility: 'public' });
  await mara.rpc('create_multihost_server_transaction_dev', { p_server_id: server_id }).throwOnError();
  // A single text of 1,510,000 characters. The owner may change this column, so the refusal comes
  // from the length (23514) and not from missing rights.
  const change = mara.from('multihost_servers').update({ metadata: [long.repeat(151)] });
  expect((await change.eq('id', server_id)).error?.code).toBe('23514');
  const ask = { type: 'whitelist_requests', receiver_id: MARA, server_id };
  expect(await notify(ilja, { ...ask, minecraft_username: long })).toMatchObject({ status: 400 });
  // The same request with a short name passes, so the length alone caused the refusal before.
  expect(await notify(ilja, { ...ask, minecraft_username: 'Ilja' })).toMatchObject({ status: 201 });
});

it('limits how much one account can publish, but never what it had before', async () => {
  // Inserts all rows in one request and returns the message of the error, or undefined on success.
  // A limit therefore has to count the rows of the same insert too.
  const publish = async (count: number, values: object = {}) => {
    const rows = Array.from({ length: count }, (_, index) => ({ server_name: `Cove ${index}`, ...values }));
    return (await oleg.from('servers').insert(rows)).error?.message;
  };
  const beat = (install: string, ids: readonly string[]) =>
    oleg
      .rpc('handle_app_heartbeat', { _user_id: OLEG, _install_id: install, _server_ids: ids })
      .throwOnError();
  expect(await publish(301)).toBe('You have too many servers. Delete some first');
  expect(await publish(51, { status: 'online' })).toBe('You have too many running servers. Stop one first');
  // Three servers claim 800 players each, which is allowed but not counted in full.
  expect(await publish(3, { status: 'online', max_players: 800, online_player_count: 800 })).toBeUndefined();
  const counts = await cloud.query<{ readonly online_player_count: number }>(
    'select online_player_count from servers where owner = $1 order by 1 desc',
    [OLEG],
  );
  // The account gets 1000 players in total: 800 for the first server, the remaining 200 for the
  // second and none for the third.
  expect(counts.map((row) => row.online_player_count)).toEqual([800, 200, 0]);

  // An account from before the limits, with mod lists that cannot be compressed.
  await cloud.query('delete from servers');
  // The limits would refuse the 301 servers below, so their trigger is off until the rows exist.
  await cloud.query('alter table servers disable trigger limit_account');
  // External storage switches off compression, so the repeated letter takes up its full length and
  // the lists are as large as they look.
  await cloud.query('alter table servers alter required_mods set storage external');
  // Servers 252 to 301 get a list of 450,000 characters each, 22.5 million in all. Servers 1 to
  // 251 have none.
  await cloud.query(
    `insert into servers (owner, server_name, required_mods)
      select $1, 'Cove ' || number, case when number > 251 then to_jsonb(repeat('x', 450000)) end
      from generate_series(1, 301) number`,
    [OLEG],
  );
  await cloud.query('alter table servers enable trigger limit_account');
  const change = async (number: number, values: object) =>
    (await oleg.from('servers').update(values).eq('server_name', `Cove ${number}`)).error?.message;
  // The account holds more servers than a new one could add, but may still use what it has.
  expect(await change(301, { status: 'online' })).toBeUndefined();
  // The total is too large, yet this change makes it smaller and is allowed. The same list on
  // server 1, which had none, makes it larger and is refused.
  expect(await change(301, { required_mods: ['x'] })).toBeUndefined();
  expect(await change(1, { required_mods: ['x'] })).toBe(
    'The mod lists of your servers are too long. Delete some servers first',
  );

  // One running server too many does not make the user offline.
  const short = oleg.from('servers').select('id').is('required_mods', null).limit(50).throwOnError();
  // Takes 50 servers without a mod list, so server 301, which is online already, is not among
  // them.
  const ids = (await short).data?.map(({ id }) => String(id)) ?? [];
  // Server 301 and these 49 make 50 running servers. The next heartbeat names one more, which must
  // not make the whole call fail.
  await beat('pc', ids.slice(1));
  await beat('pc', ids);
  const running = await cloud.query<{ readonly seen: number; readonly online: number }>(
    `select cardinality(server_ids) as seen, (select count(*)::int from servers where status = 'online') as online
      from user_instances where user_id = $1`,
    [OLEG],
  );
  // The heartbeat has recorded all 50 ids, but the number of servers online stays at 50 and not
  // 51.
  expect(running).toEqual([{ seen: 50, online: 50 }]);

  // With "pc" from above, this makes 100 installations. The heartbeat of another one succeeds, and
  // the number of rows stays at 100.
  await cloud.query(
    `insert into user_instances (user_id, install_id) select $1, 'pc ' || number from generate_series(1, 99) number`,
    [OLEG],
  );
  await beat('new pc', []);
  expect(await rowsOf(oleg, 'user_instances', 'install_id')).toHaveLength(100);
  const pins = Array.from({ length: 5001 }, () => '');
  // One list of 5001 empty pins is too long, whatever the pins contain.
  expect((await oleg.from('users_private').update({ pinned_servers: pins }).eq('id', OLEG)).error?.code).toBe(
    '23514',
  );
});

it('limits how many requests one account can send in an hour', async () => {
  await cloud.query('delete from rules.sent_requests'); // those of other tests
  const players = Array.from({ length: 101 }, () => ({ uuid: randomUUID(), mc_username: 'Nobody' }));
  const tooMany = 'You have sent too many requests. Try again in an hour';
  // The 101 players arrive in one insert, so the limit counts rows and not calls.
  expect((await oleg.from('mc_accounts').insert(players)).error?.message).toBe(tooMany);
  // Runs 21 times: the first 20 requests pass, and the last is refused.
  for (let index = 0; index <= 20; index++) {
    const answer = await notify(oleg, { type: 'friends', receiver_id: MARA });
    expect(answer).toMatchObject(index < 20 ? { status: 201 } : { error: tooMany });
    // Deletes the request so that the next is not refused as pending already. The log keeps its
    // count, so deleting does not win back a try.
    await oleg.from('notifications').delete().eq('sender_id', OLEG).throwOnError();
  }
  // The 20 requests above and these 79 make 99. The next one, to another receiver, is the
  // hundredth and passes; the one after it is refused.
  await cloud.query(
    'insert into rules.sent_requests (sender_id) select $1 from generate_series(1, 79) number',
    [OLEG],
  );
  expect(await notify(oleg, { type: 'friends', receiver_id: ILJA })).toMatchObject({ status: 201 });
  await oleg.from('notifications').delete().eq('sender_id', OLEG).throwOnError();
  expect(await notify(oleg, { type: 'friends', receiver_id: ILJA })).toMatchObject({ error: tooMany });
});

it('gives the id of a deleted server to no other account', async () => {
  const id = await addServer(mara, { visibility: 'public' });
  await mara.from('servers').delete().eq('id', id).throwOnError();
  const again = { id, server_name: 'Cove', visibility: 'public' };
  // The server is gone, but its id stays bound to Mara, who can use it again in the next step.
  expect((await oleg.from('servers').insert(again)).error?.code).toBe('42501');
  await mara.from('servers').insert(again).throwOnError();
});

it('restores each backup exactly, whichever backups were restored before', async () => {
  const id = await addServer(mara);
  await mara.rpc('create_multihost_server_transaction_dev', { p_server_id: id }).throwOnError();
  const at = (hour: number) => `2027-01-01 0${hour}:00`;
  // Records an upload of the named files at this hour and then makes a backup. Files that are not
  // named keep their earlier version.
  const play = async (hour: number, ...names: readonly string[]) => {
    const files = JSON.stringify(names.map((file_name) => ({ file_name, size: 1 })));
    await cloud.queryAsService(`select record_upload($1, $2, '', $3, '{}')`, [id, at(hour), files]);
    await mara.rpc('create_backup_transaction', { p_server_id: id }).throwOnError();
  };
  // Restores the backup of the given hour, with the second number as the time of the restoration.
  // Each file is returned with the hour of its upload, so "hills1" is the version from one
  // o'clock.
  const restore = async (hour: number, time: number) => {
    await cloud.queryAsService('select restore_backup($1, $2, $3)', [id, at(hour), at(time)]);
    const rows = await cloud.query<{ readonly file: string }>(
      `select file_name || extract(hour from last_uploaded) as file from files where deleted_at is null order by 1`,
    );
    return rows.map(({ file }) => file);
  };
  // The backups hold hills1 and village1 at one o'clock, and hills1 and village2 at two.
  await play(1, 'hills', 'village');
  await play(2, 'village');
  expect(await restore(1, 3)).toEqual(['hills1', 'village1']);
  // Played on the state restored from one o'clock, so the backup of four o'clock holds hills4 with
  // village1, not with the newer village2. The last line would fail if restoring two o'clock in
  // between had disturbed this.
  await play(4, 'hills');
  expect(await restore(2, 5)).toEqual(['hills1', 'village2']);
  expect(await restore(4, 6)).toEqual(['hills4', 'village1']);
});

it('reports what is missing in the database, and how to fix it', async () => {
  const check = await readFile('sandbox/backend/check.sql', 'utf8');
  // A new migration has to be named in check.sql too, or this line fails.
  for (const name of await readdir('sandbox/backend/migrations')) expect(check).toContain(parse(name).name);
  const missing = () => cloud.query<{ readonly what: string; readonly mend: string }>(check);
  const withoutScheduler = 'No job marks silent users and servers as offline';
  /** Follows the advice, and returns what was missing. */
  const followAdvice = async () => {
    const found = await missing();
    // The advice either names a migration file, whose text is then run, or is itself the SQL to
    // run.
    for (const { what, mend } of found) {
      const [file] = /migrations\/\w+\.sql/.exec(mend) ?? [];
      const text = file ? await readFile(join('sandbox/backend', file), 'utf8') : mend;
      // Drops comment lines and runs the pieces between semicolons one by one, so a semicolon
      // inside a statement would cut it apart.
      const statements = text.replace(/^--.*/gm, '').split(';');
      // The advice on the scheduler is not run here, so this finding returns in the later checks.
      if (what !== withoutScheduler)
        for (const statement of statements) if (statement.trim()) await cloud.query(statement);
    }
    return found.map(({ what }) => what);
  };
  expect(await followAdvice()).toEqual([withoutScheduler]);
  await cloud.query('alter table backups drop column created_by');
  // While a migration is missing, it is the only finding, and even the one about the scheduler is
  // left out.
  expect(await followAdvice()).toEqual(['Migration 11_backup_creators has not run']);
  // Each statement causes one finding: six here, and seven with the scheduler. They are expected
  // in alphabetical order, not in the order of this list.
  for (const breaks of [
    'revoke delete on friends from authenticated',
    'revoke execute on function confirm_player from service_role',
    'grant execute on function record_upload to authenticated',
    'alter table files disable row level security',
    'alter publication supabase_realtime drop table backups',
    'alter table servers replica identity default',
  ])
    await cloud.query(breaks);
  expect(await followAdvice()).toEqual([
    'Changes in public.backups are not sent to the application',
    'Deletions in public.servers are not sent to the application',
    withoutScheduler,
    'Role authenticated can call public.record_upload',
    'Role authenticated has the rights "ra" on public.friends in place of "rad"',
    'Role service_role cannot call public.confirm_player',
    'Table public.files has no row security',
  ]);
  await followAdvice(); // the rights of later migrations, which 14 has taken away
  expect(await followAdvice()).toEqual([withoutScheduler]);
});

it('migrates a database with long texts, future times and earlier backups', async () => {
  // A database of its own, since the rows must be inserted between two migrations, and the shared
  // one has all of them already.
  const database = await PGlite.create();
  const run = async (file: string) => database.exec(await readFile(join('sandbox/backend', file), 'utf8'));
  await run('platform.sql');
  // The directory may be listed in any order, while the numbers at the start of the names give the
  // order in which migrations must run.
  for (const name of (await readdir('sandbox/backend/migrations')).sort()) {
    // Inserts texts and future times just before migration 12, which has to cope with them and not
    // fail.
    if (name.startsWith('12_')) {
      await database.exec(`
        insert into auth.users (id, email) values ('${MARA}', 'mara@example.org');
        insert into servers (owner, server_name, required_mods)
          values ('${MARA}', repeat('x', 3000), to_jsonb(repeat('x', 600000)));
        insert into multihost_servers (id, action, updated_at)
          select id, repeat('x', 3000), now() + interval '1 day' from servers;
        insert into properties (server_id, property_key, property_value, updated_at)
          select id, 'ops.json', repeat('x', 2000001), now() + interval '1 day' from servers;`);
    }
    // By the second day, old.jar is deleted, new.jar is added and level.dat has a second version.
    // Both days have a backup, made before migration 16 runs.
    if (name.startsWith('16_')) {
      await database.exec(`
        update multihost_servers set action = null;
        insert into files (server_id, file_name, last_uploaded, deleted_at)
          select id, name, added::timestamptz, deleted::timestamptz from servers, (values
            ('mods/old.jar', '2026-01-01', '2026-01-02'), ('mods/new.jar', '2026-01-02', null),
            ('level.dat', '2026-01-01', null), ('level.dat', '2026-01-02', null)
          ) as file (name, added, deleted);
        insert into backups (server_id, "timestamp")
          select id, day::timestamptz from servers, unnest(array['2026-01-01', '2026-01-02']) day;`);
    }
    await run(join('migrations', name));
  }
  const { rows } = await database.query('select length(server_name) as length, required_mods from servers');
  // The name of 3000 characters is cut to 200, while the mod list that is too long is dropped
  // altogether.
  expect(rows).toEqual([{ length: 200, required_mods: null }]);

  // Backups from before the migration can be restored in turn.
  const restore = async (day: number, minute: number) => {
    // The minute gives each restoration a later time than the one before.
    await database.query(
      `select restore_backup(id, '2026-01-0${day}', '2026-02-01 10:0${minute}') from servers`,
    );
    const current = await database.query<{ readonly file: string }>(
      `select file_name || extract(day from last_uploaded) as file from files where deleted_at is null order by 1`,
    );
    return current.rows.map(({ file }) => file);
  };
  // On the first day old.jar still existed, and level.dat had its first version. The second
  // restoration must bring back the later state, although the first has just replaced it.
  expect(await restore(1, 1)).toEqual(['level.dat1', 'mods/old.jar1']);
  expect(await restore(2, 2)).toEqual(['level.dat2', 'mods/new.jar2']);
  await database.close();
});

/** Subscribes to a table and records the events. */
async function follow(client: SupabaseClient, table: string, filter?: string) {
  // Filled by the callbacks after this function has returned, so tests have to wait for the
  // entries they expect.
  const heard: string[] = [];
  const statuses: string[] = [];
  let isSending = false;
  // The channel gets events by the rights of this token, so it must be set before subscribing.
  await client.realtime.setAuth((await client.auth.getSession()).data.session?.access_token ?? null);
  client
    .channel(`realtime:${table}:${clients.indexOf(client)}`)
    .on(
      'postgres_changes',
      { event: '*', schema: 'public', table, filter },
      ({ eventType, new: row, old }) => {
        // Notes whether the event carries a whole row or at most one column. Tests use this to see
        // that deletions reveal only the key.
        heard.push(
          `${eventType} ${Object.keys(eventType === 'DELETE' ? old : row).length > 1 ? 'row' : 'key'}`,
        );
      },
    )
    .on('system', {}, ({ message }) => {
      // Being subscribed to the channel does not yet mean that changes of the database arrive.
      // This message does, and without the wait for it an early change could be missed.
      isSending = message === 'Subscribed to PostgreSQL';
    })
    .subscribe((status, error) => statuses.push(error ? `${status}: ${error.message}` : status));
  await vi.waitFor(() => expect(isSending).toBe(true), 10_000);
  return { heard, statuses };
}

it('sends changes to subscribers who may read the row', async () => {
  const [ofIlja, ofOleg] = [await follow(ilja, 'friends'), await follow(oleg, 'friends')];
  const asked = await follow(ilja, 'notifications', `receiver_id=eq.${ILJA}`);
  // The filter names two receivers, but Oleg may not read what is sent to Mara, and the request
  // goes to Ilja anyway.
  const others = await follow(oleg, 'notifications', `receiver_id=in.(${OLEG},${MARA})`);
  await befriend();
  await ilja.from('notifications').delete().eq('receiver_id', ILJA).throwOnError();
  await ilja.from('friends').delete().eq('requester_user', MARA).throwOnError();
  // Events arrive some time after the replies to the requests that caused them, so the lists are
  // compared again until they match.
  await vi.waitFor(() => {
    expect(ofIlja.heard).toEqual(['INSERT row', 'DELETE key']);
    // Oleg hears nothing of the new friendship, but does get the key of the deleted row, without
    // its content.
    expect(ofOleg.heard).toEqual(['DELETE key']);
    expect(asked.heard).toEqual(['INSERT row', 'DELETE key']);
  }, 5000);
  // Checked only after the other events have arrived.
  expect(others.heard).toEqual([]);

  const profiles = await follow(oleg, 'users', `id=in.(${MARA},${ILJA})`);
  await mara.from('users').update({ username: 'Mara_M' }).eq('id', MARA).throwOnError();
  await oleg.from('users').update({ username: 'Oleg_O' }).eq('id', OLEG).throwOnError();
  // Mara's change matches the filter and is heard. Oleg's own change is not, as the filter does
  // not name Oleg.
  await vi.waitFor(() => expect(profiles.heard).toEqual(['UPDATE row']), 5000);
});

it('can close channels, break connections and end tokens', async () => {
  const closed = await follow(mara, 'servers');
  cloud.live.closeChannels();
  // The channel ends for good here, while the broken connection below is restored by the client
  // itself.
  await vi.waitFor(() => expect(closed.statuses).toEqual(['SUBSCRIBED', 'CLOSED']), 5000);

  const broken = await follow(mara, 'servers');
  cloud.live.cut();
  await vi.waitFor(() => expect(broken.statuses.at(-1)).toMatch(/^CHANNEL_ERROR/), 5000);
  // The client connects and subscribes again without any call by the test, which can take longer
  // than noticing the break.
  await vi.waitFor(() => expect(broken.statuses.at(-1)).toBe('SUBSCRIBED'), 10_000);

  // Applies to tokens issued from now on, so the accounts signed in earlier keep theirs. It is
  // reset right after this sign-in, as all tests share the backend.
  cloud.sessions.lifetimeSeconds = 1;
  const brief = newClient();
  await brief.auth.signInWithPassword({ email: mailOf('Brief'), password: '-' });
  const token = (await brief.auth.getSession()).data.session?.access_token ?? '';
  cloud.sessions.lifetimeSeconds = 3600;
  // Waits longer than the one second for which the token is valid.
  await new Promise((resolve) => setTimeout(resolve, 1500));
  const headers = { apikey: 'sandbox', authorization: `Bearer ${token}` };
  // Sent with fetch and not with the client, so that exactly this token arrives.
  expect((await fetch(`${cloud.url}/rest/v1/users`, { headers })).status).toBe(401);
  await brief.realtime.setAuth(token);
  const late: string[] = [];
  // The reason for the refusal reaches only this callback, so its text is kept for the check
  // below.
  brief.channel('late').subscribe((_status, error) => late.push(String(error?.message)));
  await vi.waitFor(() => expect(late[0]).toContain('InvalidJWTToken: Token has expired'), 5000);
});
