import { existsSync, mkdirSync, readdirSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it, vi } from 'vitest';
import type { CloudBackupEntry } from '#shared/types/backend-rows';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { userIdOf } from '../../../sandbox/backend';
import { addSharedWorld } from '../../../sandbox/backend/shared-world';
import {
  addLocally,
  backupTimesOf,
  cloud,
  ILJA,
  MARA,
  openHost,
  read,
  shareCove,
  web,
  works,
  worldOf,
  write,
} from './testing/shared-hosts';

it('the members of a group host one world in turns', async () => {
  const { id, mara, ilja, serverId } = await shareCove();
  expect(await ilja.start(serverId)).toMatchObject(works);
  expect(await worldOf(id)).toMatchObject({ host: userIdOf(ILJA) });
  // Mara is refused while Ilja plays, although she owns the world. Ownership gives no priority
  // over the current host.
  expect(await mara.start('cove')).toMatchObject({ success: false, failure: { code: 'hostedElsewhere' } });
  expect(await ilja.list.getServerRecord(serverId)).toMatchObject({ multihostSetupPending: false });
  write(ilja, 'an evening of Ilja');
  await ilja.stop(serverId);
  expect(await worldOf(id)).toMatchObject({ host: null });
  expect(await mara.start('cove')).toMatchObject(works);
  expect(read(mara)).toBe('an evening of Ilja');

  // Signing out releases the host role first.
  write(mara, 'an evening of Mara');
  // The server is still running with an unsent diary. The sign-out has to stop it, upload the
  // evening and free the role while the account can still do so, and the wait message covers that
  // time.
  expect(await mara.ask('auth-sign-out')).toMatchObject(works);
  expect(await worldOf(id)).toMatchObject({ host: null });
  expect(mara.runtime.getCachedServerStatus('cove')?.status).toBe('offline');
  expect(mara.page.received('AUTH_SIGN_OUT_WAIT')).toContainEqual(
    expect.objectContaining({ header: 'Signing Out' }),
  );
  // Without an account the application cannot learn who is hosting, so a shared world does not
  // start.
  expect(await mara.start('cove')).toMatchObject({ failure: { code: 'cloudNeedsSignIn' } });
  expect(await ilja.start(serverId)).toMatchObject(works);
  expect(read(ilja)).toBe('an evening of Mara');

  // So does signing in with another account.
  write(ilja, 'another evening of Ilja');
  // Ilja's server is running here as well. His evening has to be sent under the old account before
  // the new one takes over.
  expect(await ilja.signIn('nina@example.org')).toMatchObject(works);
  expect(await worldOf(id)).toMatchObject({ host: null });
  await mara.signIn(MARA);
  expect(await mara.start('cove')).toMatchObject(works);
  expect(read(mara)).toBe('another evening of Ilja');
  await mara.stop('cove');
  // A start without a signed-in user did not claim the host role.
  expect(JSON.stringify(mara.page.received(IPC_CHANNELS.CLOUD_TRANSFER_PROGRESS))).not.toContain(
    'hostRoleWaits',
  );
});

it('friends see the address and the number of players, no matter which member hosts', async () => {
  const { id, mara, ilja, serverId } = await shareCove();
  const giveAddress = ({ list }: typeof mara, server: string, server_url: string) =>
    list.updateServerInList(server, { server_url, tunnels: [{ tunnelId: server_url, mainJava: true }] });
  await giveAddress(mara, 'cove', 'mara.test');
  // Polls because the row is updated some time after the event. The expected values follow the
  // order of the selected columns: status, address, number of players. A missing row becomes an
  // empty list and does not match.
  const isShown = (...expected: readonly unknown[]) =>
    vi.waitFor(
      async () => {
        const columns = 'status, server_url, online_player_count';
        const [row = {}] = await cloud.query(`select ${columns} from servers where id = $1`, [id]);
        expect(Object.values(row)).toEqual(expected);
      },
      { timeout: 10_000 },
    );
  await isShown('offline', 'mara.test', 0);
  expect(await ilja.start(serverId)).toMatchObject(works);
  // No server runs at the owner's address.
  await isShown('online', null, 0);
  // The address belongs to the copy of the member who hosts, so it replaces the empty one as soon
  // as Ilja has set it.
  await giveAddress(ilja, serverId, 'ilja.test');
  await isShown('online', 'ilja.test', 0);
  await ilja.runtime.sendCommand(serverId, 'join Ann');
  await isShown('online', 'ilja.test', 1);
  // Players need the mods of the running server, also while the owner is offline.
  await mara.ask('auth-sign-out');
  const lantern = { type: 'mod', source: 'local', id: 'lantern', name: 'Lantern', fileName: 'lantern.jar' };
  mkdirSync(join(ilja.folder, 'cove/mods'));
  writeFileSync(join(ilja.folder, 'cove/mods', lantern.fileName), 'a jar');
  await ilja.list.updateServerInList(serverId, { required_mods: [lantern] });
  // The new mod list has to reach the cloud row by way of the hosting member, because the owner is
  // signed out at this point.
  expect(await ilja.runtime.restartExistingServer(serverId)).toMatchObject(works);
  await vi.waitFor(
    async () => {
      const [row] = await cloud.query('select required_mods from servers where id = $1', [id]);
      expect(row).toEqual({ required_mods: [lantern] });
    },
    { timeout: 10_000 },
  );
  await mara.signIn(MARA);
  await vi.waitFor(
    async () => expect(await mara.list.getServerRecord('cove')).toMatchObject({ required_mods: [lantern] }),
    { timeout: 10_000 },
  );
  // The owner's return must not overwrite the host's list with her older one.
  expect(await ilja.list.getServerRecord(serverId)).toMatchObject({ required_mods: [lantern] });
  await ilja.stop(serverId);
  // After the stop the last host's address stays in the row, with the status offline. Mara's
  // address comes back with her own start, without being set again.
  await isShown('offline', 'ilja.test', 0);
  expect(await mara.start('cove')).toMatchObject(works);
  await isShown('online', 'mara.test', 0);
  await mara.stop('cove');
});

it('unsent changes are replaced only after the player has agreed, and can be restored', async () => {
  const { id, mara, ilja, serverId } = await shareCove();
  expect(await ilja.start(serverId)).toMatchObject(works);
  write(ilja, 'first');
  await ilja.stop(serverId);
  // Switching off the upload at the stop is what creates unsent changes in this test. With the
  // usual settings, Mara's evening would be in the cloud before Ilja starts.
  const settings = { auto_upload_while_hosting: true, auto_upload_on_stop: false };
  expect(await mara.ask('update-multihost-auto-upload-settings', { cloudServerId: id, ...settings })).toEqual(
    works,
  );
  expect(await mara.start('cove')).toMatchObject(works);
  write(mara, 'secret evening of Mara');
  await mara.stop('cove');
  // The role is free although Mara's text was not sent: she has chosen not to upload at the stop,
  // so nobody has to wait for it.
  expect(await worldOf(id)).toMatchObject({ host: null });
  expect(await ilja.start(serverId)).toMatchObject(works);
  expect(read(ilja)).toBe('first');
  write(ilja, 'second');
  // Uploads while the server is running, so that the second version reaches the cloud without
  // depending on the upload at the stop.
  expect(await ilja.ask('BACKUP_WORLD_RUN', { serverId, cloudServerId: id })).toMatchObject({
    success: true,
  });
  await ilja.stop(serverId);

  const isAsked = { success: false, failure: { code: 'unsentPlay' } };
  expect(await mara.start('cove')).toMatchObject(isAsked);
  // With asksFirst, the download reports the conflict instead of replacing the folder. The
  // unchanged diary below shows that neither of the two refusals has touched it.
  expect(await mara.ask('DOWNLOAD_BACKUP', { serverId: 'cove', asksFirst: true })).toMatchObject(isAsked);
  expect(read(mara)).toBe('secret evening of Mara');
  // Mara's choice to keep her version holds for the start, and the upload after it makes her
  // version the newest one. Ilja's version becomes a backup at that point.
  expect(await mara.start('cove', { downloadBeforeStart: false })).toMatchObject(works);
  await mara.stop('cove');
  expect(await mara.ask('BACKUP_WORLD_RUN', { serverId: 'cove', cloudServerId: id })).toMatchObject({
    success: true,
  });
  await mara.settled();

  // Ilja's changes are a backup now.
  const [backup_time] = await backupTimesOf(id);
  expect(await ilja.ask('RESTORE_BACKUP_ENTRY', { serverId, server_id: id, backup_time })).toMatchObject({
    success: true,
    preRestoreSafetyPath: expect.stringContaining('.pre_cloud_restore_'),
  });
  expect(read(ilja)).toBe('second');
  // Mara's own evening was uploaded, so replacing it loses nothing and needs no question.
  expect(await mara.start('cove')).toMatchObject(works);
  expect(read(mara)).toBe('second');
  await mara.stop('cove');

  // A member who removes a copy does not affect the others; the owner ends sharing for all members.
  expect(await ilja.list.removeServerByIdMain(serverId)).toMatchObject(works);
  expect(await worldOf(id)).toMatchObject({ host: null });
  // Ending the group deletes the world from the cloud but not from Mara's folder. Her server
  // starts afterwards as an ordinary one, with the same diary.
  expect(await mara.ask('UNLINK_SERVER_FULL', { cloudServerId: id, localServerId: 'cove' })).toEqual({
    success: true,
  });
  expect(await worldOf(id)).toBeUndefined();
  expect(await mara.start('cove')).toMatchObject(works);
  expect(read(mara)).toBe('second');
});

it('a player who has replaced the world is asked which one to keep, and the other one can be restored', async () => {
  const { id, mara, ilja, serverId } = await shareCove();
  const world = join(mara.folder, 'cove/world');
  // The argument has three meanings: undefined lets the application decide, true takes the version
  // from the cloud, and false keeps the one in the folder.
  const start = (downloadBeforeStart?: boolean) => mara.start('cove', { downloadBeforeStart });
  const isAsked = { success: false, failure: { code: 'unsentPlay' } };
  expect(await start()).toMatchObject(works);
  write(mara, 'a year');
  await mara.stop('cove');
  rmSync(world, { recursive: true });
  // A missing world could be an accident or intended, so neither version wins without a question.
  expect(await start()).toMatchObject(isAsked);
  expect(await start(true)).toMatchObject(works);
  expect(read(mara)).toBe('a year');
  await mara.stop('cove');

  rmSync(world, { recursive: true });
  mkdirSync(world);
  writeFileSync(join(world, 'level.dat'), 'another seed');
  write(mara, 'a new world');
  // Neither direction is offered: a download would drop the new world, and an upload would replace
  // the year in the cloud.
  expect(await mara.ask('GET_MULTIHOST_SYNC_STATE', { serverId: 'cove' })).toMatchObject({
    syncRelation: 'cloud_ahead',
    canDownload: false,
    canUpload: false,
  });
  expect(await start()).toMatchObject(isAsked);
  expect(await start(false)).toMatchObject(works);
  await mara.stop('cove');
  expect(await start()).toMatchObject(works); // once is enough
  await mara.stop('cove');
  expect(await ilja.start(serverId)).toMatchObject(works);
  expect(read(ilja)).toBe('a new world');
  await ilja.stop(serverId);
  // The year was saved as the single backup when the new world replaced it. The second start and
  // stop of Mara did not add another one.
  const [backup_time, ...others] = await backupTimesOf(id);
  expect(others).toEqual([]);
  const restore = { serverId, server_id: id, backup_time };
  expect(await ilja.ask('RESTORE_BACKUP_ENTRY', restore)).toMatchObject(works);
  expect(read(ilja)).toBe('a year');

  // The version that the restore has undone is deleted, and no other member is asked about it.
  const [undone] = await cloud.query<CloudBackupEntry>(
    `select id, server_id, to_json("timestamp")#>>'{}' as timestamp from backups
      where server_id = $1 and name = 'Before restoring a backup'`,
    [id],
  );
  // With this row the last trace of the undone version is gone. Mara's folder still holds that
  // version, and her plain start must nevertheless take the restored one without asking.
  expect(await ilja.ask('DELETE_BACKUP_ENTRY', undone)).toMatchObject(works);
  await ilja.settled();
  expect(await start()).toMatchObject(works);
  expect(read(mara)).toBe('a year');
  await mara.stop('cove');
});

it('neither a disconnected drive nor a restore from an old copy loses the world', async () => {
  const { id, mara, ilja, serverId } = await shareCove();
  const cove = join(mara.folder, 'cove');
  expect(await mara.start('cove')).toMatchObject(works);
  write(mara, 'a year');
  await mara.stop('cove');
  // The real folder waits beside the path, and an empty one takes its place, as with an unmounted
  // drive.
  renameSync(cove, `${cove}.drive`);
  mkdirSync(cove);
  // Even the choice to keep the local version is refused, since there is no local version.
  // Accepting it would start a fresh world and upload it over the year.
  for (const choice of [{}, { downloadBeforeStart: false }]) {
    expect(await mara.start('cove', choice)).toMatchObject({ failure: { code: 'sharedWorldLost' } });
    await mara.settled();
  }
  expect(existsSync(join(cove, 'world'))).toBe(false);
  expect(await worldOf(id)).toMatchObject({ host: null });
  // An empty folder has nothing to lose, so a download is offered, in contrast to a replaced
  // world, where both directions are closed.
  expect(await mara.ask('GET_MULTIHOST_SYNC_STATE', { serverId: 'cove' })).toMatchObject({
    syncRelation: 'cloud_ahead',
    canDownload: true,
    canUpload: false,
  });
  expect(await mara.ask('DOWNLOAD_BACKUP', { serverId: 'cove' })).toMatchObject(works);
  expect(read(mara)).toBe('a year');
  await mara.settled();
  rmSync(cove, { recursive: true });
  // The folder that comes back has the same diary as the download, so there is nothing to ask
  // here.
  renameSync(`${cove}.drive`, cove);

  const entry = { serverId: 'cove', server_id: id };
  await mara.ask('CREATE_BACKUP_ENTRY', { ...entry, name: 'First' });
  await mara.settled();
  // The rows are sorted by their second column, the time, so the first is the oldest and at(-1)
  // the newest. Reading the time as text keeps the microseconds, which a JavaScript Date would cut
  // off.
  const backups = () =>
    cloud.query<{ name: string; time: string }>(
      `select name, to_json("timestamp")#>>'{}' as time from backups where server_id = $1 order by 2`,
      [id],
    );
  const [first] = await backups();
  expect(await ilja.start(serverId)).toMatchObject(works);
  write(ilja, 'an evening of Ilja');
  await ilja.stop(serverId);
  const restore = (time?: string) => mara.ask('RESTORE_BACKUP_ENTRY', { ...entry, backup_time: time });
  // Ilja's evening is the newest version at this moment. The restore has to save it first, under
  // the name that is checked below.
  expect(await restore(first?.time)).toMatchObject(works);
  await mara.settled();
  expect(await ilja.start(serverId)).toMatchObject(works);
  expect(read(ilja)).toBe('a year');
  await ilja.stop(serverId);
  const kept = (await backups()).at(-1);
  expect(kept?.name).toBe('Before restoring a backup');
  expect(await restore(kept?.time)).toMatchObject(works);
  expect(read(mara)).toBe('an evening of Ilja');
  await mara.settled();

  // A late request does not undo newer changes.
  web.behave({ route: 'POST /api/cloud/rollback-server', unanswered: 'late' });
  // The request was neither answered nor carried out, so the restore stays open and Mara keeps the
  // role.
  expect(await restore(first?.time)).toMatchObject({ success: false, failure: { code: 'restoreWaits' } });
  // The replaced version was saved as a backup before.
  const times = (await backups()).map(({ time }) => time);
  // A set drops duplicates, so the lists are equal only if no two backups have the same time.
  // Saving the replaced version twice would fail here.
  expect(times).toEqual([...new Set(times)]);
  expect(await ilja.start(serverId)).toMatchObject({ failure: { code: 'hostedElsewhere' } });
  web.behave();
  // With the fault removed, the restore is tried again in the background. The free role shows that
  // it has ended, and Ilja's diary that it has worked.
  await vi.waitFor(async () => expect(await worldOf(id)).toMatchObject({ host: null }), { timeout: 40_000 });
  expect(await ilja.start(serverId)).toMatchObject(works);
  expect(read(ilja)).toBe('a year');
  write(ilja, 'a newer evening');
  await ilja.stop(serverId);
  // Now the first, delayed request is carried out as well. It belongs to a restore that is long
  // finished, so 'a newer evening' must survive it.
  await web.catchUp();
  expect(await ilja.start(serverId)).toMatchObject(works);
  expect(read(ilja)).toBe('a newer evening');
  await ilja.stop(serverId);
  // If the backend carries out the late request, changes without a backup are still not lost.
  await cloud.query('select roll_back_world($1, $2, now())', [id, first?.time]);
  // The rollback has made an older version the newest in the cloud, while Ilja's folder holds an
  // evening that no backup has. The start therefore asks instead of downloading.
  expect(await ilja.start(serverId)).toMatchObject({ failure: { code: 'unsentPlay' } });
  expect(await ilja.start(serverId, { downloadBeforeStart: false })).toMatchObject(works);
  expect(read(ilja)).toBe('a newer evening');
  await ilja.stop(serverId);
});

it('a computer has only one copy of a world, also when the answer to the link request was lost', async () => {
  const mara = await openHost(MARA);
  await mara.addServer('cove', { version: '1.21.4', javaPath: 'java' });
  // The id is assigned in the background after the server is added. waitUntil polls and returns
  // the first value that is not empty.
  const id = await vi.waitUntil(
    async () => (await mara.list.getServerRecord('cove'))?.supabaseLocalServerId,
    {
      timeout: 10_000,
    },
  );
  // The application exited before it received the answer.
  await cloud.query('insert into multihost_servers (id) values ($1)', [id]);
  // These two rows are what a link request leaves in the cloud, while the computer knows nothing
  // of it.
  await cloud.query(`insert into multihost_server_users values ($1, $2, 'owner')`, [id, userIdOf(MARA)]);
  const addAgain = () => addLocally(mara, id, 'again');
  // The group has the same id as a server on this computer. Adding it under another name would
  // create a second copy, so the user is pointed to the interrupted link.
  expect(await addAgain()).toMatchObject({ success: false, failure: { code: 'linkCutShort' } });
  cloud.behave({ route: 'POST /rest/v1/rpc/:name', unanswered: 'done' });
  const link = (localServerId: string) => mara.ask('LINK_SERVER_FULL', { localServerId });
  // Repeating the link has to accept the existing group and return the same id, even though this
  // answer is lost too.
  expect(await link('cove')).toMatchObject({ success: true, data: { id } });
  cloud.behave();
  expect(await addAgain()).toMatchObject({ success: false, failure: { code: 'sharedCopyHere' } });
  // This record claims the id of the world that 'cove' already shares. Linking it would let two
  // folders upload to one world.
  await mara.addServer('copy', { supabaseLocalServerId: id });
  expect(await link('copy')).toMatchObject({ success: false, failure: { code: 'sharedCopyHere' } });
  expect(readdirSync(mara.folder)).not.toContain('again');
});

it('a member cannot start or upload before the first upload of the owner', async () => {
  const ilja = await openHost(ILJA);
  // The group is created directly in the cloud, so no version has been uploaded yet.
  const id = await addSharedWorld(cloud, MARA, ILJA);
  const { serverId } = await addLocally(ilja, id);
  const waits = { success: false, failure: { code: 'ownerUploadsFirst' } };
  expect(await ilja.start(serverId)).toMatchObject(waits);
  // The refusal has to come before the game is installed, so that no server file appears in the
  // folder.
  expect(readdirSync(join(ilja.folder, 'cove'))).not.toContain('server.jar');
  mkdirSync(join(ilja.folder, 'cove/world'));
  write(ilja, 'not the world of the group');
  // Ilja's own world must not become the first version of the group, because the owner's world
  // could then never arrive as the first.
  expect(await ilja.ask('BACKUP_WORLD_RUN', { serverId, cloudServerId: id })).toMatchObject(waits);
  await ilja.settled();
  // Both fields are still null: the refused attempts have neither claimed the role nor recorded a
  // version.
  expect(await worldOf(id)).toEqual({ host: null, last: null });
});

it('random starts and stops of real games never lead to two hosts or lost changes', async () => {
  const { mara, ilja, serverId } = await shareCove();
  const sides = [
    { host: mara, id: 'cove' },
    { host: ilja, id: serverId },
  ] as const;
  let newest = '';
  // A fixed seed makes a failing run repeatable. Adding or removing a call of nextRandom changes
  // all steps after it.
  let seed = 7;
  const nextRandom = (sidesOfDie: number) => {
    // The shift by zero turns the signed result into a number from 0 to 2^32 - 1, so the quotient
    // stays below 1. From seed 7 the first value is 1025555898, a share of about 0.239, and a die
    // with two sides gives 0: Mara.
    seed = (Math.imul(seed, 1664525) + 1013904223) >>> 0;
    return Math.floor((seed / 2 ** 32) * sidesOfDie);
  };
  const isOn = ({ host, id }: (typeof sides)[number]) =>
    host.runtime.getCachedServerStatus(id)?.status === 'online';
  for (let step = 0; step < 24; step++) {
    const side = sides[nextRandom(2)] ?? sides[0];
    const { host, id } = side;
    // An offline side is started and an online one is stopped or restarted, so the two branches
    // take turns as the die falls.
    if (!isOn(side)) {
      // Sometimes both members start at the same time.
      const toStart = nextRandom(3) ? [side] : sides;
      // The results are ignored, because a refusal is a correct outcome when both start together
      // or the other member hosts. What counts is the state afterwards.
      await Promise.all(toStart.map(({ host, id }) => host.start(id)));
      const hosting = sides.filter(isOn);
      expect(hosting.length).toBeLessThan(2);
      const [one] = hosting;
      // No one may be hosting after two refusals, and before the first evening there is no text to
      // compare. Otherwise the host must have the newest diary, whoever wrote it.
      if (one && newest) expect(read(one.host)).toBe(newest);
    } else {
      newest = `evening ${step}`;
      write(host, newest);
      // In one of four cases the server restarts and stays with the same member, so the text is
      // not handed over yet.
      if (nextRandom(4) === 0) await host.runtime.restartExistingServer(id);
      else {
        // The stop waits for the server but not for the upload. In half of the cases the next step
        // begins at once, so a start can meet an upload that is still running.
        await host.runtime.stopExistingServer(id, { waitForFullState: true, force: nextRandom(3) === 0 });
        if (nextRandom(2)) await host.settled();
      }
    }
  }
  // The last step can leave a server online, so both sides are checked and stopped if needed.
  for (const { host, id } of sides) if (isOn({ host, id } as never)) await host.stop(id);
});
