import { randomUUID } from 'node:crypto';
import { readFileSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setImmediate as immediate, setTimeout as sleep } from 'node:timers/promises';
import { afterEach, beforeAll, beforeEach, expect, it, vi } from 'vitest';
import { HostedBackend, userIdOf } from '../../../sandbox/backend';
import { startStandIns } from '../../../sandbox/services-file';
import { connectivity } from '../../../sandbox/stand-ins/connectivity';
import { webApi } from '../../../sandbox/stand-ins/web-api';
import { setUpServers } from '../services/servers/running/testing/setup';

// A single test may wait for long: the one about the shared server allows 5 + 20 + 20 seconds for
// its rows alone, far beyond the default limit of Vitest.
vi.setConfig({ testTimeout: 60_000, hookTimeout: 60_000 });

const MARA = 'mara@example.org';
const OWEN = 'owen@example.org';
const RETURN = 'vezorivarive://auth-callback';

const cloud = new HostedBackend();
const standIns = [cloud, connectivity(), webApi(undefined, cloud)];
/**
 * Copied before the first host starts, because openHost replaces process.argv. Without the copy,
 * the folder of one host would still be among the arguments of the next.
 */
const argv = [...process.argv];

beforeAll(() => startStandIns(...standIns));

const hosts: { publishOffline(): Promise<void>; leave(): Promise<void> }[] = [];
afterEach(async () => {
  // splice(0) empties the list as it hands out the hosts, so the next test does not close them
  // again. A test may have opened several hosts, and each one publishes its offline state before
  // it leaves.
  for (const host of hosts.splice(0)) {
    await host.publishOffline();
    await host.leave();
  }
});
// Ends the failures that an earlier test has set, even if that test stopped before its own call of
// cloud.behave().
beforeEach(() => cloud.behave());

/** Starts a host with the account services. `userData`: the folder of an earlier host, to restart it. */
async function openHost(userData?: string) {
  process.argv = userData ? [...argv, `--user-data=${userData}`] : [...argv];
  const setup = await setUpServers();
  // Imported here and not at the top, because each host needs its own instances of these modules
  // with their own state. An import before setUpServers could yield the instances of the previous
  // host.
  const { receiveFromPage } = await import('../channels');
  const { announceStoredAccount, registerAccountHandlers, resumeSession } = await import(
    '../services/online/account'
  );
  const { registerMirrorHandlers, getSupabaseCache } = await import('../services/online/mirror');
  const { deleteRowsOfRemovedServers, publishServers } = await import('../services/online/server-rows');
  const { ensureFreshSupabaseAuth } = await import('../services/online/backend');
  const { accountWorkflows } = await import('.');
  const { quitSteps } = await import('./quit');
  const opened: string[] = [];
  registerMirrorHandlers();
  deleteRowsOfRemovedServers();
  registerAccountHandlers({
    workflows: accountWorkflows,
    desktop: {
      openLink: async (url) => {
        // `host` is declared further down, which works because this function runs only when a test
        // asks for a link. Reading hasBrowser at that moment lets a test switch it at any time.
        if (!host.hasBrowser) throw new Error('No browser is installed');
        opened.push(url);
      },
    },
    originalLink: (link) => link,
  });
  // Taken out of its object, the method loses `this`, so `host` binds it to the page again.
  const { ask } = setup.page;
  const host = {
    ...setup,
    ask: ask.bind(setup.page),
    opened,
    hasBrowser: true,
    announceStoredAccount,
    resumeSession,
    ensureFreshSupabaseAuth,
    publishServers,
    userData: userData ?? join(setup.folder, 'user-data'),
    // Functions, because the cache changes during a test. `user` is undefined as long as only the
    // stored account is known, which `known` returns as `account`.
    user: () => getSupabaseCache().user,
    known: getSupabaseCache,
    // Asks for the token at each call, so that a request made after a refresh carries the new one.
    headers: async () => ({ authorization: `Bearer ${await ensureFreshSupabaseAuth()}` }),
    sendFromPage: (channel: 'reply-guest-pinned', args: [readonly string[]]) =>
      receiveFromPage(setup.page.window, { kind: 'message', channel, args }),
    // Takes the two steps of the page, and reads the code from the backend in place of a mailbox.
    // The blanks are deliberate: code 123456 is sent as "123 456" and the address with a blank on
    // both sides, so each sign-in also shows that the host ignores them.
    async signIn(email: string) {
      await host.ask('AUTH_SEND_MAGIC_LINK', { email });
      const code = cloud.accounts.codeFor(email);
      return host.ask('AUTH_VERIFY_OTP', {
        email: ` ${email} `,
        token: `${code.slice(0, 3)} ${code.slice(3)}`,
      });
    },
    // Runs one step of quitting without ending the host, which stays usable afterwards. The step
    // is found by its name, so the name here must match the one in ./quit. The cast allows a
    // context that has only the field given here.
    async publishOffline() {
      const step = quitSteps.find(({ name }) => name === 'publish offline state');
      await step?.run({ secondRequest: new AbortController().signal } as never, new AbortController().signal);
    },
  };
  hosts.push(host);
  return host;
}

/**
 * Reads the database and not the host's own state, and yields undefined for a user without a row.
 */
const statusOf = async (email: string) =>
  (await cloud.query<{ status: string }>('select status from users where id = $1', [userIdOf(email)]))[0]
    ?.status;

/** A link with the tokens of an account. Any web page could open such a link. */
async function linkOf(email: string): Promise<string> {
  const { access_token, refresh_token } = await cloud.accounts.open(email);
  return `${RETURN}#${new URLSearchParams({ access_token, refresh_token })}`;
}

it('signs in with a mailed code, appears online to friends, and removes the stored sign-in on sign-out', async () => {
  const host = await openHost();
  // Without its blanks, "12 34 5" has five digits, one too few.
  expect(await host.ask('AUTH_VERIFY_OTP', { email: MARA, token: '12 34 5' })).toMatchObject({
    error: 'Enter the 6-digit code from your email',
  });
  const user = { id: userIdOf(MARA), email: MARA };
  expect(await host.signIn(MARA)).toEqual({ success: true, session: { user } });
  expect(host.page.received('AUTH_SIGNED_IN')).toEqual([{ session: { user } }]);
  expect(host.user()).toMatchObject({ id: user.id, email: MARA });
  // Servers that the user pinned before the sign-in are added to the account.
  await host.page.until(() => host.page.received('request-guest-pinned').length);
  // "bay" is sent twice and must be stored once.
  await host.sendFromPage('reply-guest-pinned', [['bay', 'cove', 'bay']]);
  await vi.waitFor(() => expect(host.user()?.pinned_servers).toEqual(['bay', 'cove']), 5000);
  await vi.waitFor(async () => expect(await statusOf(MARA)).toBe('online'), 5000);

  const stored = readFileSync(join(host.userData, 'supabase-auth.json'), 'utf8');
  // The file holds JSON within a JSON string, hence the backslashes before the quotes in the
  // pattern. If the pattern finds nothing, the fallback "?" fails the next check; otherwise the
  // search for the token in the page's messages would prove nothing.
  const [, secret = '?'] = /refresh_token\\":\\"([^\\]+)/.exec(stored) ?? [];
  expect(secret).toContain(MARA);
  expect(JSON.stringify(host.page.messages)).not.toContain(secret);

  await host.publishOffline();
  expect(await statusOf(MARA)).toBe('offline');

  // After the restart, the account is known from the disk before any session is resumed. The row
  // of the user follows in the background.
  const next = await openHost(host.userData);
  await next.announceStoredAccount();
  expect(next.known()).toMatchObject({ account: user });
  await next.resumeSession();
  await vi.waitFor(() => expect(next.user()?.id).toBe(user.id), 5000);
  // A resumed session is no new sign-in, so the page must not hear of one.
  expect(next.page.received('AUTH_SIGNED_IN')).toEqual([]);
  await vi.waitFor(async () => expect(await statusOf(MARA)).toBe('online'), 5000);

  expect(await next.ask('auth-sign-out')).toEqual({ success: true });
  expect(await statusOf(MARA)).toBe('offline');
  expect(next.user()).toBeUndefined();
  expect(readFileSync(join(host.userData, 'supabase-auth.json'), 'utf8')).toBe('{}');
});

it('asks the user before a link with tokens signs in, even during another sign-in', async () => {
  const host = await openHost();
  const take = (link: unknown, isAgreed?: boolean) => host.ask('AUTH_PROCESS_DEEP_LINK', link, isAgreed);
  // The redirect leads to the application's own scheme, which fetch cannot open. So the test reads
  // the target from the header and hands it to the host as the browser would.
  const locationOf = async (url: string) =>
    (await fetch(url, { redirect: 'manual' })).headers.get('location');
  const eve = 'eve@example.org';
  const link = await linkOf(eve);
  const unasked = { success: false, failure: { code: 'signInLinkUnasked', values: { email: eve } } };

  // A sign-in that this host started returns with a code, and needs no question.
  await host.ask('AUTH_SEND_MAGIC_LINK', { email: MARA });
  // A sign-in is pending at this point, and still the link with tokens for another account is
  // refused with a question. The user stays signed out.
  expect(await take(link)).toMatchObject(unasked);
  expect(host.user()).toBeUndefined();
  const mailed = `${cloud.url}/auth/v1/verify?token=${cloud.accounts.codeFor(MARA)}`;
  expect(await take(await locationOf(mailed))).toMatchObject({ success: true });
  await host.ask('auth-sign-out');
  host.hasBrowser = false;
  // Without a browser the request still succeeds and returns the address, with isOpened telling
  // the page that nothing was opened.
  expect(await host.ask('AUTH_OAUTH_GOOGLE')).toMatchObject({ url: expect.any(String), isOpened: false });
  host.hasBrowser = true;
  const { url } = (await host.ask('AUTH_OAUTH_GOOGLE')) as { readonly url: string };
  // Holds one address only: the attempt without a browser has added none.
  expect(host.opened).toEqual([url]);
  expect(await take(link)).toMatchObject(unasked);
  expect(await take(await locationOf(url))).toMatchObject({ success: true });

  // The completed sign-ins leave no consent behind. The same link is refused once more, and works
  // only with isAgreed.
  expect(await take(link)).toMatchObject(unasked);
  expect(await take(link, true)).toMatchObject({ success: true });
  expect(host.user()?.id).toBe(userIdOf(eve));
});

it('finishes a mailed sign-in although a Google sign-in was started meanwhile, and vice versa', async () => {
  const host = await openHost();
  const follow = async (url: string) =>
    host.ask('AUTH_PROCESS_DEEP_LINK', (await fetch(url, { redirect: 'manual' })).headers.get('location'));
  // Starts both kinds of sign-in on `host`, the mailed one first, and returns the link that would
  // finish each. Neither may displace the other.
  const begin = async () => {
    await host.ask('AUTH_SEND_MAGIC_LINK', { email: MARA });
    const { url } = (await host.ask('AUTH_OAUTH_GOOGLE')) as { readonly url: string };
    return { google: url, mail: `${cloud.url}/auth/v1/verify?token=${cloud.accounts.codeFor(MARA)}` };
  };
  expect(await follow((await begin()).mail)).toMatchObject({ session: { user: { email: MARA } } });
  await host.ask('auth-sign-out');
  const { google, mail } = await begin();
  // A further mail, to another address, must not displace the pending Google sign-in either.
  await host.ask('AUTH_SEND_MAGIC_LINK', { email: OWEN });
  expect(await follow(google)).toMatchObject({ session: { user: { email: 'someone@google.example' } } });
  await host.ask('auth-sign-out');
  // Links from before a sign-out, or from another computer, are invalid.
  expect(await follow(mail)).toMatchObject({ failure: { code: 'signInLinkOfOthers' } });
  await begin();
  const other = await openHost();
  // `begin` always asks `host`, so this link belongs to a sign-in of the first computer. `other`
  // then starts one of its own, which shows that a pending sign-in is not enough: it has to be the
  // one that the link belongs to.
  const { mail: elsewhere } = await begin();
  await other.ask('AUTH_SEND_MAGIC_LINK', { email: OWEN });
  const { headers } = await fetch(elsewhere, { redirect: 'manual' });
  expect(await other.ask('AUTH_PROCESS_DEEP_LINK', headers.get('location'))).toMatchObject({
    failure: { code: 'signInLinkOfOthers' },
  });
});

it('shows the previous user as offline at once when another user signs in', async () => {
  const [NINA, OTTO] = ['nina@example.org', 'otto@example.org'];
  const host = await openHost();
  await host.signIn(NINA);
  await vi.waitFor(async () => expect(await statusOf(NINA)).toBe('online'), 5000);
  // Keeps a token of the first session, to check below that the backend refuses it after the
  // change of user.
  const { authorization } = await host.headers();
  await host.signIn(OTTO);
  await vi.waitFor(async () => {
    expect([await statusOf(NINA), await statusOf(OTTO)]).toEqual(['offline', 'online']);
    const answer = await fetch(`${cloud.url}/auth/v1/user`, { headers: { authorization } });
    expect(answer.status).toBe(403);
  }, 5000);
  expect(host.user()?.id).toBe(userIdOf(OTTO));
});

it('publishes the servers of this computer, and deletes no rows when the local list is damaged', async () => {
  const host = await openHost();
  // Sets up three players in two files: Ada and Bo on the whitelist, Cy only as an operator. All
  // three are expected in the published whitelist.
  const folder = await host.addServer('cove', {}, { properties: { 'white-list': true, 'max-players': 7 } });
  writeFileSync(join(folder, 'whitelist.json'), '[{"uuid":"u1","name":"Ada"},{"uuid":"u2","name":"Bo"}]');
  writeFileSync(join(folder, 'ops.json'), '[{"uuid":"u3","name":"Cy","level":4}]');
  await host.runtime.startWatchers('cove');
  await host.signIn(OWEN);
  const rows = () => cloud.query('select * from servers where owner = $1', [userIdOf(OWEN)]);
  const players = async () =>
    (await cloud.query('select minecraft_username as name from server_whitelist order by 1')).map(
      ({ name }) => name,
    );

  await vi.waitFor(async () => expect(await players()).toEqual(['Ada', 'Bo', 'Cy']), 10_000);
  const [row] = await rows();
  expect(row).toMatchObject({
    server_name: 'cove',
    status: 'offline',
    whitelist_enabled: true,
    visibility: 'invite',
  });
  // The host notes the id of the new row in its local record of the server, which ties the two
  // together.
  await vi.waitFor(async () => {
    expect((await host.list.getServerRecord('cove'))?.supabaseLocalServerId).toBe(row?.['id']);
  });

  expect(await host.runtime.startExistingServer('cove')).toMatchObject({ success: true });
  await vi.waitFor(async () => expect((await rows())[0]).toMatchObject({ status: 'online' }), 5000);
  const [running] = await rows();
  // Both this version and the changed whitelist setting belong to the next start. While the server
  // runs, its row must keep the values that it was started with; only the list of players follows
  // at once, so Ada disappears.
  await host.list.updateServerInList('cove', { version: '1.0' }); // for the next start
  const { updateServerProperties } = await import('../services/servers/properties');
  await updateServerProperties({ id: 'cove', serverPath: folder }, { 'white-list': false });
  writeFileSync(join(folder, 'whitelist.json'), '[{"uuid":"u2","name":"Bo"}]');
  await vi.waitFor(async () => expect(await players()).toEqual(['Bo', 'Cy']), 5000);
  expect(await rows()).toMatchObject([{ version: running?.['version'], whitelist_enabled: true }]);
  await host.runtime.stopExistingServer('cove', { waitForFullState: true });
  await host.publishOffline();
  // With the server stopped, the values held back until now appear: version 1.0 and a whitelist
  // that is off.
  expect(await rows()).toMatchObject([
    { status: 'offline', version: '1.0', last_online: expect.anything(), whitelist_enabled: false },
  ]);
  expect(await statusOf(OWEN)).toBe('offline');

  // After a restart without changes, only the online status is written.
  const writes = () =>
    cloud.requests.filter(({ method, path }) => method !== 'GET' && !path.includes('/rpc/'));
  // The requests of earlier hosts are in the same list, so only those after this position count
  // for the restarted host.
  const before = writes().length;
  const next = await openHost(host.userData);
  await next.resumeSession();
  await next.list.readServerList();
  await next.runtime.startWatchers('cove');
  await vi.waitFor(async () => expect(await statusOf(OWEN)).toBe('online'), 5000);
  await next.publishOffline();
  expect(
    writes()
      .slice(before)
      .map(({ method, path }) => `${method} ${path}`),
  ).toEqual(['PATCH /rest/v1/users']);

  // Cuts off the JSON in the list and in both of its backups, so that no copy is left to recover
  // from.
  for (const name of ['servers.json', 'servers_backup.json', 'servers_backup_2.json']) {
    writeFileSync(join(host.userData, name), '[{"id":');
  }
  const damaged = await openHost(host.userData);
  await damaged.resumeSession();
  await damaged.list.readServerList();
  await vi.waitFor(async () => expect(await statusOf(OWEN)).toBe('online'), 5000);
  await damaged.publishOffline();
  // An unreadable list is not an empty one. If the host took it for empty, it would delete the row
  // of "cove" as that of a removed server.
  expect(await rows()).toHaveLength(1);

  // Sorted by character code, so the capital "Bay" comes before "cove".
  const names = async () => (await rows()).map(({ server_name }) => server_name).sort();
  // Writes a new local list that holds only "bay". The row of "cove" must survive this too,
  // although the list no longer names it.
  await damaged.list.upsertServerInList({ id: 'bay', name: 'Bay' });
  await vi.waitFor(async () => expect(await names()).toEqual(['Bay', 'cove']), 5000);
  await damaged.ask('auth-sign-out');

  // A server removed while signed out disappears with the next sign-in.
  const last = await openHost(host.userData);
  await last.list.readServerList();
  // Removed while no one is signed in, so the host has to remember the removal until it can delete
  // the row. "cove", which was lost and not removed, stays.
  expect(await last.list.removeServerByIdMain('bay')).toMatchObject({ success: true });
  await last.signIn(OWEN);
  await vi.waitFor(async () => expect(await names()).toEqual(['cove']), 5000);
});

it('shows a running server as offline after a sign-out, and as online after the next sign-in', async () => {
  const host = await openHost();
  await host.addServer('pier');
  await host.signIn(OWEN);
  // Expects exactly one row with this name, so it fits only while a single account has published
  // the server.
  const isShown = (status: string, online_player_count: number) =>
    vi.waitFor(async () => {
      const rows = await cloud.query("select * from servers where server_name = 'pier'");
      expect(rows).toMatchObject([{ status, online_player_count }]);
    }, 5000);
  expect(await host.runtime.startExistingServer('pier')).toMatchObject({ success: true });
  await host.runtime.sendCommand('pier', 'join Ann');
  await isShown('online', 1);
  expect(await host.ask('auth-sign-out')).toEqual({ success: true });
  // The server itself keeps running with Ann on it; only its row changes. That is why the next
  // sign-in shows one player without another join.
  await isShown('offline', 0);
  await host.signIn(OWEN);
  await isShown('online', 1);
  await host.signIn(MARA);
  // Limited to the first owner, because the second account may publish a row of its own for the
  // same server.
  await vi.waitFor(async () => {
    const owner = userIdOf(OWEN);
    const rows = await cloud.query("select status from servers where server_name = 'pier' and owner = $1", [
      owner,
    ]);
    expect(rows).toEqual([{ status: 'offline' }]);
  }, 5000);
  await host.runtime.stopExistingServer('pier', { waitForFullState: true });
});

it('does not overwrite the status of a shared server that a friend hosts', async () => {
  const host = await openHost();
  const [mara, owen] = await Promise.all([MARA, OWEN].map((email) => cloud.accounts.open(email)));
  const id = randomUUID();
  // Prepares a row that belongs to Mara but carries the status, address and installation of Owen,
  // who is entered as the current host.
  await cloud.query(
    `insert into servers (id, owner, server_name, status, server_url, install_id)
      values ($1, $2, 'Cove', 'online', 'owen.test', 'of Owen')`,
    [id, mara?.user.id],
  );
  await cloud.query('insert into multihost_servers (id, host_user_id) values ($1, $2)', [id, owen?.user.id]);
  await cloud.query(
    `insert into multihost_server_users (server_id, user_id, role) values ($1, $2, 'owner')`,
    [id, mara?.user.id],
  );
  const shared = { supabaseLocalServerId: id, supabaseUserId: mara?.user.id };
  await host.addServer('cove', { name: 'Calm Cove', ...shared });
  await host.signIn(MARA);
  const row = async () => (await cloud.query('select * from servers where id = $1', [id]))[0];
  // The new name arrives, which proves that the host has written to the row. Only then does the
  // unchanged status below mean anything.
  await vi.waitFor(async () => expect(await row()).toMatchObject({ server_name: 'Calm Cove' }), 5000);
  const byOwen = { status: 'online', server_url: 'owen.test', install_id: 'of Owen' };
  expect(await row()).toMatchObject(byOwen);

  // Later, Owen hosts again, and Mara stops sharing.
  await cloud.query('update multihost_servers set host_user_id = null where id = $1', [id]);
  // With no host entered for the shared server, Mara's computer may publish its own status and
  // address again.
  const tunnels = [{ tunnelId: 'mara.test', mainJava: true }];
  await host.list.updateServerInList('cove', { server_url: 'mara.test', tunnels });
  const byMara = { status: 'offline', server_url: 'mara.test' };
  await vi.waitFor(async () => expect(await row()).toMatchObject(byMara), 20_000);
  // The spread relies on the order of the fields in `byOwen`: status, server_url and install_id
  // become $2, $3 and $4.
  await cloud.query('update servers set status = $2, server_url = $3, install_id = $4 where id = $1', [
    id,
    ...Object.values(byOwen),
  ]);
  await cloud.query('delete from multihost_servers where id = $1', [id]);
  await vi.waitFor(async () => expect(await row()).toMatchObject(byMara), 20_000);
});

it("publishes the mods of a friend's server again after a failed attempt", async () => {
  const host = await openHost();
  const [mara, owen] = await Promise.all([MARA, OWEN].map((email) => cloud.accounts.open(email)));
  const [id, owenId] = [randomUUID(), owen?.user.id];
  await cloud.query("insert into servers (id, owner, server_name) values ($1, $2, 'Dock')", [
    id,
    mara?.user.id,
  ]);
  await cloud.query('insert into multihost_servers (id, host_user_id) values ($1, $2)', [id, owenId]);
  await cloud.query('insert into multihost_server_users (server_id, user_id) values ($1, $2)', [id, owenId]);
  await host.addServer('dock');
  expect(await host.runtime.startExistingServer('dock')).toMatchObject({ success: true });
  // Links the running local server to the row that Mara owns, under Owen's user id, as for a
  // member who hosts a friend's server.
  await host.list.updateServerInList('dock', { supabaseLocalServerId: id, supabaseUserId: owenId });

  const signedIn = host.signIn(OWEN);
  // Counts only changes to this one row, since other requests to the same table say nothing about
  // it.
  const changes = () =>
    cloud.requests.filter(
      ({ method, path, query }) =>
        [method, path, query.get('id')].join(' ') === `PATCH /rest/v1/servers eq.${id}`,
    );
  // Lets the event loop run between two looks, without a fixed delay, to catch the first change as
  // soon as it is recorded. This is why the sign-in above is not awaited: the refusals have to
  // begin in the middle of it.
  while (changes().length === 0) await immediate();
  cloud.behave({ route: 'PATCH /rest/v1/:name', refuse: 403 }); // like the login page of a hotel network
  await signedIn;
  await host.publishServers();
  // Shows that another attempt was made after the first change. The last call then has to succeed
  // without any new change to the server.
  expect(changes().length).toBeGreaterThan(1);
  cloud.behave();
  await host.publishServers();
  expect(await cloud.query('select status, required_mods from servers where id = $1', [id])).toEqual([
    { status: 'online', required_mods: [] },
  ]);
  await host.runtime.stopExistingServer('dock', { waitForFullState: true });
});

it('tells the user once when the backend accepts no more servers', async () => {
  const host = await openHost();
  await host.signIn(OWEN);
  await cloud.query('delete from servers where owner = $1', [userIdOf(OWEN)]);
  // Fills the account with 300 rows, after which the backend refuses another server.
  await cloud.query('insert into servers (server_name, owner) select $1, $2 from generate_series(1, 300)', [
    'Old',
    userIdOf(OWEN),
  ]);
  await host.addServer('pond');
  const refusals = () => host.page.received('server-not-published');
  await host.page.until(() => refusals().length > 0);
  // The change of name and the explicit call give the host reasons to try again. The page must
  // still have one message, which names the server as it was called at the first refusal.
  await host.list.updateServerInList('pond', { name: 'Lake' });
  await host.publishServers();
  expect(refusals()).toEqual([{ serverName: 'pond', failure: { code: 'tooManyServers', values: {} } }]);
  // The database outlives this test, so the rows are removed for the tests that follow.
  await cloud.query("delete from servers where server_name = 'Old'");
});

/** Makes the stored access token look expired. */
function expire(userData: string): void {
  const file = join(userData, 'supabase-auth.json');
  // The pattern has one group, so "$11" means that group followed by the digit 1. The time becomes
  // 1, a second after the start of 1970.
  const expired = readFileSync(file, 'utf8').replace(/(expires_at\\":)\d+/, '$11');
  writeFileSync(`${file}.new`, expired); // a running host may be reading the file
  // Replaces the file in one step, so a reader finds either the old or the new content.
  renameSync(`${file}.new`, file);
}

it('stays signed in while the sign-in service is unreachable, but not after the service has ended the session', async () => {
  const first = await openHost();
  await first.signIn(MARA);
  await first.publishOffline();
  expire(first.userData);
  cloud.behave({ refuse: 403 }); // like the login page of a hotel network
  const host = await openHost(first.userData);
  await host.resumeSession();
  // Leaves time for attempts that fail. Afterwards the user's row is still absent, but the account
  // must not have been dropped.
  await sleep(500);
  expect(host.user()).toBeUndefined();
  expect(host.known().account).toEqual({ id: userIdOf(MARA), email: MARA });
  cloud.behave();
  await vi.waitFor(() => expect(host.user()).toBeDefined(), 10_000);

  // Ends the session at the backend behind the host's back. The host notices only when it needs a
  // new token, so the stored one is made to look expired as well.
  await fetch(`${cloud.url}/auth/v1/logout`, { method: 'POST', headers: await host.headers() });
  expire(first.userData);
  await host.ensureFreshSupabaseAuth(true);
  await vi.waitFor(() => expect(host.user()).toBeUndefined());
});

it('lets the user sign out while offline', async () => {
  const first = await openHost();
  await first.signIn(MARA);
  await first.publishOffline();
  expire(first.userData);
  // Refuses the connection itself, whereas the test before this one gets an answer with status
  // 403.
  cloud.behave({ refuse: 'connection' });
  const host = await openHost(first.userData);
  await host.resumeSession();
  expect(host.known().account?.email).toBe(MARA);
  await vi.waitFor(() => expect(host.known().isOutOfReach).toBe(true), 5000);
  const before = performance.now();
  expect(await host.ask('auth-sign-out')).toEqual({ success: true });
  // Signing out may try to reach the backend, but must not keep the user waiting for it.
  expect(performance.now() - before).toBeLessThan(10_000);
  expect(host.known().account).toBeUndefined();
  expect(readFileSync(join(host.userData, 'supabase-auth.json'), 'utf8')).toBe('{}');
  // The reset in beforeEach would come too late for afterEach, which still publishes the offline
  // state of both hosts.
  cloud.behave();
});

it('warns when the account data is not available at once, and keeps trying', async () => {
  const host = await openHost();
  // Refuses only the reading of rows. The sign-in service still answers, so the sign-in succeeds
  // with a warning, and the row arrives once the failure ends.
  cloud.behave({ route: 'GET /rest/v1/:name', refuse: 503 });
  expect(await host.signIn(MARA)).toMatchObject({ success: true, warnings: [{ code: 'accountDataLate' }] });
  expect(host.page.received('AUTH_SIGNED_IN')).toHaveLength(1);
  cloud.behave();
  await vi.waitFor(() => expect(host.user()).toBeDefined(), 20_000);
});

it('changes the profile and the members of a server within the rights of each account', async () => {
  // Two hosts run side by side, one for each account, and each keeps the module instances that it
  // was opened with.
  const [mara, owen] = [await openHost(), await openHost()];
  await mara.signIn(MARA);
  await owen.signIn(OWEN);
  const [maraId, owenId] = [userIdOf(MARA), userIdOf(OWEN)];
  const done = { success: true };

  expect(await mara.ask('cloud-update-username', { newUsername: 'Mara' })).toMatchObject(done);
  // "mara" counts as taken by "Mara", so names that differ only in case cannot coexist. The search
  // further down is stricter: "owen" does not find "Owen".
  expect(await owen.ask('cloud-update-username', { newUsername: 'mara' })).toMatchObject({
    failure: { code: 'usernameTaken' },
  });
  expect(await owen.ask('cloud-update-username', { newUsername: 'x'.repeat(2000) })).toMatchObject({
    failure: { code: 'usernameUnfit' },
  });
  expect(await owen.ask('cloud-update-username', { newUsername: 'Owen' })).toMatchObject(done);
  // Begins like a PNG of 64 × 64 pixels.
  const picture = 'data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAEAAAABA'.padEnd(200_000, 'A');
  const change = (profileIconDataUrl?: string) =>
    mara.ask('cloud-update-profile-icon', { profileIconDataUrl });
  // The picture has exactly 200,000 characters and is accepted; one more is refused below.
  expect(await change(picture)).toMatchObject(done);
  expect(mara.user()).toMatchObject({ username: 'Mara', profile_icon: picture });
  expect(await change(`${picture}A`)).toMatchObject({ error: 'Image is too large' });
  expect(await change('data:text/html,x')).toMatchObject({ error: 'Invalid image format' });
  // A call without a picture removes the current one.
  expect(await change()).toMatchObject({ data: { profile_icon: null } });
  const preferences = { notifications: false, marketing_emails: true };
  expect(await mara.ask('cloud-update-user-preferences', preferences)).toMatchObject({ data: preferences });
  const { url } = (await mara.ask('get-authenticated-web-url', { redirect: '/friends' })) as { url: string };
  expect(await (await fetch(url)).text()).toContain(`${maraId}. Here would be the page /friends`);

  const [{ id: serverId } = {}] = await cloud.query(
    'insert into servers (server_name, owner) values ($1, $2) returning id',
    ['Cove', maraId],
  );
  const find = (username: string) => mara.ask('cloud-verify-username', { username, serverId });
  await cloud.accounts.open('gone@example.org');
  await cloud.query("update users set username = 'Gone', deleted_at = now() where id = $1", [
    userIdOf('gone@example.org'),
  ]);
  // A deleted account keeps its row and name, but is reported like one that does not exist.
  expect(await find('Gone')).toMatchObject({ failure: { code: 'userNotFound' } });
  expect(await find('owen')).toMatchObject({ error: 'User with username "owen" not found' });
  expect(await find('Owen')).toMatchObject({ failure: { code: 'memberNotAsked' } });
  const ask = "insert into notifications (type, sender_id, receiver_id) values ('friends', $1, $2)";
  // Each round leaves one open request between the two, first from Mara and then from Owen, and
  // the code says whose answer is awaited. The request is deleted after each round so that the
  // next one stands alone.
  for (const [sender, receiver, code] of [
    [maraId, owenId, 'memberHasNotAnswered'],
    [owenId, maraId, 'friendHasAsked'],
  ]) {
    await cloud.query(ask, [sender, receiver]);
    expect(await find('Owen')).toMatchObject({ failure: { code } });
    await cloud.query('delete from notifications');
  }
  const add = (userIds: readonly string[]) => mara.ask('cloud-add-server-users-batch', { serverId, userIds });
  expect(await add([])).toMatchObject({ error: 'No user IDs provided' });
  await cloud.query('insert into multihost_servers (id) values ($1)', [serverId]);
  // The same rule holds when the ids are sent directly, without the search for the name before.
  expect(await add([owenId])).toMatchObject({ failure: { code: 'memberNotAsked' } });
  await cloud.query('insert into friends (requester_user, receiver_user) values ($1, $2)', [maraId, owenId]);
  expect(await find('Owen')).toEqual({ success: true, userId: owenId });
  // The second attempt simulates a lost response to the first.
  for (const _attempt of [1, 2]) {
    expect(await add([owenId])).toMatchObject({ data: [{ user_id: owenId, role: 'member' }] });
  }

  const others = { serverId, username: maraId };
  // Owen is a plain member, so he cannot remove the owner. The ids go into the field `username`,
  // here and in Mara's request below.
  expect(await owen.ask('cloud-remove-server-user', others)).toMatchObject({
    failure: { code: 'memberNotRemoved' },
  });
  // The second attempt simulates a lost response to the first.
  for (const _attempt of [1, 2]) {
    expect(await owen.ask('cloud-leave-phantom-server', { serverId })).toEqual(done);
  }
  expect(await mara.ask('cloud-remove-server-user', { serverId, username: owenId })).toEqual(done);
  // To an account that does not own it, the server is reported as not found. The owner's request
  // afterwards shows that it was still there.
  expect(await owen.ask('cloud-delete-server', { serverId })).toMatchObject({ error: 'Server not found' });
  expect(await mara.ask('cloud-delete-server', { serverId })).toEqual(done);
});
