import {
  appendFileSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { expect, it, vi } from 'vitest';
import type {
  CloudTransferProgressEvent,
  MultihostSyncState,
} from '#shared/types/contract/online/shared-worlds';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { userIdOf } from '../../../sandbox/backend';
import {
  addLocally,
  cloud,
  type Host,
  ILJA,
  MARA,
  openHost,
  read,
  shareCove,
  web,
  worldOf,
  write,
} from './testing/shared-hosts';

const works = { success: true };
const linkOf = (host: Host, localServerId: string) =>
  host.ask<{ success: boolean; data: { id: string } }>('LINK_SERVER_FULL', { localServerId });
const invite = (id: string, email: string) =>
  cloud.query(`insert into multihost_server_users values ($1, $2, 'member')`, [id, userIdOf(email)]);
const dismiss = (id: string, email: string) =>
  cloud.query('delete from multihost_server_users where server_id = $1 and user_id = $2', [
    id,
    userIdOf(email),
  ]);
const isOffline = (host: Host, serverId: string) =>
  vi.waitFor(() => expect(host.runtime.getCachedServerStatus(serverId)?.status).toBe('offline'), {
    timeout: 40_000,
  });
/** The first upload may still go on while the game runs. */
const isHostedBy = (email: string, id: string) =>
  vi.waitFor(
    async () => expect(await worldOf(id)).toMatchObject({ host: userIdOf(email), last: expect.any(Date) }),
    { timeout: 30_000 },
  );
/** Where the window was told that replaced files are kept. */
const keptBy = (host: Host) =>
  host.page
    .heard<CloudTransferProgressEvent>(IPC_CHANNELS.CLOUD_TRANSFER_PROGRESS)
    .flatMap(({ notes = [] }) => notes)
    .flatMap((note) => (note.code === 'unsentPlayKept' ? String(note.values.folder) : []));

const isUnlinked = (host: Host, serverId: string) =>
  vi.waitFor(
    async () => expect((await host.list.getServerRecord(serverId))?.supabaseUserId).toBeUndefined(),
    { timeout: 20_000 },
  );
/** How the window was told that sharing has ended. */
const endsToldTo = (host: Host) =>
  host.page
    .heard<CloudTransferProgressEvent>(IPC_CHANNELS.CLOUD_TRANSFER_PROGRESS)
    .flatMap(({ notes = [] }) => notes)
    .flatMap(({ code }) => (code === 'notSharedWithYou' || code === 'sharedNeverFetched' ? code : []));

it('a server that is shared while it runs gives its world back when it stops', async () => {
  const mara = await openHost(MARA);
  await mara.addServer('cove', { version: '1.21.4', javaPath: 'java' });
  expect(await mara.start('cove')).toMatchObject(works);
  renameSync(join(mara.folder, 'cove'), join(mara.folder, 'away'));
  expect(await linkOf(mara, 'cove')).toMatchObject({ success: false, failure: { code: 'folderMissing' } });
  renameSync(join(mara.folder, 'away'), join(mara.folder, 'cove'));
  const { id } = (await linkOf(mara, 'cove')).data;
  await isHostedBy(MARA, id);
  write(mara, 'played after sharing');
  await mara.runtime.stopExistingServer('cove', { waitForFullState: true });
  // The last upload is told before it begins.
  expect(await mara.ask('GET_MULTIHOST_SYNC_STATE', { serverId: 'cove' })).toMatchObject({
    hostAction: 'uploading',
  });
  const uploads = () =>
    mara.page
      .heard<CloudTransferProgressEvent>(IPC_CHANNELS.CLOUD_TRANSFER_PROGRESS)
      .flatMap(({ direction, phase }) => (direction === 'upload' ? phase : []));
  await vi.waitFor(() => expect(uploads().at(-1)).toBe('starting'), { timeout: 3000 });
  await mara.settled();
  expect(['complete', 'cancelled']).toContain(uploads().at(-1));
  expect(await worldOf(id)).toMatchObject({ host: null });

  const ilja = await openHost(ILJA);
  await invite(id, ILJA);
  // Two presses, with two folders: one copy.
  const answers = await Promise.all([addLocally(ilja, id), addLocally(ilja, id, 'second')]);
  expect(answers).toEqual([
    { success: true, serverId: expect.any(String) },
    expect.objectContaining({ success: false, failure: expect.objectContaining({ code: 'sharedCopyHere' }) }),
  ]);
  expect(await ilja.start(answers[0].serverId)).toMatchObject(works);
  expect(read(ilja)).toBe('played after sharing');
  await ilja.stop(answers[0].serverId);
  expect(await mara.start('cove')).toMatchObject(works);
  await mara.stop('cove');
});

it('a server that is started right after it was shared does not wait in vain for its own first upload', async () => {
  const mara = await openHost(MARA);
  await mara.addServer('cove', { version: '1.21.4', javaPath: 'java' });
  expect(await mara.start('cove')).toMatchObject(works);
  await mara.stop('cove');
  const { id } = (await linkOf(mara, 'cove')).data;
  const begun = Date.now();
  expect(await mara.start('cove')).toMatchObject(works);
  expect(Date.now() - begun).toBeLessThan(20_000);
  await isHostedBy(MARA, id);
  await mara.stop('cove');
});

it('whoever deletes the own copy, or leaves, takes nothing along that was played', async () => {
  const { id, mara, ilja, serverId } = await shareCove();
  expect(await ilja.start(serverId)).toMatchObject(works);
  write(ilja, 'an evening of Ilja');
  web.behave({ route: 'PUT /objects/*', refuse: 403 });
  expect(await ilja.list.removeServerByIdMain(serverId)).toMatchObject({
    success: false,
    failure: { code: 'lastPlayNotSent' },
  });
  expect(read(ilja)).toBe('an evening of Ilja');
  web.behave();
  expect(await ilja.list.removeServerByIdMain(serverId)).toEqual(works);
  expect(existsSync(join(ilja.folder, 'cove'))).toBe(false);
  expect(await mara.start('cove')).toMatchObject(works);
  expect(read(mara)).toBe('an evening of Ilja');
  await mara.stop('cove');

  const again = await addLocally(ilja, id);
  expect(await ilja.start(again.serverId)).toMatchObject(works);
  write(ilja, 'the last evening of Ilja');
  const leave = () => ilja.ask('cloud-remove-server-user', { serverId: id, username: userIdOf(ILJA) });
  expect(await Promise.all([leave(), leave()])).toEqual([works, works]);
  await isUnlinked(ilja, again.serverId);
  expect(endsToldTo(ilja)).toEqual([]);
  expect(await worldOf(id)).toMatchObject({ host: null });
  expect(ilja.runtime.getCachedServerStatus(again.serverId)?.status).toBe('offline');
  // Everything has arrived, and nobody else needs the copy.
  expect(await ilja.list.removeServerByIdMain(again.serverId)).toEqual(works);
  expect(await mara.start('cove')).toMatchObject(works);
  expect(read(mara)).toBe('the last evening of Ilja');
  await mara.stop('cove');
});

it('whoever takes the server off the list of those that were joined leaves in the same way', async () => {
  const { id, mara, ilja, serverId } = await shareCove();
  const { registerInvitationHandlers } = await import('../services/online/invitations'); // of Ilja's host
  registerInvitationHandlers();
  expect(await ilja.start(serverId)).toMatchObject(works);
  write(ilja, 'an evening of Ilja');
  expect(await ilja.ask('external-server-leave', { serverId: id })).toEqual(works);
  expect(ilja.runtime.getCachedServerStatus(serverId)?.status).toBe('offline');
  expect(await mara.start('cove')).toMatchObject(works);
  expect(read(mara)).toBe('an evening of Ilja');
  await mara.stop('cove');
});

it('deletes no copy with play that is nowhere else: it is sent first, also where uploads are switched off', async () => {
  const { id, mara, ilja, serverId } = await shareCove();
  const off = { cloudServerId: id, auto_upload_while_hosting: false, auto_upload_on_stop: false };
  expect(await mara.ask('update-multihost-auto-upload-settings', off)).toMatchObject(works);
  const query = { table: 'multihost_servers', filters: [{ column: 'id', operator: 'eq', value: id }] };
  expect(await ilja.ask(IPC_CHANNELS.FETCH_SUPABASE_WITH_CACHE, { query })).toMatchObject({
    data: { fetchedEntries: [{ auto_upload_on_stop: false }] },
  });
  expect(await ilja.start(serverId)).toMatchObject(works);
  write(ilja, 'an evening of Ilja');
  await ilja.stop(serverId);
  expect(await worldOf(id)).toMatchObject({ host: null });
  expect(await ilja.list.removeServerByIdMain(serverId)).toEqual(works);
  expect(await mara.start('cove')).toMatchObject(works);
  expect(read(mara)).toBe('an evening of Ilja');
  await mara.stop('cove');

  // Both have played on from the same version.
  const again = await addLocally(ilja, id);
  expect(await ilja.start(again.serverId)).toMatchObject(works);
  write(ilja, 'Ilja alone');
  await ilja.stop(again.serverId);
  expect(await mara.start('cove')).toMatchObject(works);
  write(mara, 'Mara alone');
  await mara.stop('cove');
  expect(await mara.ask('BACKUP_WORLD_RUN', { serverId: 'cove' })).toMatchObject(works);
  await mara.settled();
  expect(await ilja.list.removeServerByIdMain(again.serverId)).toMatchObject({
    success: false,
    failure: { code: 'unsentPlayHere' },
  });
  // Nobody knows any more what was sent.
  writeFileSync(join(ilja.folder, `user-data/shared-worlds/${again.serverId}.json`), '{"vers');
  expect(await ilja.list.removeServerByIdMain(again.serverId)).toMatchObject({
    success: false,
    failure: { code: 'unsentPlayHere' },
  });
  expect(read(ilja)).toBe('Ilja alone');
  // The way on that the player is told.
  expect(await ilja.start(again.serverId, { downloadBeforeStart: true })).toMatchObject(works);
  expect(read(ilja)).toBe('Mara alone');
  await ilja.stop(again.serverId);
  const [folder = ''] = keptBy(ilja);
  expect(readFileSync(join(folder, 'world/diary.txt'), 'utf8')).toBe('Ilja alone');

  // A second world beside the first one, which everybody has.
  expect(await ilja.ask('BACKUP_WORLD_RUN', { serverId: again.serverId })).toMatchObject(works);
  await ilja.settled();
  const relation = async () =>
    (await ilja.ask<MultihostSyncState>('GET_MULTIHOST_SYNC_STATE', { serverId: again.serverId }))
      .syncRelation;
  await vi.waitFor(async () => expect(await relation()).toBe('synced'), { timeout: 10_000 });
  mkdirSync(join(ilja.folder, 'cove/second'));
  writeFileSync(join(ilja.folder, 'cove/second/level.dat'), 'a second world');
  expect(await relation()).toBe('local_ahead');
  expect(await ilja.list.removeServerByIdMain(again.serverId)).toEqual(works);
  expect(await mara.start('cove')).toMatchObject(works);
  expect(readFileSync(join(mara.folder, 'cove/second/level.dat'), 'utf8')).toBe('a second world');
  await mara.stop('cove');
});

it('a member who is removed stops playing the world of the group, and can share the own copy', async () => {
  const { id, mara, ilja, serverId } = await shareCove();
  expect(await ilja.start(serverId)).toMatchObject(works);
  write(ilja, 'never sent');
  await ilja.ask('APP_IDLE_STATUS', { idle: true }); // he looks at the game, not at the window
  await dismiss(id, ILJA);
  await isOffline(ilja, serverId);
  await ilja.ask('APP_IDLE_STATUS', { idle: false });
  expect(JSON.stringify(ilja.runtime.getLogCacheForServer(serverId))).toContain(
    'not shared with you any more',
  );
  const notices = ilja.page
    .heard<CloudTransferProgressEvent>(IPC_CHANNELS.CLOUD_TRANSFER_PROGRESS)
    .filter(({ notes }) => notes?.some(({ code }) => code === 'notSharedWithYou'));
  expect(notices).toMatchObject([{ localServerId: serverId, serverName: expect.stringMatching(/./) }]);
  expect(read(ilja)).toBe('never sent');
  expect(await mara.start('cove')).toMatchObject(works);
  await mara.stop('cove');

  const linked = await linkOf(ilja, serverId);
  expect(linked).toMatchObject(works);
  expect(linked.data.id).not.toBe(id);
  const isSent = async () => expect(await worldOf(linked.data.id)).toMatchObject({ last: expect.any(Date) });
  await vi.waitFor(isSent, { timeout: 30_000 });

  const addAndLose = async (name: string, meanwhile: (serverId: string) => unknown) => {
    await invite(id, ILJA);
    const added = await addLocally(ilja, id, name);
    expect(added).toMatchObject(works);
    await meanwhile(added.serverId);
    await dismiss(id, ILJA);
    await isUnlinked(ilja, added.serverId);
    return added.serverId;
  };
  // Lost before the first start: what has come here can be played, and an empty folder says so.
  const restored = await addAndLose('restored', async (added) => {
    await mara.ask('CREATE_BACKUP_ENTRY', { serverId: 'cove', server_id: id, name: 'Kept' });
    const [kept] = await cloud.query<{ readonly time: string }>(
      `select to_json("timestamp")#>>'{}' as time from backups where server_id = $1`,
      [id],
    );
    const entry = { serverId: added, server_id: id, backup_time: kept?.time };
    await mara.settled();
    expect(await ilja.ask('RESTORE_BACKUP_ENTRY', entry)).toMatchObject(works);
    await ilja.settled();
  });
  expect(await ilja.start(restored)).toMatchObject(works);
  await ilja.stop(restored);
  // Lost while the copy is being deleted: what was played there is nowhere else.
  let removal: Promise<unknown> | undefined;
  const played = await addAndLose('played', async (added) => {
    expect(await ilja.start(added)).toMatchObject(works);
    writeFileSync(join(ilja.folder, 'played/world/diary.txt'), 'never sent');
    web.behave({ delayMs: 1000 });
    removal = ilja.list.removeServerByIdMain(added);
  });
  expect(await removal).toMatchObject({ success: false, failure: { code: 'notSharedWithYou' } });
  web.behave();
  expect(readFileSync(join(ilja.folder, 'played/world/diary.txt'), 'utf8')).toBe('never sent');
  expect(await ilja.list.removeServerByIdMain(played)).toEqual(works);
  // Removed while nobody was signed in here.
  const empty = await addAndLose('empty', async () => {
    expect(await ilja.ask('auth-sign-out')).toMatchObject(works);
    await dismiss(id, ILJA);
    await ilja.signIn(ILJA);
  });
  await vi.waitFor(() =>
    expect(endsToldTo(ilja)).toEqual([...Array(3).fill('notSharedWithYou'), 'sharedNeverFetched']),
  );
  const never = { success: false, failure: { code: 'sharedNeverFetched' } };
  expect(await ilja.start(empty)).toMatchObject(never);
  // The rows of an account that has just signed in take a moment.
  await vi.waitFor(async () => expect(await linkOf(ilja, empty)).toMatchObject(never), { timeout: 20_000 });
});

it('a game ends when another computer of the account has taken over, whether anybody tells of it or not', async () => {
  const { id, mara } = await shareCove();
  const setHolder = (user: string | null, install: string | null) =>
    cloud.query('update multihost_servers set host_user_id = $2, host_install_id = $3 where id = $1', [
      id,
      user,
      install,
    ]);
  for (const isTold of [true, false]) {
    if (!isTold) {
      cloud.live.wishes.refusal = 'No more channels';
      cloud.live.closeChannels();
    }
    expect(await mara.start('cove')).toMatchObject(works);
    await setHolder(userIdOf(MARA), 'laptop');
    await isOffline(mara, 'cove');
    cloud.live.wishes.refusal = undefined;
    await mara.settled();
    expect(await worldOf(id)).toMatchObject({ host: userIdOf(MARA) });
    await setHolder(null, null);
  }
});

it('a backup comes back with its settings, also before the first start, and names every copy that it leaves', async () => {
  const { id, mara, ilja, serverId } = await shareCove();
  const properties = join(mara.folder, 'cove/server.properties');
  const motdOf = (folder: string) =>
    /^motd=(.*)$/m.exec(readFileSync(join(folder, 'cove/server.properties'), 'utf8'))?.[1];
  const cloudMotd = async () => {
    const [row] = await cloud.query<{ readonly text: string }>(
      `select property_value as text from properties where server_id = $1 and property_key = 'server.properties'`,
      [id],
    );
    return /^motd=(.*)$/m.exec(row?.text ?? '')?.[1];
  };
  const rename = async (motd: string) => {
    const text = readFileSync(properties, 'utf8').replace(/^motd=.*\n?/m, '');
    writeFileSync(properties, `${text.trimEnd()}\nmotd=${motd}\n`);
    await vi.waitFor(async () => expect(await cloudMotd()).toBe(motd), { timeout: 20_000 });
  };
  await mara.runtime.startWatchers('cove');
  await rename('Old');
  await mara.ask('CREATE_BACKUP_ENTRY', { serverId: 'cove', server_id: id, name: 'First' });
  await mara.settled();
  await rename('New');
  const [kept] = await cloud.query<{ readonly time: string }>(
    `select to_json("timestamp")#>>'{}' as time from backups where server_id = $1`,
    [id],
  );
  const entry = { serverId, server_id: id, backup_time: kept?.time };
  expect(await ilja.ask('RESTORE_BACKUP_ENTRY', entry)).toMatchObject(works);
  expect(await cloudMotd()).toBe('New');
  expect(await ilja.ask('RESTORE_BACKUP_ENTRY', { ...entry, fullRestore: true })).toMatchObject(works);
  expect([await cloudMotd(), motdOf(ilja.folder)]).toEqual(['Old', 'Old']);
  await ilja.settled();
  expect(readdirSync(join(ilja.folder, 'cove'))).not.toContain('server.jar');
  expect(await ilja.start(serverId)).toMatchObject(works);
  write(ilja, 'a newer evening');
  await ilja.stop(serverId);

  mkdirSync(join(mara.folder, 'cove/world'), { recursive: true });
  write(mara, 'edited by hand');
  appendFileSync(join(mara.folder, 'cove/world/level.dat'), ' ');
  expect(await mara.start('cove', { downloadBeforeStart: true })).toMatchObject(works);
  expect(read(mara)).toBe('a newer evening');
  await mara.stop('cove');
  const [folder = ''] = keptBy(mara);
  expect(readFileSync(join(folder, 'world/diary.txt'), 'utf8')).toBe('edited by hand');
  expect(JSON.stringify(mara.runtime.getLogCacheForServer('cove'))).toContain(folder);
});

it('whoever ends the sharing for everybody has the newest version first', async () => {
  const { id, mara, ilja, serverId } = await shareCove();
  const unlink = () => mara.ask('UNLINK_SERVER_FULL', { cloudServerId: id, localServerId: 'cove' });
  const fails = async (code: string) => {
    expect(await unlink()).toMatchObject({ success: false, failure: { code } });
    await mara.settled();
    expect(await worldOf(id)).toMatchObject({ last: expect.any(Date) });
  };
  expect(await ilja.start(serverId)).toMatchObject(works);
  write(ilja, 'an evening of Ilja');
  await fails('hostedElsewhere');
  await ilja.stop(serverId);
  expect(await ilja.list.removeServerByIdMain(serverId)).toEqual(works);

  write(mara, 'edited by hand');
  await fails('unsentPlayHere');
  rmSync(join(mara.folder, 'cove/world/diary.txt'));
  web.behave({ route: 'GET /objects/*', refuse: 403 });
  expect(await unlink()).toMatchObject({ success: false });
  web.behave();
  expect(await worldOf(id)).toMatchObject({ last: expect.any(Date) });

  // The own copy is gone, and a new one was never started.
  expect(await mara.list.removeServerByIdMain('cove')).toEqual(works);
  await fails('sharedNotHere');
  const again = await addLocally(mara, id, 'cove');
  expect(await unlink()).toEqual(works);
  expect(await worldOf(id)).toBeUndefined();
  expect(read(mara)).toBe('an evening of Ilja');
  expect(await mara.start(again.serverId)).toMatchObject(works);
  await mara.stop(again.serverId);
  expect(endsToldTo(mara)).toEqual([]);
});
