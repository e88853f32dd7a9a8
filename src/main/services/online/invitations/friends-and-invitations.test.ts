/*
 * Runs two applications, one for Mara and one for Ilja, against one backend, and checks
 * friendships, invitations, whitelist requests, the public server search and the list of joined
 * servers from both sides. A test sends a request with `ask`, picks up the other user's
 * notification with `asked`, and then compares answers, mirrors, files or backend rows. Both hosts
 * live for all tests, so state carries over: `beforeEach` clears three tables and the pins, while
 * names, sent-request counts, idle status and the joined list have to be put back by the test that
 * changes them.
 */
import { randomUUID } from 'node:crypto';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest';
import type { PublicServer } from '#shared/types/contract/online/social';
import { HostedBackend } from '../../../../../sandbox/backend';
import { startStandIns } from '../../../../../sandbox/services-file';
import { minecraft } from '../../../../../sandbox/stand-ins/minecraft';
import { playerId } from '../../../../../sandbox/stand-ins/player-id';
import { webApi } from '../../../../../sandbox/stand-ins/web-api';
import { openHost, type TestHost } from './testing/host';

const cloud = new HostedBackend();
const web = webApi(undefined, cloud);
const standIns = [cloud, web, minecraft()];
let mara: TestHost;
let ilja: TestHost;

beforeAll(() => startStandIns(...standIns));
beforeAll(async () => {
  mara = await openHost(cloud, 'Mara');
  ilja = await openHost(cloud, 'Il_ja');
});
// Deleting the rows is not enough, because each mirror hears of it later. Without the wait at the
// end, `asked` could return a notification of the previous test.
beforeEach(async () => {
  web.behave();
  for (const table of ['notifications', 'friends', 'servers']) await cloud.query(`delete from ${table}`);
  await cloud.query("update users_private set pinned_servers = '{}'");
  const isEmpty = ({ mirror }: TestHost) => {
    const { friends, notifications } = mirror.getSupabaseCache();
    return friends.length + notifications.length === 0;
  };
  for (const host of [mara, ilja]) await host.page.until(() => isEmpty(host));
});
// The hosts are undefined if opening them failed, and the optional calls keep this hook from
// hiding that first error.
afterAll(async () => {
  await mara?.leave();
  await ilja?.leave();
});

const done = { success: true };
/**
 * Compares only these two fields, since a refusal can also carry a `failure`. `error` may be a
 * plain text or a matcher such as `expect.stringMatching`.
 */
const refused = (error: unknown) => expect.objectContaining({ success: false, error });

const friendsOf = async (host: TestHost) =>
  ((await host.ask('friends-get-list', {})) as { friends: { username: string }[] }).friends.map(
    ({ username }) => username,
  );

/**
 * Goes through a real request and its acceptance, so it needs two users without a friendship or an
 * open request. It returns only when both mirrors have the friendship, because each of them
 * receives it on its own. The odd spelling of the name also shows that case is ignored.
 */
async function befriend(): Promise<void> {
  expect(await mara.ask('friend-request-send', { username: 'il_JA' })).toEqual(done);
  const { id } = await ilja.asked('friends');
  expect(await ilja.ask('friend-request-accept', { notificationId: id })).toEqual(done);
  for (const host of [mara, ilja]) {
    await host.page.until(() => host.mirror.getSupabaseCache().friends.length > 0);
  }
}

/** Creates a server of Mara's with its row at the backend and its folder. */
async function openServer(
  fields: { readonly visibility?: string } = {},
): Promise<{ id: string; folder: string }> {
  const { visibility = 'invite' } = fields;
  const rows = await cloud.query<{ id: string }>(
    "insert into servers (server_name, owner, visibility, server_url) values ('Cove', $1, $2, 'cove.example.org') returning id",
    [mara.id, visibility],
  );
  const id = rows[0]?.id ?? '';
  // The local server is called `cove` and points to the row through `supabaseLocalServerId`. With
  // this link `sendServerInvite` has no need to publish the server first.
  const local = await mara.addServer(
    'cove',
    { supabaseLocalServerId: id },
    { properties: { 'white-list': 'true' } },
  );
  return { id, folder: local };
}

it('makes two users friends after an accepted request, and ends the friendship when one removes it', async () => {
  // As patterns, `Il%` and `Il*ja` would both match `Il_ja`, so these cases prove that a name is
  // looked up literally. `mara` is the sender's own name in another case.
  for (const [username, error] of [
    ['Nobody', 'User not found'],
    ['Il%', 'User not found'],
    ['Il*ja', 'User not found'],
    ['mara', 'Cannot send a friend request to yourself'],
  ]) {
    expect(await mara.ask('friend-request-send', { username })).toEqual(refused(error));
  }
  expect(await mara.ask('friend-remove', { friendUserId: ilja.id })).toEqual(refused('Friendship not found'));

  expect(await mara.ask('friend-request-send', { username: 'il_JA' })).toEqual(done);
  const { id: notificationId } = await ilja.asked('friends');
  // One open request blocks a second one in both directions, with a different message for each.
  expect(await mara.ask('friend-request-send', { username: 'Il_ja' })).toEqual(
    refused('You have already sent this user a friend request'),
  );
  expect(await ilja.ask('friend-request-send', { username: 'Mara' })).toEqual(
    refused('This user has already sent you a friend request'),
  );
  // The notification exists but is a friend request, and an invitation is looked up by id and type
  // together.
  expect(await ilja.ask('server-invite-accept', { notificationId })).toEqual(
    refused('Notification not found in cache'),
  );
  // Rejecting deletes the notification, so accepting the same id afterwards finds nothing.
  expect(await ilja.ask('friend-request-reject', { notificationId })).toEqual(done);
  expect(await ilja.ask('friend-request-accept', { notificationId })).toEqual(
    refused('Notification not found'),
  );

  await befriend();
  expect([await friendsOf(mara), await friendsOf(ilja)]).toEqual([['Il_ja'], ['Mara']]);
  expect(await ilja.ask('friend-request-send', { username: 'Mara' })).toEqual(
    refused('You are already friends with this user'),
  );
  // The acceptance has used up its notification, and the refused request has not created one.
  expect(await cloud.query('select * from notifications')).toEqual([]);

  expect(await mara.ask('friend-remove', { friendUserId: ilja.id })).toEqual(done);
  await ilja.page.until(() => ilja.mirror.getSupabaseCache().friends.length === 0);
  expect(await friendsOf(ilja)).toEqual([]);

  await befriend();
  await mara.page.ask('APP_IDLE_STATUS', { idle: true }); // does not hear of the removal
  expect(await ilja.ask('friend-remove', { friendUserId: mara.id })).toEqual(done);
  expect(await friendsOf(mara)).toEqual(['Il_ja']);
  // Mara's mirror still lists the friendship although its row is gone. Removing it has to succeed
  // and clear the stale entry, unlike the removal above, where her mirror had no friendship at
  // all.
  expect(await mara.ask('friend-remove', { friendUserId: ilja.id })).toEqual(done);
  expect(await friendsOf(mara)).toEqual([]);
  // The host is shared, and an idle Mara would miss the changes that later tests wait for.
  await mara.page.ask('APP_IDLE_STATUS', { idle: false });
});

it('reports a limit of the account in words that the window can translate', async () => {
  // Records 100 sent requests for Mara directly, which brings her to the limit without sending
  // any.
  await cloud.query('insert into rules.sent_requests select $1 from generate_series(1, 100)', [mara.id]);
  expect(await mara.ask('friend-request-send', { username: 'Il_ja' })).toMatchObject({
    failure: { code: 'tooManyRequests' },
  });
  // `beforeEach` does not clear this table, and leftover rows would make Mara's requests in later
  // tests fail.
  await cloud.query('delete from rules.sent_requests');
});

it('invites the user who has the name now, or a friend whatever their name is', async () => {
  await openServer();
  await cloud.accounts.open('eve@example.org');
  const eve = (await cloud.query<{ id: string }>("select id from users where username ilike 'eve%'"))[0]?.id;
  // Changes the name at the backend only, as if the user had done so on another computer.
  const rename = (id: string | undefined, name: string) =>
    cloud.query('update users set username = $1 where id = $2', [name, id]);
  await befriend(); // Mara's computer knows Ilja's name
  // Ilja gives up the name before Eve takes it, so no two users hold it at the same time. The
  // names are put back in the opposite order for the same reason.
  await rename(ilja.id, 'Ilja');
  await rename(eve, 'Il_ja');
  const invite = { serverId: 'cove', username: 'Il_ja' };
  // Without a `userId` the name is looked up, and the invitation goes to Eve, who holds it now.
  // With Ilja's id in the next request the name is not looked up at all, so the same text reaches
  // Ilja.
  expect(await mara.ask('server-invite-send', invite)).toEqual(done);
  expect(await mara.ask('server-invite-send', { ...invite, userId: ilja.id })).toEqual(done);
  const sent = await cloud.query('select receiver_id from notifications order by created_at');
  expect(sent).toEqual([{ receiver_id: eve }, { receiver_id: ilja.id }]);
  await rename(eve, 'Eve');
  await rename(ilja.id, 'Il_ja');
});

it('accepts a friend although the first answer was lost, and reports refusals of the web API', async () => {
  web.behave({ refuse: 502 });
  expect(await mara.ask('friend-request-send', { username: 'Il_ja' })).toEqual(
    refused('Failed to send friend request (502)'),
  );
  web.behave();
  expect(await mara.ask('friend-request-send', { username: 'Il_ja' })).toEqual(done);
  const { id: notificationId } = await ilja.asked('friends');
  // Recreates the state after an acceptance whose answer was lost: the friendship is stored, but
  // the notification is still there. Accepting again meets the existing row, has to count that as
  // success and must still remove the notification.
  await cloud.query('insert into friends (requester_user, receiver_user) values ($1, $2)', [
    mara.id,
    ilja.id,
  ]);
  expect(await ilja.ask('friend-request-accept', { notificationId })).toEqual(done);
  expect(await cloud.query('select * from notifications')).toEqual([]);
});

it('shows when friends are online', async () => {
  await befriend();
  const statusOfIlja = () => mara.mirror.getSupabaseCache().users.find(({ id }) => id === ilja.id)?.status;
  await mara.page.ask('subscribe-supabase-realtime', {
    subscriptionId: 'friends_presence',
    table: 'users',
    filters: [{ column: 'id', operator: 'in', value: [ilja.id] }],
  });
  // Whatever status Ilja had at first, it differs from at least one of these two, so at least one
  // wait can end only through a change that arrives by the subscription.
  for (const status of ['online', 'offline']) {
    await ilja.client.from('users').update({ status }).eq('id', ilja.id);
    await mara.page.until(() => statusOfIlja() === status);
  }
});

it('names the owner of a server that another user has linked on this computer', async () => {
  const { id } = await openServer();
  // Ilja's computer has a server linked to Mara's row, which Ilja's account may not see.
  // `findOwner` therefore finds nothing, and the error depends on whether the local record says
  // which account made the link.
  const invite = async (linkedBy?: string) => {
    await ilja.addServer('cove', {
      supabaseLocalServerId: id,
      ...(linkedBy && { supabaseUserId: linkedBy }),
    });
    return ilja.ask('server-invite-send', { serverId: 'cove', username: 'Mara' });
  };
  expect(await invite()).toMatchObject({
    failure: { code: 'inviteOfOtherAccount', values: { server: 'cove' } },
  });
  // The record now names Mara's account, so its username can be fetched and put into the message.
  expect(await invite(mara.id)).toMatchObject({
    failure: { code: 'inviteOfAccount', values: { server: 'cove', owner: 'Mara' } },
  });
});

it('lets an invited user see, pin and leave a server', async () => {
  const { id } = await openServer();
  await mara.addServer('alone');
  // The cases follow the order of the checks in `sendServerInvite`: no such server, a server
  // without a row, an unknown user, and the sender. Each case passes the checks before its own.
  for (const [serverId, username, error] of [
    ['nowhere', 'Il_ja', 'Server not found'],
    ['alone', 'Il_ja', 'Server is not synced to Supabase yet'],
    ['cove', 'Nobody', 'User not found'],
    ['cove', 'Mara', 'Cannot invite yourself'],
  ]) {
    expect(await mara.ask('server-invite-send', { serverId, username })).toEqual(refused(error));
  }
  const invite = { serverId: 'cove', username: 'Il_ja' };
  expect(await mara.ask('server-invite-send', invite)).toEqual(done);
  expect(await mara.ask('server-invite-send', invite)).toEqual(
    refused('Invite already pending for this user'),
  );

  const notificationId = (await ilja.asked('server_invites')).id;
  // The invitation alone gives no access. The row becomes visible only when accepting adds Ilja as
  // a guest.
  expect((await ilja.client.from('servers').select('id')).data).toEqual([]);
  expect(await ilja.ask('server-invite-accept', { notificationId })).toEqual(done);
  const joined = () => ilja.ask('get-recently-joined-servers');
  const cove = {
    id,
    server_name: 'Cove',
    owner: mara.id,
    owner_username: 'Mara',
    server_url: 'cove.example.org',
  };
  expect(await joined()).toMatchObject([cove]);
  expect(ilja.mirror.getSupabaseCache().notifications).toEqual([]);
  // The change of the list waits for the file to be written before the request is answered, so the
  // file can be read at once.
  const file = join(ilja.folder, 'user-data', 'recently-joined-servers.json');
  expect(JSON.parse(readFileSync(file, 'utf8'))).toMatchObject([cove]);

  const pins = () => ilja.mirror.getSupabaseCache().user?.pinned_servers;
  // Pinning twice succeeds both times but must store the id once.
  for (const pinned of [true, true]) {
    expect(await ilja.ask('external-server-pin', { serverId: id, pinned })).toEqual(done);
  }
  expect(pins()).toEqual([id]);

  await cloud.query("update servers set server_name = 'Bay'");
  // The list holds copies of the server details, so the new name shows up only after a refresh.
  await ilja.invitations.refreshRecentlyJoinedServers();
  expect(await joined()).toMatchObject([{ ...cove, server_name: 'Bay' }]);

  expect(await ilja.ask('external-server-leave', { serverId: id })).toEqual(done);
  // Leaving undoes three things: the pin, the entry in the list and, as the next line shows, the
  // access to the row.
  expect([pins(), await joined()]).toEqual([[], []]);
  expect((await ilja.client.from('servers').select('id')).data).toEqual([]);
});

it('keeps the access of an invited user when a public server becomes private', async () => {
  const { id } = await openServer({ visibility: 'public' });
  expect(await mara.ask('server-invite-send', { serverId: 'cove', username: 'Il_ja' })).toEqual(done);
  const { id: notificationId } = await ilja.asked('server_invites');
  expect(await ilja.ask('server-invite-accept', { notificationId })).toEqual(done);
  // From here on only the guest entry lets Ilja see the server. The refresh drops servers that the
  // user cannot see, so an entry that stays proves that accepting stored the access while the
  // server was still public.
  await cloud.query("update servers set visibility = 'invite'");
  await ilja.invitations.refreshRecentlyJoinedServers();
  expect(await ilja.ask('get-recently-joined-servers')).toMatchObject([{ id }]);
  expect((await ilja.client.from('servers').select('id')).data).toEqual([{ id }]);
  // The joined list is not cleared between tests, and an entry left here would appear in the exact
  // lists that the last test expects.
  expect(await ilja.ask('external-server-leave', { serverId: id })).toEqual(done);
});

it('adds exactly the requested player to the whitelist', async () => {
  // Another account of this computer has a copy of the same shared world.
  const { id: serverId, folder: copyOfOther } = await openServer({ visibility: 'public' });
  // Now `cove` and `own` on Mara's computer point to the same row but belong to different
  // accounts. Only `own` may receive the player.
  await mara.list.updateServerInList('cove', { supabaseUserId: ilja.id });
  const own = { supabaseLocalServerId: serverId, supabaseUserId: mara.id };
  const server = await mara.addServer('own', own, { properties: { 'white-list': 'true' } });
  const uuid = playerId('IljaPlays');
  const request = { serverId, minecraftUsername: 'IljaPlays', minecraftId: uuid };
  expect(await mara.ask('request-whitelist', request)).toEqual(
    refused('Cannot request whitelist on your own server'),
  );
  const whitelist = () => JSON.parse(readFileSync(join(server, 'whitelist.json'), 'utf8'));
  // This entry has to survive every step below, since accepting a request adds to the file instead
  // of replacing it.
  const guests = [{ uuid: '1', name: 'Bo' }];
  writeFileSync(join(server, 'whitelist.json'), JSON.stringify(guests));

  // Both requests can be sent, because name and id are checked only on acceptance. The first name
  // has a line break followed by the text of a command, and the second does not fit the id, which
  // is still that of `IljaPlays`.
  for (const [requester, error] of [
    [{ minecraftUsername: 'Bo\nop Bo' }, /cannot be the name/],
    [{ minecraftUsername: 'Zoe' }, /does not belong to "Zoe"/],
  ] as const) {
    expect(await ilja.ask('request-whitelist', { ...request, ...requester })).toEqual(done);
    const { id: notificationId } = await mara.asked('whitelist_requests');
    expect(await mara.ask('whitelist-request-accept', { notificationId })).toEqual(
      refused(expect.stringMatching(error)),
    );
    // A refused acceptance keeps the notification. It has to go before the next round, or `asked`
    // could return the old one.
    expect(await mara.ask('whitelist-request-reject', { notificationId })).toEqual(done);
  }
  expect(whitelist()).toEqual(guests);

  expect(await ilja.ask('request-whitelist', request)).toEqual(done);
  expect(await ilja.ask('request-whitelist', request)).toEqual(refused('Whitelist request already pending'));
  const { id: notificationId } = await mara.asked('whitelist_requests');
  // The file now ends in the middle of an entry. Accepting must fail and leave the text as it is,
  // because starting from an empty list would lose the guests. The notification also stays, so the
  // same id works once the file is whole again.
  writeFileSync(join(server, 'whitelist.json'), '[{"uuid":"1","name":"B');
  expect(await mara.ask('whitelist-request-accept', { notificationId })).toEqual(
    refused(expect.stringMatching(/^whitelist\.json cannot be read/)),
  );
  expect(readFileSync(join(server, 'whitelist.json'), 'utf8')).toBe('[{"uuid":"1","name":"B');
  writeFileSync(join(server, 'whitelist.json'), JSON.stringify(guests));
  expect(await mara.ask('whitelist-request-accept', { notificationId })).toEqual(done);
  expect(whitelist()).toMatchObject([...guests, { name: 'IljaPlays' }]);
  expect(existsSync(join(copyOfOther, 'whitelist.json'))).toBe(false);
  expect(mara.mirror.getSupabaseCache().notifications).toEqual([]);
});

it('lists public servers, the most active first, and searches for the literal text', async () => {
  const add = (server_name: string, fields: object = {}) => {
    const row = { server_name, owner: mara.id, visibility: 'public', ...fields };
    // `json_populate_record` sets columns that are missing in the JSON to null instead of their
    // defaults, so the id, status and player count are given here. `row` comes last and overrides
    // them.
    return cloud.query('insert into servers select * from json_populate_record(null::servers, $1)', [
      JSON.stringify({ id: randomUUID(), status: 'offline', online_player_count: 0, ...row }),
    ]);
  };
  const online = { status: 'online', online_player_count: 3 };
  // With three players this server would rank near the top, so its absence shows that the list
  // holds public servers only, even for their owner.
  await add('Hidden', { ...online, visibility: 'invite' });
  await add('100% fun', { last_online: '2026-01-01' });
  await add('100 days', { last_online: '2026-01-02' });
  await add('a),or(b*', { ...online, owner: ilja.id });
  await add('Quiet', { ...online, online_player_count: 1 });
  await add('Open', { server_url: 'open.example.org', whitelist_enabled: false, last_online: '2025-01-01' });

  const found = async (query?: object) => {
    const answer = (await mara.ask('FETCH_PUBLIC_SERVERS', query)) as { readonly data: PublicServer[] };
    expect(answer.data.every((server) => server.required_mods === undefined)).toBe(true);
    return answer.data.map(({ server_name }) => server_name);
  };
  // `Open` leads although it is offline and was last online in 2025, being the only one with an
  // address and no whitelist. Then come the online servers with 3 and 1 players, and then the
  // offline ones by `last_online`, 2 January before 1 January.
  const all = ['Open', 'a),or(b*', 'Quiet', '100 days', '100% fun'];
  expect(await found()).toEqual(all);
  // As a wildcard, `0%` would also find `100 days`, and `i*` would find `Quiet`. `l_j` matches no
  // server name but the owner `Il_ja`, so owners are searched too. Several filters must all hold,
  // which is why `online` with `offline` finds nothing.
  for (const [query, names] of [
    [{ search: '0%' }, ['100% fun']],
    [{ search: '),OR(' }, ['a),or(b*']],
    [{ search: 'b*' }, ['a),or(b*']],
    [{ search: '*', limit: 1 }, ['a),or(b*']],
    [{ search: 'i*' }, []],
    [{ search: 'l_j' }, ['a),or(b*']],
    [{ search: 'u', filters: ['offline'] }, ['100% fun']],
    [{ filters: ['online'], limit: 1 }, ['a),or(b*']],
    [{ filters: ['online', 'offline'] }, []],
    [{ filters: ['friends'], friendIds: [ilja.id] }, ['a),or(b*']],
    [{ filters: ['favorited'] }, []],
  ] as const) {
    // The query stands on both sides so that a failure shows which case it was.
    expect([query, await found(query)]).toEqual([query, names]);
  }

  const shown = await cloud.query<{ id: string }>("select id from servers where server_name <> 'Quiet'");
  // Together with the five rows of `shown` this excludes 125 ids. `Quiet` must still be found with
  // a limit of 1, so servers have to be excluded before the limit counts.
  const strangers = Array.from({ length: 120 }, () => randomUUID());
  expect(await found({ limit: 1, excludeIds: [...strangers, ...shown.map(({ id }) => id)] })).toEqual([
    'Quiet',
  ]);
  expect(await mara.ask('FETCH_PUBLIC_SERVERS', { search: 'b*' })).toMatchObject({
    data: [{ owner_username: 'Il_ja' }],
  });
});

it('remembers joined servers until they are deleted, even while no user is signed in', async () => {
  // Each round creates a new row and links `cove` to it, so Ilja joins two different servers
  // through the same local name. Bay is joined last and comes first.
  for (const name of ['Cove', 'Bay']) {
    const { id: serverId } = await openServer();
    await cloud.query('update servers set server_name = $1 where id = $2', [name, serverId]);
    expect(await mara.ask('server-invite-send', { serverId: 'cove', username: 'Il_ja' })).toEqual(done);
    const { id: notificationId } = await ilja.asked('server_invites');
    expect(await ilja.ask('server-invite-accept', { notificationId })).toEqual(done);
  }
  type Joined = readonly { readonly id: string; readonly server_name: string }[];
  const joined = async () => (await ilja.ask('get-recently-joined-servers')) as Joined;
  const names = async () => (await joined()).map(({ server_name }) => server_name);
  expect(await names()).toEqual(['Bay', 'Cove']);
  const joinedEvents = () => ilja.page.received('recently-joined-servers-changed').length;
  const before = joinedEvents();
  const serverId = (await joined())[1]?.id;
  // Only the first of these moves changes the list. The second finds the server in front already,
  // and the third id is not in the list, so exactly one event is expected.
  for (const id of [serverId, serverId, 'unknown']) {
    await ilja.ask('recently-joined-move-to-front', { serverId: id });
  }
  expect([await names(), joinedEvents() - before]).toEqual([['Cove', 'Bay'], 1]);

  await cloud.query("delete from servers where server_name = 'Bay'");
  await ilja.invitations.refreshRecentlyJoinedServers();
  expect(await names()).toEqual(['Cove']);
  // Without a session the backend returns fewer rows and no error.
  await ilja.client.auth.signOut({ scope: 'local' });
  await ilja.invitations.refreshRecentlyJoinedServers();
  expect(await names()).toEqual(['Cove']);
  // Emptying the mirror must not touch the list either. Ilja stays signed out from here on, so a
  // test that needs this account has to come earlier.
  ilja.mirror.clearSupabaseCache();
  await ilja.invitations.refreshRecentlyJoinedServers();
  expect(await names()).toEqual(['Cove']);
});
