/*
 * Runs the apps of two members, Mara and Ilja, against one backend and checks that the files,
 * record and membership of a shared server end up as expected on both sides. A test changes a file
 * or record at one member, then polls the other member or the database until the change shows.
 * Backend and members live through all tests, so rows, friendships and folders of earlier tests
 * remain and a new test needs a server name of its own. Most tests start with `shareAndJoin`,
 * which returns only after both computers have noted their first comparison, so that later edits
 * count as changes.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it, onTestFinished, vi } from 'vitest';
import { stubTemporaryFolder } from '#node/testing/machine';
import type { LocalSetupRequest } from '#shared/types/contract/online/shared-worlds';
import type { SelectedPlugin } from '#shared/types/server-record';
import { HostedBackend } from '../../../../../sandbox/backend';
import { startStandIns } from '../../../../../sandbox/services-file';
import { type Member, openMember } from './testing/member';

const cloud = new HostedBackend();
let mara: Member;
let ilja: Member;

// Must come before the hook that opens the members, because they connect to this backend.
beforeAll(() => startStandIns(cloud));
beforeAll(async () => {
  mara = await openMember(cloud, 'Mara');
  ilja = await openMember(cloud, 'Ilja');
  await Promise.all([mara.goOnline(), ilja.goOnline()]);
});
// If a setup hook fails, a member can still be undefined here; the optional calls keep the cleanup
// from adding an error of its own.
afterAll(async () => {
  await mara?.leave();
  await ilja?.leave();
});

/**
 * Repeats the callback until it stops throwing, so the callback needs an `expect` that fails;
 * merely returning false would count as success. It can run many times and should therefore only
 * look, not change anything.
 */
const until = (look: () => unknown) => vi.waitFor(look, { timeout: 10_000, interval: 50 });
const player = (name: string) => ({ uuid: `id of ${name}`, name });
/**
 * An empty text counts as an empty list. Half-written JSON throws, which inside `until` just means
 * another attempt. The names are sorted because a merge may order the entries differently on each
 * computer.
 */
const namesIn = (member: Member, server: string, file = 'whitelist.json') =>
  (JSON.parse(member.read(server, file) || '[]') as { name: string }[]).map(({ name }) => name).sort();
/**
 * Reads the table directly, past the caches of both members. A missing row gives an empty text, so
 * a check for `[]` proves that an empty list was really stored.
 */
const cloudText = async (id: string, key: string): Promise<string> =>
  (
    await cloud.query<{ property_value: string }>(
      'select property_value from properties where server_id = $1 and property_key = $2',
      [id, key],
    )
  )[0]?.property_value ?? '';

/**
 * The same three values as in the text that `link` sends to the backend, so files and backend
 * agree at the start unless a test passes other texts.
 */
const PROPERTIES = { motd: 'Hello', pvp: true, difficulty: 'easy' };

/** Adds a server to Mara's computer and shares it with Ilja. */
async function share(name: string, texts: Readonly<Record<string, string | null>> = {}): Promise<string> {
  // Each member's password is their own id. The two copies thus differ from the start, and a
  // password that travels to the other computer can be recognised.
  const secret = { 'rcon.password': mara.id };
  await mara.add(name, { version: '1.21.4', jvmArgs: [] }, { properties: { ...secret, ...PROPERTIES } });
  return link(name, texts);
}

/**
 * Shares a server that is already on Mara's computer. It is separate from `share` so that a test
 * can start the game first and share it afterwards.
 */
async function link(name: string, texts: Readonly<Record<string, string | null>> = {}): Promise<string> {
  // Adding a server does not return its cloud id; the app enters it in the record later, so this
  // polls until it is there and rejects after ten seconds.
  const id = await vi.waitUntil(async () => (await mara.list.getServerRecord(name))?.supabaseLocalServerId, {
    timeout: 10_000,
  });
  // The Supabase client reports errors in its result instead of throwing. Without `throwOnError`,
  // a failed setup would only show up later as an unexplained timeout. The spread `texts` come
  // last so that they replace the defaults.
  await mara.client
    .rpc('create_multihost_server_transaction_dev', {
      p_server_id: id,
      p_server_properties_json: 'motd=Hello\npvp=true\ndifficulty=easy',
      p_ops_json: '[]',
      p_whitelist_json: '[]',
      p_banned_players_json: '[]',
      p_banned_ips_json: '[]',
      p_usercache_json: '[]',
      p_scheduled_tasks_json: '[]',
      ...texts,
    })
    .throwOnError();
  // The shared row has to exist before the record gets its user id. That id marks the record as
  // linked, and a linked server whose row cannot be found could be unlinked as lost.
  await mara.list.updateServerInList(name, { supabaseUserId: mara.id });
  // Each shared server runs this again for the same two people, so the second and later inserts
  // must pass without an error.
  const befriend =
    'insert into friends (requester_user, receiver_user) values ($1, $2) on conflict do nothing';
  await cloud.query(befriend, [mara.id, ilja.id]);
  await mara.client.from('multihost_server_users').insert({ server_id: id, user_id: ilja.id }).throwOnError();
  return id;
}

/**
 * Ilja's record has the same cloud id as Mara's but his own user id. Both computers use `name` as
 * the local id, so tests can address either copy by it.
 */
async function shareAndJoin(name: string): Promise<string> {
  const id = await share(name);
  const fields = { supabaseLocalServerId: id, supabaseUserId: ilja.id, version: '1.21.4', jvmArgs: [] };
  await ilja.add(name, fields, { properties: { 'rcon.password': ilja.id, ...PROPERTIES } });
  await settled(name);
  return id;
}

/** Waits until both computers have finished the first comparison. */
const settled = (name: string) =>
  until(() => {
    // The note has one key for each compared document, and the key for the scheduled tasks is
    // taken as the sign that the comparison is done. While the file does not exist, the
    // expectation receives false and fails, which leads to another attempt.
    for (const member of [mara, ilja]) {
      const note = join(member.folder, 'user-data', 'shared-settings', `${name}.json`);
      expect(existsSync(note) && readFileSync(note, 'utf8')).toContain('scheduled-tasks.json');
    }
  });

it('syncs changes between members, but no secrets', async () => {
  const id = await shareAndJoin('cove');
  mara.write(
    'cove',
    'server.properties',
    `#By hand\nserver-port=1\nrcon.password=secret\nmotd=Welcome\npvp=true\ndifficulty=easy`,
  );
  mara.write('cove', 'whitelist.json', [player('Bo')]);
  mara.write('cove', 'banned-ips.json', [{ ip: '10.0.0.1' }]);
  await until(() => {
    expect(ilja.read('cove', 'server.properties')).toContain('motd=Welcome');
    expect(namesIn(ilja, 'cove')).toEqual(['Bo']);
    expect(ilja.read('cove', 'banned-ips.json')).toContain('10.0.0.1');
  });
  // Ilja's file still has his own id as password, so neither the edited value nor Mara's original
  // one was copied into it.
  expect(ilja.read('cove', 'server.properties')).toContain(`rcon.password=${ilja.id}`);
  // The line break at the end matters: a port such as 10001 also begins with 1 and would otherwise
  // match.
  expect(ilja.read('cove', 'server.properties')).not.toContain('server-port=1\n');
  expect(await cloudText(id, 'server.properties')).not.toMatch(/rcon|server-port/);

  // Half-written and empty files must not change the other computer.
  ilja.write('cove', 'whitelist.json', '[{"uuid":"');
  ilja.write('cove', 'ops.json', [player('Cy')]);
  // The operator list serves as a marker. It was written after the broken whitelist, so its
  // arrival shows that Ilja's changes are still being sent.
  await until(() => expect(namesIn(mara, 'cove', 'ops.json')).toEqual(['Cy']));
  ilja.write('cove', 'server.properties', '');
  ilja.write('cove', 'ops.json', [player('Di')]);
  // That something does not happen cannot be polled for, so the test gives an unwanted change time
  // to arrive before it looks.
  await new Promise((resolve) => setTimeout(resolve, 1500));
  expect(namesIn(mara, 'cove')).toEqual(['Bo']);
  expect(mara.read('cove', 'server.properties')).toContain('#By hand');
  expect(mara.read('cove', 'server.properties')).toContain('motd=Welcome');
});

it('merges changes that both members make at the same time, or while one is offline', async () => {
  const id = await shareAndJoin('bay');
  mara.write('bay', 'whitelist.json', [player('Bo')]);
  ilja.write('bay', 'whitelist.json', [player('Cy')]);
  await mara.runtime.startWatchers('bay');
  for (const member of [mara, ilja]) await until(() => expect(namesIn(member, 'bay')).toEqual(['Bo', 'Cy']));

  // Both last agreed on motd Hello, pvp true, difficulty easy and the players Bo and Cy. Ilja now
  // changes pvp and difficulty, removes Bo and adds Di; Mara changes motd and difficulty and adds
  // Eve.
  ilja.goOffline();
  ilja.write('bay', 'server.properties', 'motd=Hello\npvp=false\ndifficulty=hard');
  ilja.write('bay', 'whitelist.json', [player('Cy'), player('Di')]); // without Bo
  mara.write('bay', 'server.properties', 'motd=News\npvp=true\ndifficulty=peaceful');
  mara.write('bay', 'whitelist.json', [player('Bo'), player('Cy'), player('Eve')]);
  // Ilja may return only after Mara's changes are stored; otherwise it would be open whose
  // difficulty came first.
  await until(async () => {
    expect(await cloudText(id, 'server.properties')).toContain('difficulty=peaceful');
    expect(await cloudText(id, 'whitelist.json')).toContain('Eve');
  });
  await ilja.goOnline();
  for (const member of [mara, ilja]) {
    await until(() => {
      const text = member.read('bay', 'server.properties');
      // Both have changed the difficulty, and the backend got Mara's change first.
      for (const line of ['motd=News', 'pvp=false', 'difficulty=peaceful']) expect(text).toContain(line);
      // Bo is still in Mara's list, but she did not change that entry, so Ilja's removal counts.
      // The additions of both, Di and Eve, are kept.
      expect(namesIn(member, 'bay')).toEqual(['Cy', 'Di', 'Eve']);
    });
  }
});

it('recognises changes that the owner makes right after sharing', async () => {
  // The backend starts with older texts than Mara's files: motd Before against Hello, and Bo
  // against no players. Her files are expected to win, including the removal of Bo.
  const id = await share('pier', {
    p_server_properties_json: 'motd=Before\npvp=true\ndifficulty=easy',
    p_whitelist_json: JSON.stringify([player('Bo')]),
  });
  await until(async () => {
    expect(await cloudText(id, 'server.properties')).toContain('motd=Hello');
    expect(await cloudText(id, 'whitelist.json')).toBe('[]');
  });
  expect(mara.read('pier', 'server.properties')).toContain('motd=Hello');
});

it('does not delete shared settings when a folder is lost', async () => {
  const id = await shareAndJoin('reef');
  mara.write('reef', 'whitelist.json', [player('Bo'), player('Cy')]);
  await until(() => expect(namesIn(ilja, 'reef')).toEqual(['Bo', 'Cy']));
  // The watchers must have stopped before the folder goes, so that the deletion is met only at the
  // next start. By then Ilja's note still lists Bo and Cy while the files are missing, which must
  // not be taken for a removal of both players.
  await ilja.runtime.stopWatchersAsync('reef');
  rmSync(join(ilja.folder, 'reef'), { recursive: true });
  mkdirSync(join(ilja.folder, 'reef'));
  await ilja.runtime.startWatchers('reef');
  await new Promise((resolve) => setTimeout(resolve, 1500));
  expect(await cloudText(id, 'whitelist.json')).toContain('Cy');
  expect(namesIn(mara, 'reef')).toEqual(['Bo', 'Cy']);
});

it('syncs server records between members', async () => {
  const id = await shareAndJoin('lagoon');
  const record = async (member: Member) => member.list.getServerRecord('lagoon');
  await mara.list.updateServerInList('lagoon', {
    name: 'Lagoon',
    jvmArgs: ['-Xmn1G'],
    visibility: 'public',
  });
  await until(async () =>
    expect(await record(ilja)).toMatchObject({ name: 'Lagoon', jvmArgs: ['-Xmn1G'], visibility: 'public' }),
  );
  // Name and arguments change in one update. Once the empty arguments have reached Mara, a shared
  // name would have come too, so the check of her name needs no further wait.
  await ilja.list.updateServerInList('lagoon', { name: 'My lagoon', jvmArgs: [] });
  await until(async () => expect((await record(mara))?.jvmArgs).toEqual([]));
  expect((await record(mara))?.name).toBe('Lagoon');
  expect((await record(ilja))?.name).toBe('My lagoon');

  // After quick changes, the late row of an earlier one must not undo the last.
  for (const name of ['One', 'Two', 'One', 'Lagoon']) {
    await mara.list.updateServerInList('lagoon', { name });
    await new Promise((resolve) => setTimeout(resolve, 300));
  }
  const names = () => cloud.query('select server_name from servers where id = $1', [id]);
  await new Promise((resolve) => setTimeout(resolve, 2000));
  expect([(await record(mara))?.name, await names()]).toEqual(['Lagoon', [{ server_name: 'Lagoon' }]]);
});

it('keeps a change of the user when an older answer of the backend arrives later', async () => {
  const id = await shareAndJoin('estuary');
  mara.mirror.suspendAllChannels(); // while the user is away, no live change corrects an older row
  // Emptied so that the poll below finds only the request that starts now, not one from an earlier
  // test.
  cloud.requests.length = 0;
  cloud.behave({ route: 'GET /rest/v1/:name', bytesPerSecond: 500, times: 1 });
  // Not awaited on purpose: the slowed answer has to be still on its way while the user changes
  // the record.
  const reading = mara.mirror.fetchSupabaseWithCache({ query: { table: 'multihost_servers' } });
  await until(() => expect(cloud.requests.map(({ path }) => path)).toContain('/rest/v1/multihost_servers'));
  await mara.list.updateServerInList('estuary', { jvmArgs: ['-Xmn1G'] });
  const stored = () => cloud.query('select metadata::text from multihost_servers where id = $1', [id]);
  // The new arguments are in the database before the old answer is awaited, so that answer is
  // certainly the outdated one when it ends.
  await until(async () => expect(JSON.stringify(await stored())).toContain('-Xmn1G'));
  await reading;
  await mara.settings.fetchSharedSettings('estuary'); // waits for the comparison
  expect(await mara.list.getServerRecord('estuary')).toMatchObject({ jvmArgs: ['-Xmn1G'] });
  // The members are shared with the following tests, which rely on live changes again.
  mara.mirror.resumeAllSuspendedSubscriptions();
});

it('moves the jar of a plugin that another member has switched', async () => {
  await shareAndJoin('sandbank');
  const jar = {
    pluginSource: 'custom',
    projectId: 'maps',
    slug: 'maps',
    name: 'maps',
    versionId: '1',
    fileName: 'maps.jar',
  };
  // Without an argument, `enabled` is undefined, so the first update describes a plugin that has
  // never been switched.
  const plugins = (enabled?: boolean) => ({
    selectedPlugins: [{ ...jar, enabled }] as unknown as SelectedPlugin[],
  });
  // Both computers have the jar beforehand, because the test is about moving a file that is
  // already there.
  for (const member of [mara, ilja]) member.write('sandbank', 'plugins/maps.jar', 'jar');
  await mara.list.updateServerInList('sandbank', { serverType: 'paper', ...plugins() });
  const record = () => ilja.list.getServerRecord('sandbank');
  await until(async () =>
    expect(await record()).toMatchObject({ serverType: 'paper', selectedPlugins: [{ name: 'maps' }] }),
  );
  for (const enabled of [false, true]) {
    await mara.list.updateServerInList('sandbank', plugins(enabled));
    // Record and file are polled together, since the jar may be moved a little later than the
    // record changes.
    await until(async () => {
      expect((await record())?.selectedPlugins).toMatchObject([{ enabled }]);
      expect(
        existsSync(join(ilja.folder, 'sandbank', enabled ? 'plugins' : 'plugins-disabled', 'maps.jar')),
      ).toBe(true);
    });
  }
});

it('keeps the mods and plugins that two members add at the same time', async () => {
  await shareAndJoin('atoll');
  const plugin = (name: string) => ({
    pluginSource: 'custom' as const,
    projectId: name,
    slug: name,
    name,
    versionId: '1',
    fileName: `${name}.jar`,
  });
  const mod = (name: string) => ({ type: 'mod', source: 'local', id: name, name, fileName: `${name}.jar` });
  const have = async ({ list }: Member, field: 'selectedPlugins' | 'required_mods', names: string) => {
    const rows = (await list.getServerRecord('atoll'))?.[field] ?? [];
    const found = rows.map(({ name }: { readonly name: string }) => name).sort();
    expect(found.join(' ')).toBe(names);
  };
  const haveAll = (names: string) =>
    until(async () => {
      for (const member of [mara, ilja]) await have(member, 'selectedPlugins', names);
      await have(ilja, 'required_mods', names); // only a host publishes mods
    });
  const set = ({ list }: Member, names: string) =>
    list.updateServerInList('atoll', {
      selectedPlugins: names.split(' ').map(plugin),
      required_mods: names.split(' ').map(mod),
    });
  await set(mara, 'maps');
  // Both must have agreed on `maps` first; only against this common state can the next two updates
  // be recognised as additions.
  await haveAll('maps');
  // Neither list contains the other's addition, so simply taking the later one would lose either
  // `ranks` or `shops`.
  await Promise.all([set(mara, 'maps ranks'), set(ilja, 'maps shops')]);
  await haveAll('maps ranks shops');
});

it('takes a Paper build only for the same version', async () => {
  await shareAndJoin('strand');
  const builds = async () =>
    Promise.all(
      [mara, ilja].map(async ({ list }) => {
        const { version, paperBuild } = (await list.getServerRecord('strand')) ?? {};
        return [version, paperBuild];
      }),
    );
  await mara.list.updateServerInList('strand', { serverType: 'paper', paperBuild: 129 });
  const old = ['1.21.4', 129];
  await until(async () => expect(await builds()).toEqual([old, old]));
  // `enableNogui` is in the same update as version and build. When it reaches Mara, the build has
  // had its chance to arrive as well.
  await ilja.list.updateServerInList('strand', { version: '1.21.10', paperBuild: 130, enableNogui: false });
  // Arrives after the build would have.
  await until(async () =>
    expect(await mara.list.getServerRecord('strand')).toMatchObject({ enableNogui: false }),
  );
  // Mara keeps 1.21.4 with build 129, and Ilja keeps his newer version. As plain text 1.21.4 would
  // sort after 1.21.10, so the parts of a version have to be compared as numbers.
  expect(await builds()).toEqual([old, ['1.21.10', 130]]);
  // Build 17 is lower than Ilja's 130 but belongs to the newer version 1.21.11, and both are taken
  // together. The build number alone does not decide.
  await mara.list.updateServerInList('strand', { version: '1.21.11', paperBuild: 17 });
  const both = ['1.21.11', 17];
  await until(async () => expect(await builds()).toEqual([both, both]));
});

it('keeps a newer version that the owner has chosen on another computer', async () => {
  const id = await share('dune');
  // A second computer on Mara's own account. It exists only in this test, so it is closed when the
  // test finishes and not in `afterAll`.
  const laptop = await openMember(cloud, 'Mara');
  onTestFinished(() => laptop.leave());
  // The order is database, Mara's computer, laptop; the checks below rely on these positions.
  const versions = async () => {
    const [row] = await cloud.query<{ version: string }>('select version from servers where id = $1', [id]);
    const records = [mara, laptop].map(async ({ list }) => (await list.getServerRecord('dune'))?.version);
    return [row?.version, ...(await Promise.all(records))];
  };
  const setVersion = async (version: string) => {
    await mara.list.updateServerInList('dune', { version });
    await until(async () => expect((await versions())[0]).toBe(version));
  };
  // Raised before the laptop joins with 1.21.4, so that the laptop begins with an outdated copy.
  await setVersion('1.21.5');
  const copy = { supabaseLocalServerId: id, supabaseUserId: mara.id, version: '1.21.4' };
  await laptop.add('dune', { ...copy, multihostSetupPending: true }, { properties: PROPERTIES });
  await laptop.goOnline();
  await until(async () => expect(await versions()).toEqual(['1.21.5', '1.21.5', '1.21.5']));

  await laptop.list.updateServerInList('dune', { multihostSetupPending: false });
  // The note must exist before the laptop falls asleep, so that it wakes up with an earlier
  // agreement on record.
  await until(() =>
    expect(existsSync(join(laptop.folder, 'user-data/shared-settings/dune.json'))).toBe(true),
  );
  // Without channels the laptop hears nothing of the change to 1.21.8 and still has 1.21.5 when it
  // wakes up.
  await laptop.client.removeAllChannels(); // asleep
  await setVersion('1.21.8');
  await laptop.wakeUp();
  await new Promise((resolve) => setTimeout(resolve, 1500));
  // Only the database and Mara's computer are compared: the point is that the laptop's older
  // version does not overwrite theirs.
  expect((await versions()).slice(0, 2)).toEqual(['1.21.8', '1.21.8']);
});

it('unlinks the copy of a former member, which becomes their own server, and stops syncing it', async () => {
  const id = await shareAndJoin('cape');
  // The row is deleted directly in the database, so Ilja's app has to find out by itself that he
  // is no longer a member.
  await cloud.query('delete from multihost_server_users where server_id = $1 and user_id = $2', [
    id,
    ilja.id,
  ]);
  await until(async () => {
    const record = await ilja.list.getServerRecord('cape');
    const { supabaseUserId, lastUploaded, supabaseLocalServerId } = record ?? {};
    expect([supabaseUserId, lastUploaded]).toEqual([undefined, undefined]);
    // The old cloud id belongs to Mara's row. The copy drops it and gets a new one, under which
    // the query below must find a row owned by Ilja.
    expect(supabaseLocalServerId).not.toBe(id);
    const own = await cloud.query('select id from servers where owner = $1 and id = $2', [
      ilja.id,
      supabaseLocalServerId,
    ]);
    expect(own).toHaveLength(1);
  });
  expect((await mara.list.getServerRecord('cape'))?.supabaseUserId).toBe(mara.id);
  await mara.list.updateServerInList('cape', { name: 'Mine alone', version: '1.20' });
  mara.write('cape', 'server.properties', 'motd=For members');
  // The text in the backend proves that Mara's changes went out; the second after it gives them
  // time to reach Ilja, where nothing may change.
  await until(async () => expect(await cloudText(id, 'server.properties')).toContain('For members'));
  await new Promise((resolve) => setTimeout(resolve, 1000));
  expect((await ilja.list.getServerRecord('cape'))?.version).toBe('1.21.4');
  expect(ilja.read('cape', 'server.properties')).toContain('motd=Hello');
});

it('updates the player lists of a running game, and shows its online players to members', async () => {
  const id = await shareAndJoin('port');
  expect(await mara.runtime.startExistingServer('port')).toMatchObject({ success: true });
  await mara.page.until(() => mara.runtime.getCachedServerStatus('port')?.status === 'online');
  ilja.write('port', 'whitelist.json', [player('Bo')]);
  ilja.write('port', 'ops.json', [player('Cy')]);
  // The files change on Ilja's computer, but the game runs on Mara's, so these log lines prove
  // that the running game took over both lists.
  await until(() => {
    const lines = JSON.stringify(mara.runtime.getLogCacheForServer('port'));
    expect(lines).toContain('Reloaded the whitelist');
    expect(lines).toContain('Made Cy a server operator');
  });
  // `player` writes only a uuid and a name. The level shows that the game has rewritten the file
  // and that this version was synced, so the removal that follows starts from a settled list.
  await until(async () => expect(await cloudText(id, 'ops.json')).toContain('"level"')); // as the game writes it
  await mara.runtime.sendCommand('port', 'deop Cy');
  await until(() => expect(namesIn(ilja, 'port', 'ops.json')).toEqual([]));
  const setHost = (userId: string | null) =>
    cloud.query('update multihost_servers set host_user_id = $1 where id = $2', [userId, id]);
  const iljaSees = async (...players: readonly string[]) => {
    // Ilja's app must give the same players for the cloud id and for the local id.
    for (const server of [id, 'port']) {
      await until(() => expect(ilja.runtime.getCachedServerStatus(server)?.onlinePlayers).toEqual(players));
    }
  };
  await setHost(mara.id);
  await mara.runtime.sendCommand('port', 'join Ann');
  await until(async () => expect(await cloudText(id, 'online_players.json')).toBe('["Ann"]'));
  await iljaSees('Ann');
  await setHost(null); // as after a crash of the host's computer
  await iljaSees();
  // Ann does not join a second time, yet she must be shown again as soon as the server has a host.
  await setHost(mara.id);
  await iljaSees('Ann');

  // The server stops while the backend is unavailable.
  cloud.behave({ refuse: 'connection' });
  await mara.runtime.stopExistingServer('port', { waitForFullState: true });
  await new Promise((resolve) => setTimeout(resolve, 2000));
  cloud.behave();
  // The stop could not be reported, so the backend still lists Ann although the game has ended.
  expect(await cloudText(id, 'online_players.json')).toBe('["Ann"]');
  // Allows 40 seconds instead of the usual ten, because the correction only comes with a later
  // attempt after the connection is back.
  await vi.waitFor(async () => expect(await cloudText(id, 'online_players.json')).toBe('[]'), 40_000);
});

it('shows members the online players of a server that started before it was shared', async () => {
  await mara.add('quay', { version: '1.21.4' });
  await mara.runtime.startExistingServer('quay');
  await mara.page.until(() => mara.runtime.getCachedServerStatus('quay')?.status === 'online');
  await mara.runtime.sendCommand('quay', 'join Ann');
  await until(() => expect(mara.runtime.getCachedServerStatus('quay')?.onlinePlayers).toEqual(['Ann']));
  // Ann joined before the server was shared and nobody joins afterwards, so the current list has
  // to be sent without a new event in the game.
  const id = await link('quay');
  await until(async () => expect(await cloudText(id, 'online_players.json')).toBe('["Ann"]'));
  await mara.runtime.stopExistingServer('quay', { waitForFullState: true });
});

it('sets up a shared server in its own folder on another computer', async () => {
  stubTemporaryFolder(join(mara.folder, 'other-temp'));
  const id = await share('isle');
  const task = { id: 't', name: 'Stop', commands: '/stop', repeatType: 'daily', time: '10:00:00' };
  mara.write('isle', 'whitelist.json', [player('Bo')]);
  mara.write('isle', 'vezorivarive/scheduled-tasks.json', [{ ...task, enabled: true }]);
  await until(async () => {
    expect(await cloudText(id, 'whitelist.json')).toContain('Bo');
    expect(await cloudText(id, 'scheduled-tasks.json')).toContain('Stop');
  });
  const saveLocation = join(ilja.folder, 'isle');
  // The values are deliberately untidy: a capital letter in the server type, blank build and
  // loader fields, and spaces around 0.1. The record is expected to hold `vanilla` and `0.1`.
  const request: LocalSetupRequest = {
    serverName: 'isle',
    serverType: 'Vanilla',
    minecraftVersion: '1.21.4',
    saveLocation,
    ramAllocation: 1024,
    javaPath: 'java',
    supabaseId: id,
    paperBuild: ' ',
    fabricLoaderVersion: ' ',
    loaderVersion: ' 0.1 ',
  };
  const setUp = (changes: Partial<LocalSetupRequest> = {}) =>
    ilja.page.ask('LOCAL_SETUP_SERVER', { ...request, ...changes }) as Promise<{
      success: boolean;
      serverId: string;
    }>;

  const used = join(ilja.folder, 'used');
  mkdirSync(used);
  writeFileSync(join(used, 'diary.txt'), '');
  const before = await ilja.list.readServerList();
  // In turn: a folder with other files in it, the parent of other servers, the folder of an
  // existing server, a path with `..`, a name reserved by Windows and a relative path.
  for (const refused of [
    used,
    ilja.folder,
    join(ilja.folder, 'cove'),
    `${ilja.folder}/x/../y`,
    `${ilja.folder}/aux`,
    'isle',
  ]) {
    expect(await setUp({ saveLocation: refused })).toMatchObject({ success: false });
  }
  // A refusal must leave no trace, neither in the folder nor in the server list.
  expect(readdirSync(used)).toEqual(['diary.txt']);
  expect((await ilja.list.readServerList()).length).toBe(before.length);

  // Because this name is already taken, the new server must get `-backups-2` and not mix its
  // backups with the old ones.
  mkdirSync(`${saveLocation}-backups`); // with backups of an earlier server
  const { success, serverId } = await setUp();
  expect(success).toBe(true);
  expect(await ilja.list.getServerRecord(serverId)).toMatchObject({
    backupPath: `${saveLocation}-backups-2`,
    serverType: 'vanilla',
    loaderVersion: '0.1',
    supabaseUserId: ilja.id,
    lastUploaded: '1970-01-01T00:00:00.000Z',
    multihostSetupPending: true,
  });
  await until(() => {
    expect(ilja.read('isle', 'server.properties')).toContain('motd=Hello');
    expect(namesIn(ilja, 'isle')).toEqual(['Bo']);
    // Mara's task is enabled, but the copy arrives disabled, so the setup does not start running
    // it on a second computer.
    expect(JSON.parse(ilja.read('isle', 'vezorivarive/scheduled-tasks.json'))).toMatchObject([
      { id: 't', enabled: false },
    ]);
  });

  // The preparation of the folder writes default files.
  ilja.write('isle', 'server.properties', 'motd=A Minecraft Server\npvp=true');
  // The default motd must be replaced by the shared one. If it counted as Ilja's change, it would
  // overwrite the settings of all members.
  await until(() => expect(ilja.read('isle', 'server.properties')).toContain('motd=Hello'));
  expect(await cloudText(id, 'server.properties')).toContain('motd=Hello');

  // Ilja stays signed out from here on, so this has to be the last step of the last test that uses
  // him.
  await ilja.client.auth.signOut({ scope: 'local' });
  expect(await setUp({ saveLocation: join(ilja.folder, 'later') })).toMatchObject({
    success: false,
    error: 'User not authenticated. Cannot link server to cloud.',
  });
  // The sign-in is checked before anything is created, so a refused setup leaves no empty folder
  // behind.
  expect(existsSync(join(ilja.folder, 'later'))).toBe(false);
});
