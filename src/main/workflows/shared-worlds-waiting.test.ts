/*
 * Covers work that cannot be finished at once: uploads, restores and departures that meet a dead
 * network, a missing drive, a full storage or a lost answer. Most tests cause a fault, wait for
 * the note to the user, remove the fault and poll until the work is done. The host role links
 * these steps: it stays with the member whose changes wait, so that nobody continues from an older
 * version, and it becomes null when they have arrived. Another member then starts and reads the
 * diary to prove it.
 */
import { mkdirSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it, vi } from 'vitest';
import type { CloudBackupEntry } from '#shared/types/backend-rows';
import { userIdOf } from '../../../sandbox/backend';
import {
  backupTimesOf,
  cloud,
  type Host,
  ILJA,
  MARA,
  notesOf,
  openHost,
  play,
  read,
  shareCove,
  web,
  works,
  worldOf,
  write,
} from './testing/shared-hosts';

/**
 * Comparing the full list of codes with a single entry also proves that repeated failures do not
 * repeat the message.
 */
const messagesOf = (host: Host) => notesOf(host).map(({ code }) => code);

it('the user is told about a failed upload, and it is retried when the backend answers again', async () => {
  const { id, mara, ilja, serverId } = await shareCove();
  expect(await mara.start('cove')).toMatchObject(works);
  write(mara, 'an evening without a network');
  // The backend goes down while the server is still running, so the upload after the stop is what
  // fails.
  await cloud.stop();
  await mara.runtime.stopExistingServer('cove', { waitForFullState: true });
  await vi.waitFor(() => expect(messagesOf(mara)).toEqual(['sharedPlayWaits']), { timeout: 40_000 });
  expect(await mara.ask('GET_MULTIHOST_SYNC_STATE', { serverId: 'cove' })).toMatchObject({
    syncRelation: 'local_ahead',
    uploadWaits: true,
    canUpload: true,
  });
  // If the role were free now, Ilja could start from the version before this evening, and the two
  // histories would split.
  expect(await worldOf(id)).toMatchObject({ host: userIdOf(MARA) });

  // A restore that cannot begin does not change this state.
  const entry = { serverId: 'cove', server_id: id, backup_time: new Date().toISOString() };
  // No backup has this time, and the backend is down as well. The failed attempt must not clear
  // the note that an upload is waiting.
  expect(await mara.ask('RESTORE_BACKUP_ENTRY', entry)).toMatchObject({ success: false });
  await cloud.start();
  await vi.waitFor(async () => expect(await worldOf(id)).toMatchObject({ host: null }), { timeout: 40_000 });
  // The cloud row can change before Mara's own state does, so the state is polled separately.
  await vi.waitFor(async () => {
    const state = await mara.ask('GET_MULTIHOST_SYNC_STATE', { serverId: 'cove' });
    expect(state).toMatchObject({ syncRelation: 'synced', uploadWaits: false });
  }, 10_000);
  expect(await ilja.start(serverId)).toMatchObject(works);
  expect(read(ilja)).toBe('an evening without a network');
  await ilja.stop(serverId);
});

it('an evening on a drive that drops out is uploaded as soon as the drive is back', async () => {
  const { id, mara, ilja, serverId } = await shareCove();
  const cove = join(mara.folder, 'cove');
  expect(await mara.start('cove')).toMatchObject(works);
  write(mara, 'the last evening');
  await mara.runtime.stopExistingServer('cove', { waitForFullState: true });
  // An empty folder in place of the real one imitates a drive that is not mounted. Uploading it
  // would replace the world with nothing.
  renameSync(cove, `${cove}.drive`);
  mkdirSync(cove);
  const isTold = () => {
    // The defaults keep the destructuring valid while there is no note yet. The result is then an
    // empty code and empty values, which do not match, and waitFor tries again.
    const [{ code = '', values = {} } = {}] = notesOf(mara) as readonly { code?: string; values?: object }[];
    expect([code, values]).toEqual(['sharedPlayWaits', { detail: expect.stringContaining(cove) }]);
  };
  await vi.waitFor(isTold, { timeout: 40_000 });
  expect(await ilja.start(serverId)).toMatchObject({ failure: { code: 'hostedElsewhere' } });
  expect(await worldOf(id)).toMatchObject({ host: userIdOf(MARA) });
  expect(await mara.ask('GET_MULTIHOST_SYNC_STATE', { serverId: 'cove' })).toMatchObject({
    uploadWaits: true,
  });
  rmSync(cove, { recursive: true });
  renameSync(`${cove}.drive`, cove);
  // The limit is much shorter than the 40 seconds used elsewhere, because the return of the folder
  // must be noticed quickly.
  await vi.waitFor(async () => expect(await worldOf(id)).toMatchObject({ host: null }), { timeout: 12_000 });
  expect(await ilja.start(serverId)).toMatchObject(works);
  expect(read(ilja)).toBe('the last evening');

  // A deleted folder never returns, and the others can host at once.
  write(ilja, 'an evening of Ilja');
  await ilja.runtime.stopExistingServer(serverId, { waitForFullState: true });
  // Here nothing is left at the path, unlike the empty folder above. Waiting would be pointless,
  // so the role is released and Mara can start.
  rmSync(join(ilja.folder, 'cove'), { recursive: true });
  await ilja.settled();
  expect(await mara.start('cove')).toMatchObject(works);
  await mara.stop('cove');
});

it('users do not wait long for a storage that accepts no files', async () => {
  const { id, mara, ilja, serverId } = await shareCove();
  expect(await mara.start('cove')).toMatchObject(works);
  write(mara, 'an evening');
  // Files are refused, while the other requests are still answered. The upload can therefore fail
  // although the network works.
  web.behave({ route: 'PUT /objects/*', refuse: 503 });
  await mara.runtime.stopExistingServer('cove', { waitForFullState: true });
  await vi.waitFor(() => expect(messagesOf(mara)).toEqual(['sharedPlayWaits']), { timeout: 40_000 });
  const begunAt = performance.now();
  // Removing the server would drop the last copy of the evening, so it is refused, with the
  // storage's error in the detail. The time is measured because retries must not keep the user
  // waiting.
  expect(await mara.list.removeServerByIdMain('cove')).toMatchObject({
    success: false,
    failure: { code: 'lastPlayNotSent', values: { detail: expect.stringContaining('(error 503)') } },
  });
  expect(performance.now() - begunAt).toBeLessThan(40_000);
  // Mara is still the host, so her own waiting upload does not prevent her from playing on.
  expect(await mara.start('cove')).toMatchObject(works);
  await mara.runtime.stopExistingServer('cove', { waitForFullState: true });
  web.behave();
  await vi.waitFor(async () => expect(await worldOf(id)).toMatchObject({ host: null }), { timeout: 40_000 });
  expect(await ilja.start(serverId)).toMatchObject(works);
  expect(read(ilja)).toBe('an evening');
  await ilja.stop(serverId);
});

it.each(['stopped', 'running', 'signed out'])(
  'the first version of a shared world is uploaded as soon as possible: %s',
  async (state) => {
    const mara = await openHost(MARA);
    await mara.addServer('cove', { version: '1.21.4', javaPath: 'java' });
    expect(await mara.start('cove')).toMatchObject(works);
    if (state !== 'running') await mara.stop('cove');
    // Linking itself succeeds, but the PATCH requests that belong to the first upload lose their
    // connection. The world is then shared without a first version.
    cloud.behave({ route: 'PATCH /rest/v1/:name', refuse: 'connection' });
    const linked = await mara.ask<{ data: { id: string } }>('LINK_SERVER_FULL', { localServerId: 'cove' });
    expect(linked).toMatchObject(works);
    await vi.waitFor(() => expect(messagesOf(mara)).toEqual(['sharedPlayWaits']), { timeout: 40_000 });
    // The fault is removed while nobody is signed in, so the upload cannot go through before the
    // sign-in that follows.
    if (state === 'signed out') await mara.ask('AUTH_SIGN_OUT');
    cloud.behave();
    if (state === 'signed out') await mara.signIn(MARA);
    // A date in `last` shows that a version has arrived. The host role is free afterwards, except
    // in the 'running' case, where Mara is still playing and must keep it.
    const isSent = async () =>
      expect(await worldOf(linked.data.id)).toMatchObject({
        last: expect.any(Date),
        host: state === 'running' ? userIdOf(MARA) : null,
      });
    await vi.waitFor(isSent, { timeout: 60_000 });
    if (state === 'running') await mara.stop('cove');
  },
);

it('a version replaced by a new world is saved as one backup, however often the upload fails', async () => {
  const { id, mara } = await shareCove();
  // The world is exchanged as a whole, not just edited, so the version in the cloud would be lost
  // without a backup.
  renameSync(join(mara.folder, 'cove/world'), join(mara.folder, 'old-world'));
  mkdirSync(join(mara.folder, 'cove/world'));
  writeFileSync(join(mara.folder, 'cove/world/level.dat'), 'a new world');
  write(mara, 'a new diary');
  web.behave({ route: 'PUT /objects/*', refuse: 403 });
  // The backup is made before the files are sent, so it exists even though the upload fails. The
  // second attempt must find it instead of adding another row.
  for (const _attempt of [1, 2]) {
    expect(await mara.ask('BACKUP_WORLD_RUN', { serverId: 'cove' })).toMatchObject({ success: false });
  }
  const kept = await cloud.query('select name from backups where server_id = $1', [id]);
  expect(kept).toEqual([{ name: 'Before local changes' }]);
});

it.each([
  ['whose cloud stays full', 'cloud-remove-server-user'],
  ['whose cloud stays full', 'external-server-leave'],
  ['without a note of what was sent', 'cloud-remove-server-user'],
])('a member can leave a group %s, and keeps the latest changes: %s', async (problem, channel) => {
  const { id, ilja, serverId } = await shareCove();
  const { registerInvitationHandlers } = await import('../services/online/invitations'); // of Ilja's host
  registerInvitationHandlers();
  expect(await ilja.start(serverId)).toMatchObject(works);
  write(ilja, 'an evening that is nowhere else');
  if (problem === 'whose cloud stays full') {
    web.behave({ route: 'PUT /objects/*', refuse: 403 });
  } else {
    await ilja.runtime.stopExistingServer(serverId, { waitForFullState: true });
    // This deletes the computer's own record of what has been sent. Without it the application
    // cannot tell whether the evening is in the cloud, so it has to ask.
    rmSync(join(ilja.folder, `user-data/shared-worlds/${serverId}.json`));
  }
  const member = { serverId: id, username: userIdOf(ILJA) };
  const isAsked = { success: false, failure: { code: 'lastPlayStaysHere' } };
  expect(await ilja.ask(channel, member)).toMatchObject(isAsked);
  // keepsLastPlay is the user's consent to leave with changes that the group does not have. The
  // folder must stay as it is.
  expect(await ilja.ask(channel, { ...member, keepsLastPlay: true })).toEqual(works);
  expect(read(ilja)).toBe('an evening that is nowhere else');
  // The user is not asked when the membership has already ended.
  expect(await ilja.ask(channel, member)).toEqual(works);
});

it('an unanswered restore is completed or given up, and other members can host again', async () => {
  const { id, mara, ilja, serverId } = await shareCove();
  const entry = { serverId: 'cove', server_id: id };
  await play(ilja, serverId, 'the first evening');
  await mara.ask('CREATE_BACKUP_ENTRY', { ...entry, name: 'First', cloudOnly: true });
  const [backup_time] = await backupTimesOf(id);
  const restore = () => mara.ask('RESTORE_BACKUP_ENTRY', { ...entry, backup_time });
  const route = 'POST /api/cloud/rollback-server';
  await play(ilja, serverId, 'the second evening');
  // With 'done', the backend carries out the request but its answer is lost. The restore has to
  // find out that it has worked and report success.
  web.behave({ route, unanswered: 'done' });
  expect(await restore()).toMatchObject(works);
  expect(read(mara)).toBe('the first evening');
  await mara.settled();

  await play(ilja, serverId, 'the third evening');
  // A 504 leaves open whether the rollback has happened. The role is therefore kept until that is
  // settled.
  web.behave({ route, refuse: 504 });
  expect(await restore()).toMatchObject({ success: false, failure: { code: 'restoreWaits' } });
  expect(await ilja.start(serverId)).toMatchObject({ failure: { code: 'hostedElsewhere' } });
  const { now } = Date;
  const later = vi.spyOn(Date, 'now').mockImplementation(() => now() + 60_000);
  // The clock has to be restored even if the polling times out, or the tests after this one would
  // run a minute ahead.
  try {
    await vi.waitFor(async () => expect(await worldOf(id)).toMatchObject({ host: null }), {
      timeout: 60_000,
    });
  } finally {
    later.mockRestore();
  }
  expect(messagesOf(mara)).toContain('restoreGivenUp');
  // The restore was given up, so the start must bring the newest version, not the backup that the
  // restore had chosen.
  expect(await mara.start('cove')).toMatchObject(works);
  expect(read(mara)).toBe('the third evening');
  await mara.stop('cove');
  expect(await ilja.start(serverId)).toMatchObject(works);
  await ilja.stop(serverId);
});

it('of several backups of one version, only the chosen one is deleted', async () => {
  const { id, mara } = await shareCove();
  const name = (name: string, cloudOnly?: boolean) =>
    mara.ask('CREATE_BACKUP_ENTRY', { serverId: 'cove', server_id: id, name, cloudOnly });
  // Neither a lost answer nor a second request creates a second backup.
  cloud.behave({ route: 'POST /rest/v1/rpc/:name', unanswered: 'done', times: 1 });
  await name('A', true);
  // Two equal requests at the same moment must share one row. Together with the lost answer for A,
  // there would otherwise be up to four rows.
  await Promise.all([name('B'), name('B')]);
  const entries = () =>
    cloud.query<CloudBackupEntry>(
      `select id, name, created_by, server_id, to_json("timestamp") as timestamp from backups
        where server_id = $1 order by name`,
      [id],
    );
  const [a, b] = await entries();
  // Both backups belong to the same version and have the same time, so the time cannot tell them
  // apart. The deletion has to go by the id of the row.
  expect([a?.timestamp, a?.created_by]).toEqual([b?.timestamp, userIdOf(MARA)]);
  expect(await mara.ask('DELETE_BACKUP_ENTRY', b)).toMatchObject(works);
  expect(await entries()).toEqual([a]);
});
