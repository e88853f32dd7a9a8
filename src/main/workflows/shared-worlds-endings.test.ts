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
import type { MultihostSyncState } from '#shared/types/contract/online/shared-worlds';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { userIdOf } from '../../../sandbox/backend';
import {
  addLocally,
  backupTimesOf,
  cloud,
  type Host,
  ILJA,
  MARA,
  notesOf,
  openHost,
  read,
  shareCove,
  transfersOf,
  web,
  works,
  worldOf,
  write,
} from './testing/shared-hosts';

/**
 * Shares a local server. The id in the answer belongs to the cloud and differs in use from the
 * local id.
 */
const linkOf = (host: Host, localServerId: string) =>
  host.ask<{ success: boolean; data: { id: string } }>('LINK_SERVER_FULL', { localServerId });
/**
 * Writes the membership straight into the database, so no invitation has to be sent and accepted.
 */
const invite = (id: string, email: string) =>
  cloud.query(`insert into multihost_server_users values ($1, $2, 'member')`, [id, userIdOf(email)]);
/**
 * Removes the membership behind the back of the member's application, which has to notice it by
 * itself.
 */
const dismiss = (id: string, email: string) =>
  cloud.query('delete from multihost_server_users where server_id = $1 and user_id = $2', [
    id,
    userIdOf(email),
  ]);
const waitUntilOffline = (host: Host, serverId: string) =>
  vi.waitFor(() => expect(host.runtime.getCachedServerStatus(serverId)?.status).toBe('offline'), {
    timeout: 40_000,
  });
/** Also waits for the first upload, which can end while the game already runs. */
const waitUntilHostedBy = (email: string, id: string) =>
  vi.waitFor(
    async () => expect(await worldOf(id)).toMatchObject({ host: userIdOf(email), last: expect.any(Date) }),
    { timeout: 30_000 },
  );
/** The folders of replaced files that the window was told about. */
const keptFoldersOf = (host: Host) =>
  notesOf(host).flatMap((note) => (note.code === 'unsentPlayKept' ? String(note.values.folder) : []));

/**
 * A copy counts as unlinked once its record names no cloud user any more. The files stay, so the
 * record is the place to look.
 */
const waitUntilUnlinked = (host: Host, serverId: string) =>
  vi.waitFor(
    async () => expect((await host.list.getServerRecord(serverId))?.supabaseUserId).toBeUndefined(),
    { timeout: 20_000 },
  );
/** The codes of the messages to the window about the end of sharing. */
const endMessagesOf = (host: Host) =>
  notesOf(host).flatMap(({ code }) =>
    code === 'notSharedWithYou' || code === 'sharedNeverFetched' ? code : [],
  );

it('a server that is shared while it runs uploads its world and releases the host role when it stops', async () => {
  const mara = await openHost(MARA);
  await mara.addServer('cove', { version: '1.21.4', javaPath: 'java' });
  expect(await mara.start('cove')).toMatchObject(works);
  // Moves the folder away to provoke the refusal, and back again before the second attempt.
  renameSync(join(mara.folder, 'cove'), join(mara.folder, 'away'));
  expect(await linkOf(mara, 'cove')).toMatchObject({ success: false, failure: { code: 'folderMissing' } });
  renameSync(join(mara.folder, 'away'), join(mara.folder, 'cove'));
  const { id } = (await linkOf(mara, 'cove')).data;
  await waitUntilHostedBy(MARA, id);
  // Written after the first upload has ended, so only the upload at the stop can carry this text
  // to Ilja.
  write(mara, 'played after sharing');
  await mara.runtime.stopExistingServer('cove', { waitForFullState: true });
  // The window hears of the last upload before it begins.
  expect(await mara.ask('GET_MULTIHOST_SYNC_STATE', { serverId: 'cove' })).toMatchObject({
    hostAction: 'uploading',
  });
  // Keeps the order of the messages, so the last element is the present phase of the upload.
  const uploads = () =>
    transfersOf(mara).flatMap(({ direction, phase }) => (direction === 'upload' ? phase : []));
  await vi.waitFor(() => expect(uploads().at(-1)).toBe('starting'), { timeout: 3000 });
  await mara.settled();
  expect(['complete', 'cancelled']).toContain(uploads().at(-1));
  // The role must be free by now, or Ilja could not start his copy below.
  expect(await worldOf(id)).toMatchObject({ host: null });

  const ilja = await openHost(ILJA);
  await invite(id, ILJA);
  // Two requests with different folders create only one copy.
  const answers = await Promise.all([addLocally(ilja, id), addLocally(ilja, id, 'second')]);
  // The answers keep the order of the requests: the first one creates the copy, and the second one
  // is refused although the first has not finished yet.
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

it('a server that is started right after it was shared is not blocked by its own first upload', async () => {
  const mara = await openHost(MARA);
  await mara.addServer('cove', { version: '1.21.4', javaPath: 'java' });
  expect(await mara.start('cove')).toMatchObject(works);
  // The server is stopped before it is shared, so the first upload begins with the link and is
  // still fresh when the next start comes.
  await mara.stop('cove');
  const { id } = (await linkOf(mara, 'cove')).data;
  const begun = Date.now();
  expect(await mara.start('cove')).toMatchObject(works);
  // A start that waited for its own upload as if another member held the world would exceed this
  // limit.
  expect(Date.now() - begun).toBeLessThan(20_000);
  await waitUntilHostedBy(MARA, id);
  await mara.stop('cove');
});

it('a member who deletes a copy or leaves the group uploads the latest changes first', async () => {
  const { id, mara, ilja, serverId } = await shareCove();
  expect(await ilja.start(serverId)).toMatchObject(works);
  write(ilja, 'an evening of Ilja');
  // Uploads fail from here on. The deletion must then be refused and the files must stay, because
  // they hold the only copy of the evening.
  web.behave({ route: 'PUT /objects/*', refuse: 403 });
  expect(await ilja.list.removeServerByIdMain(serverId)).toMatchObject({
    success: false,
    failure: { code: 'lastPlayNotSent' },
  });
  expect(read(ilja)).toBe('an evening of Ilja');
  // A call without a rule lifts the refusal, and the same deletion now goes through.
  web.behave();
  expect(await ilja.list.removeServerByIdMain(serverId)).toEqual(works);
  expect(existsSync(join(ilja.folder, 'cove'))).toBe(false);
  expect(await mara.start('cove')).toMatchObject(works);
  expect(read(mara)).toBe('an evening of Ilja');
  await mara.stop('cove');

  const again = await addLocally(ilja, id);
  // The game is still running when Ilja leaves, so leaving has to stop it, upload the world and
  // release the role.
  expect(await ilja.start(again.serverId)).toMatchObject(works);
  write(ilja, 'the last evening of Ilja');
  const leave = () => ilja.ask('cloud-remove-server-user', { serverId: id, username: userIdOf(ILJA) });
  // A double click must not turn the second request into an error.
  expect(await Promise.all([leave(), leave()])).toEqual([works, works]);
  await waitUntilUnlinked(ilja, again.serverId);
  // Ilja left by his own choice, so no message may tell him that he lost access.
  expect(endMessagesOf(ilja)).toEqual([]);
  expect(await worldOf(id)).toMatchObject({ host: null });
  expect(ilja.runtime.getCachedServerStatus(again.serverId)?.status).toBe('offline');
  // All changes are uploaded, so the copy can be deleted.
  expect(await ilja.list.removeServerByIdMain(again.serverId)).toEqual(works);
  expect(await mara.start('cove')).toMatchObject(works);
  expect(read(mara)).toBe('the last evening of Ilja');
  await mara.stop('cove');
});

it('a member who ends sharing again after a lost connection releases the host role', async () => {
  const { id, ilja, serverId } = await shareCove();
  expect(await ilja.start(serverId)).toMatchObject(works);
  // Counts the requests that are made once per upload, which shows how far the unlinking has come.
  const posted = () => web.requests.filter(({ path }) => path.endsWith('/postsign-upload')).length;
  const before = posted();
  // The delay holds the upload open for half a second. The check every 10 ms below therefore
  // notices it in time to change the rules before the role is released.
  web.behave({ route: 'POST /api/cloud/postsign-upload', delayMs: 500 });
  const unlink = () => ilja.ask('UNLINK_SERVER_FULL', { cloudServerId: id, localServerId: serverId });
  const ended = unlink();
  await vi.waitFor(() => expect(posted()).toBeGreaterThan(before), { timeout: 30_000, interval: 10 });
  // The upload still succeeds, but the change of the host row is refused. Ilja thus remains the
  // host although his world is already in the cloud.
  cloud.behave({ route: 'PATCH /rest/v1/:name', refuse: 403 });
  expect(await ended).toMatchObject({ success: false });
  expect(await worldOf(id)).toMatchObject({ host: userIdOf(ILJA) });
  cloud.behave();
  // The second attempt finds nothing new to upload and must release the role all the same.
  expect(await unlink()).toMatchObject(works);
  expect(await worldOf(id)).toMatchObject({ host: null });
});

it('a member who removes the server from the list of joined servers uploads the latest changes first', async () => {
  const { id, mara, ilja, serverId } = await shareCove();
  const { registerInvitationHandlers } = await import('../services/online/invitations'); // of Ilja's host
  // The request to leave is answered by these handlers, so they must be registered first.
  registerInvitationHandlers();
  expect(await ilja.start(serverId)).toMatchObject(works);
  write(ilja, 'an evening of Ilja');
  expect(await ilja.ask('external-server-leave', { serverId: id })).toEqual(works);
  expect(ilja.runtime.getCachedServerStatus(serverId)?.status).toBe('offline');
  expect(await mara.start('cove')).toMatchObject(works);
  expect(read(mara)).toBe('an evening of Ilja');
  await mara.stop('cove');
});

it('a copy with unsent changes is uploaded before it is deleted, also when automatic uploads are off', async () => {
  const { id, mara, ilja, serverId } = await shareCove();
  const off = { cloudServerId: id, auto_upload_while_hosting: false, auto_upload_on_stop: false };
  expect(await mara.ask('update-multihost-auto-upload-settings', off)).toMatchObject(works);
  const query = { table: 'multihost_servers', filters: [{ column: 'id', operator: 'eq', value: id }] };
  // Ilja's host works with cached rows. Checking the setting here makes sure that his stop really
  // happens with automatic uploads off.
  expect(await ilja.ask(IPC_CHANNELS.FETCH_SUPABASE_WITH_CACHE, { query })).toMatchObject({
    data: { fetchedEntries: [{ auto_upload_on_stop: false }] },
  });
  expect(await ilja.start(serverId)).toMatchObject(works);
  write(ilja, 'an evening of Ilja');
  await ilja.stop(serverId);
  // The role is released at the stop even though the evening has not been uploaded.
  expect(await worldOf(id)).toMatchObject({ host: null });
  // The deletion itself uploads the evening, whatever the automatic settings say.
  expect(await ilja.list.removeServerByIdMain(serverId)).toEqual(works);
  expect(await mara.start('cove')).toMatchObject(works);
  expect(read(mara)).toBe('an evening of Ilja');
  await mara.stop('cove');

  // Both members have played from the same version.
  const again = await addLocally(ilja, id);
  expect(await ilja.start(again.serverId)).toMatchObject(works);
  write(ilja, 'Ilja alone');
  await ilja.stop(again.serverId);
  expect(await mara.start('cove')).toMatchObject(works);
  write(mara, 'Mara alone');
  await mara.stop('cove');
  // Automatic uploads are off, so Mara sends her version by hand. From now on the cloud and Ilja's
  // copy have each moved on from the same version, and uploading his would overwrite hers.
  expect(await mara.ask('BACKUP_WORLD_RUN', { serverId: 'cove' })).toMatchObject(works);
  await mara.settled();
  expect(await ilja.list.removeServerByIdMain(again.serverId)).toMatchObject({
    success: false,
    failure: { code: 'unsentPlayHere' },
  });
  // Without the note, the application cannot tell what was uploaded.
  writeFileSync(join(ilja.folder, `user-data/shared-worlds/${again.serverId}.json`), '{"vers');
  expect(await ilja.list.removeServerByIdMain(again.serverId)).toMatchObject({
    success: false,
    failure: { code: 'unsentPlayHere' },
  });
  expect(read(ilja)).toBe('Ilja alone');
  // The solution that the message suggests.
  expect(await ilja.start(again.serverId, { downloadBeforeStart: true })).toMatchObject(works);
  expect(read(ilja)).toBe('Mara alone');
  await ilja.stop(again.serverId);
  const [folder = ''] = keptFoldersOf(ilja);
  expect(readFileSync(join(folder, 'world/diary.txt'), 'utf8')).toBe('Ilja alone');

  // A second world beside the first one, which all members have.
  expect(await ilja.ask('BACKUP_WORLD_RUN', { serverId: again.serverId })).toMatchObject(works);
  await ilja.settled();
  const relation = async () =>
    (await ilja.ask<MultihostSyncState>('GET_MULTIHOST_SYNC_STATE', { serverId: again.serverId }))
      .syncRelation;
  // The copy must count as synced first. Otherwise the later local_ahead could come from older
  // changes and not from the second world.
  await vi.waitFor(async () => expect(await relation()).toBe('synced'), { timeout: 10_000 });
  mkdirSync(join(ilja.folder, 'cove/second'));
  writeFileSync(join(ilja.folder, 'cove/second/level.dat'), 'a second world');
  // Nothing in the first world has changed, so the comparison has to notice new world folders as
  // well.
  expect(await relation()).toBe('local_ahead');
  expect(await ilja.list.removeServerByIdMain(again.serverId)).toEqual(works);
  expect(await mara.start('cove')).toMatchObject(works);
  expect(readFileSync(join(mara.folder, 'cove/second/level.dat'), 'utf8')).toBe('a second world');
  await mara.stop('cove');
});

it('the game of a removed member stops, and the member can share the remaining copy', async () => {
  const { id, mara, ilja, serverId } = await shareCove();
  expect(await ilja.start(serverId)).toMatchObject(works);
  write(ilja, 'never sent');
  await ilja.ask('APP_IDLE_STATUS', { idle: true }); // he looks at the game, not at the window
  await dismiss(id, ILJA);
  // The game must stop although the window is idle, so the check of the membership cannot depend
  // on its use.
  await waitUntilOffline(ilja, serverId);
  await ilja.ask('APP_IDLE_STATUS', { idle: false });
  expect(JSON.stringify(ilja.runtime.getLogCacheForServer(serverId))).toContain(
    'not shared with you any more',
  );
  const notices = transfersOf(ilja).filter(({ notes }) =>
    notes?.some(({ code }) => code === 'notSharedWithYou'),
  );
  // Exactly one notice is expected, and its server name must not be empty.
  expect(notices).toMatchObject([{ localServerId: serverId, serverName: expect.stringMatching(/./) }]);
  // The unsent play stays on disk, because the cloud no longer accepts it from Ilja.
  expect(read(ilja)).toBe('never sent');
  expect(await mara.start('cove')).toMatchObject(works);
  await mara.stop('cove');

  const linked = await linkOf(ilja, serverId);
  expect(linked).toMatchObject(works);
  // Sharing the remaining copy creates a new world in the cloud and does not reach back to Mara's.
  expect(linked.data.id).not.toBe(id);
  const isSent = async () => expect(await worldOf(linked.data.id)).toMatchObject({ last: expect.any(Date) });
  await vi.waitFor(isSent, { timeout: 30_000 });

  // Joins the world under a new folder name, does something with the copy and then loses the
  // membership. It returns after the copy is unlinked, so the callers see the state that the user
  // is left with.
  const addAndLose = async (name: string, meanwhile: (serverId: string) => unknown) => {
    await invite(id, ILJA);
    const added = await addLocally(ilja, id, name);
    expect(added).toMatchObject(works);
    await meanwhile(added.serverId);
    await dismiss(id, ILJA);
    await waitUntilUnlinked(ilja, added.serverId);
    return added.serverId;
  };
  // Removed before the first start: downloaded files can be played, and an empty folder fails with a clear message.
  const restored = await addAndLose('restored', async (added) => {
    await mara.ask('CREATE_BACKUP_ENTRY', { serverId: 'cove', server_id: id, name: 'Kept' });
    const [backup_time] = await backupTimesOf(id);
    const entry = { serverId: added, server_id: id, backup_time };
    await mara.settled();
    // The restore brings files into a copy that was never started, so it can be played even after
    // the membership has ended.
    expect(await ilja.ask('RESTORE_BACKUP_ENTRY', entry)).toMatchObject(works);
    await ilja.settled();
  });
  expect(await ilja.start(restored)).toMatchObject(works);
  await ilja.stop(restored);
  // Removed while the copy is being deleted: its unsent changes exist only there.
  let removal: Promise<unknown> | undefined;
  const played = await addAndLose('played', async (added) => {
    expect(await ilja.start(added)).toMatchObject(works);
    writeFileSync(join(ilja.folder, 'played/world/diary.txt'), 'never sent');
    web.behave({ delayMs: 1000 });
    removal = ilja.list.removeServerByIdMain(added);
  });
  // The upload can no longer succeed, so the deletion stops and the diary stays.
  expect(await removal).toMatchObject({ success: false, failure: { code: 'notSharedWithYou' } });
  web.behave();
  expect(readFileSync(join(ilja.folder, 'played/world/diary.txt'), 'utf8')).toBe('never sent');
  // The copy is unlinked by now. The same request therefore deletes it without an upload, as the
  // user now knows what is lost.
  expect(await ilja.list.removeServerByIdMain(played)).toEqual(works);
  // Removed while no user was signed in on this computer.
  const empty = await addAndLose('empty', async () => {
    expect(await ilja.ask('auth-sign-out')).toMatchObject(works);
    // The membership ends while nobody is signed in, so it is the next sign-in that must discover
    // it. The later dismissal in the helper then finds no row.
    await dismiss(id, ILJA);
    await ilja.signIn(ILJA);
  });
  await vi.waitFor(() =>
    expect(endMessagesOf(ilja)).toEqual([...Array(3).fill('notSharedWithYou'), 'sharedNeverFetched']),
  );
  const never = { success: false, failure: { code: 'sharedNeverFetched' } };
  expect(await ilja.start(empty)).toMatchObject(never);
  // The rows of a newly signed-in account take a moment to load.
  await vi.waitFor(async () => expect(await linkOf(ilja, empty)).toMatchObject(never), { timeout: 20_000 });
});

it('a game stops when another computer of the account has taken over, with or without a live message', async () => {
  const { id, mara } = await shareCove();
  // Sets the user and the computer separately, because the same account can host from two
  // computers.
  const setHolder = (user: string | null, install: string | null) =>
    cloud.query('update multihost_servers set host_user_id = $2, host_install_id = $3 where id = $1', [
      id,
      user,
      install,
    ]);
  for (const isTold of [true, false]) {
    if (!isTold) {
      // Closes the live channels and refuses new ones. In the second round the game can learn of
      // the takeover only by asking for itself.
      cloud.live.settings.refusal = 'No more channels';
      cloud.live.closeChannels();
    }
    expect(await mara.start('cove')).toMatchObject(works);
    // The user stays the same and only the computer changes, so comparing users would miss the
    // takeover.
    await setHolder(userIdOf(MARA), 'laptop');
    await waitUntilOffline(mara, 'cove');
    cloud.live.settings.refusal = undefined;
    await mara.settled();
    // The role now belongs to the laptop. The game that stops here must not release it.
    expect(await worldOf(id)).toMatchObject({ host: userIdOf(MARA) });
    // Frees the role, or the start in the next round would find the world in use.
    await setHolder(null, null);
  }
});

it('a restored backup includes its settings, also before the first start, and reports each safety copy', async () => {
  const { id, mara, ilja, serverId } = await shareCove();
  const properties = join(mara.folder, 'cove/server.properties');
  const motdOf = (folder: string) =>
    /^motd=(.*)$/m.exec(readFileSync(join(folder, 'cove/server.properties'), 'utf8'))?.[1];
  // Reads the settings that the members share, which are stored as one text per file. A missing
  // row gives undefined, so the polling below simply goes on.
  const cloudMotd = async () => {
    const [row] = await cloud.query<{ readonly text: string }>(
      `select property_value as text from properties where server_id = $1 and property_key = 'server.properties'`,
      [id],
    );
    return /^motd=(.*)$/m.exec(row?.text ?? '')?.[1];
  };
  // Removes the old motd line, adds the new one at the end and waits until the cloud has it.
  // Without this wait the backup could be made with the settings from before.
  const rename = async (motd: string) => {
    const text = readFileSync(properties, 'utf8').replace(/^motd=.*\n?/m, '');
    writeFileSync(properties, `${text.trimEnd()}\nmotd=${motd}\n`);
    await vi.waitFor(async () => expect(await cloudMotd()).toBe(motd), { timeout: 20_000 });
  };
  // The server is not running, so the watchers are started by hand to send edits of its files.
  await mara.runtime.startWatchers('cove');
  await rename('Old');
  await mara.ask('CREATE_BACKUP_ENTRY', { serverId: 'cove', server_id: id, name: 'First' });
  await mara.settled();
  // The backup holds Old and the present settings say New, so the two restores below can be told
  // apart.
  await rename('New');
  const [backup_time] = await backupTimesOf(id);
  const entry = { serverId, server_id: id, backup_time };
  expect(await ilja.ask('RESTORE_BACKUP_ENTRY', entry)).toMatchObject(works);
  // A plain restore brings back the world and leaves the shared settings as they are. The full
  // restore below resets them in the cloud and in Ilja's folder.
  expect(await cloudMotd()).toBe('New');
  expect(await ilja.ask('RESTORE_BACKUP_ENTRY', { ...entry, fullRestore: true })).toMatchObject(works);
  expect([await cloudMotd(), motdOf(ilja.folder)]).toEqual(['Old', 'Old']);
  await ilja.settled();
  // The jar is missing because the copy has never been started, so the restore worked without an
  // installed game.
  expect(readdirSync(join(ilja.folder, 'cove'))).not.toContain('server.jar');
  expect(await ilja.start(serverId)).toMatchObject(works);
  write(ilja, 'a newer evening');
  await ilja.stop(serverId);

  mkdirSync(join(mara.folder, 'cove/world'), { recursive: true });
  write(mara, 'edited by hand');
  // One extra byte changes the level file as well, so the edit by hand is not limited to the
  // diary.
  appendFileSync(join(mara.folder, 'cove/world/level.dat'), ' ');
  expect(await mara.start('cove', { downloadBeforeStart: true })).toMatchObject(works);
  expect(read(mara)).toBe('a newer evening');
  await mara.stop('cove');
  const [folder = ''] = keptFoldersOf(mara);
  expect(readFileSync(join(folder, 'world/diary.txt'), 'utf8')).toBe('edited by hand');
  // The window and the server's log must name the same folder, so the user can find the replaced
  // files from either place.
  expect(JSON.stringify(mara.runtime.getLogCacheForServer('cove'))).toContain(folder);
});

it('an owner who ends sharing for all members downloads the newest version first', async () => {
  const { id, mara, ilja, serverId } = await shareCove();
  const unlink = () => mara.ask('UNLINK_SERVER_FULL', { cloudServerId: id, localServerId: 'cove' });
  // Expects a refusal with the given code and checks that the world in the cloud has survived it.
  const fails = async (code: string) => {
    expect(await unlink()).toMatchObject({ success: false, failure: { code } });
    await mara.settled();
    expect(await worldOf(id)).toMatchObject({ last: expect.any(Date) });
  };
  expect(await ilja.start(serverId)).toMatchObject(works);
  write(ilja, 'an evening of Ilja');
  // Ilja is playing, so ending now would lose the part of his evening that has not been uploaded.
  await fails('hostedElsewhere');
  await ilja.stop(serverId);
  expect(await ilja.list.removeServerByIdMain(serverId)).toEqual(works);

  // The cloud has Ilja's evening and Mara's folder has an edit of its own. A download would
  // replace the edit, so the request is refused.
  write(mara, 'edited by hand');
  await fails('unsentPlayHere');
  rmSync(join(mara.folder, 'cove/world/diary.txt'));
  web.behave({ route: 'GET /objects/*', refuse: 403 });
  expect(await unlink()).toMatchObject({ success: false });
  web.behave();
  expect(await worldOf(id)).toMatchObject({ last: expect.any(Date) });

  // The owner's copy was deleted, and the new one was never started.
  expect(await mara.list.removeServerByIdMain('cove')).toEqual(works);
  await fails('sharedNotHere');
  const again = await addLocally(mara, id, 'cove');
  expect(await unlink()).toEqual(works);
  // The row disappears only after the newest version has arrived, as the next check of the diary
  // shows.
  expect(await worldOf(id)).toBeUndefined();
  // The new copy was never started, so it was the end of sharing that fetched Ilja's evening.
  expect(read(mara)).toBe('an evening of Ilja');
  expect(await mara.start(again.serverId)).toMatchObject(works);
  await mara.stop(again.serverId);
  // Mara ended the sharing herself, so she gets no message about lost access.
  expect(endMessagesOf(mara)).toEqual([]);
});
