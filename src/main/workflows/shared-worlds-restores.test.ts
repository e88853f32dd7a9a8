/*
 * Checks what restoring a backup does to a shared world, whether the backup lies on the computer,
 * named by its path, or in the cloud, named by its server_id and backup_time. The members play in
 * turns, with a diary text as the mark of a version; then one of them restores, and the diary
 * shows which version a folder holds. The order of the evenings decides which text is in which
 * backup, so moving a step changes what the later expectations prove. A fault set with web.behave
 * lasts until it is called again without arguments.
 */
import { cpSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it, vi } from 'vitest';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { javaWorldFiles } from '../../../sandbox/worlds';
import {
  backupTimesOf,
  cloud,
  type Host,
  notesOf,
  play,
  read,
  shareCove,
  web,
  works,
  write,
} from './testing/shared-hosts';

it('when a member restores a local backup, the newest version is saved as a cloud backup', async () => {
  const { id, mara, ilja, serverId } = await shareCove();
  await play(ilja, serverId, 'the first evening');
  // The backup must be made before Mara's evening, so that it holds 'the first evening'. This
  // channel answers with JSON text, and the restore below needs the path in it.
  const { path } = JSON.parse(await ilja.ask(IPC_CHANNELS.CREATE_BACKUP, serverId, 'manual', 5));
  await play(mara, 'cove', 'an evening of Mara');
  expect(await ilja.start(serverId)).toMatchObject(works);
  // No stop follows this write, so the text exists in Ilja's folder alone. The restore has to save
  // it to the cloud before it overwrites the folder, which Mara's restore further down proves.
  write(ilja, 'an evening of Mara and one of Ilja');
  // The server runs, and its latest changes were not uploaded.
  expect(await ilja.ask(IPC_CHANNELS.RESTORE_BACKUP, path, serverId, false)).toMatchObject(works);
  expect(read(ilja)).toBe('the first evening');
  // The restore can answer before the server is online again, so the status is polled. Stopping
  // earlier would interrupt the restart that is under test.
  await vi.waitFor(() => expect(ilja.runtime.getCachedServerStatus(serverId)?.status).toBe('online'), {
    timeout: 20_000,
  });
  await ilja.stop(serverId);
  await play(ilja, serverId, 'an evening after the restore');
  expect(await mara.start('cove')).toMatchObject(works);
  expect(read(mara)).toBe('an evening after the restore');
  await mara.stop('cove');

  // An empty rest means that the whole sequence has left one cloud backup: the ordinary evenings
  // after the restore added none.
  const [backup_time, ...others] = await backupTimesOf(id);
  expect(others).toEqual([]);
  const entry = { serverId: 'cove', server_id: id, backup_time };
  expect(await mara.ask('RESTORE_BACKUP_ENTRY', entry)).toMatchObject(works);
  expect(read(mara)).toBe('an evening of Mara and one of Ilja');

  // An older game would damage a restored newer world.
  const writeLevel = ({ folder }: Host, version: string) =>
    writeFileSync(join(folder, 'cove/world/level.dat'), javaWorldFiles({ version })['level.dat'] ?? '');
  writeLevel(mara, '1.21.8');
  expect(await mara.ask('CREATE_BACKUP_ENTRY', { serverId: 'cove', server_id: id })).toMatchObject(works);
  // Taking the last entry relies on the times being listed from oldest to newest. The first one is
  // still the backup with the diary of both members.
  const newer = { ...entry, backup_time: (await backupTimesOf(id)).at(-1) };
  await play(mara, 'cove', 'an evening with the older game');
  expect(await mara.ask('RESTORE_BACKUP_ENTRY', newer)).toMatchObject(works);
  expect(await mara.list.getServerRecord('cove')).toMatchObject({ version: '1.21.8' });

  // The same applies when another member has played with a newer game, which the owner may not know yet.
  await play(ilja, serverId, 'an evening of Ilja');
  writeLevel(ilja, '1.21.11');
  await ilja.list.updateServerInList(serverId, { version: '1.21.11' });
  // The cloud row now names an older version than Ilja's record. As text, '1.21.9' sorts after
  // '1.21.11', but part by part 9 is less than 11, so the record must still say 1.21.11 after the
  // next evening.
  await cloud.query("update servers set version = '1.21.9' where id = $1", [id]);
  await play(ilja, serverId, 'another evening of Ilja');
  expect(await ilja.list.getServerRecord(serverId)).toMatchObject({ version: '1.21.11' });
  writeLevel(ilja, '1.21.11');
  expect(await ilja.ask('CREATE_BACKUP_ENTRY', { serverId, server_id: id })).toMatchObject(works);
  // Mara's record was last seen with 1.21.8. Her start has to take over the newer version together
  // with the world.
  expect(await mara.start('cove')).toMatchObject(works);
  expect(await mara.list.getServerRecord('cove')).toMatchObject({ version: '1.21.11' });
  await mara.stop('cove');
});

it('a cloud restore that fails halfway tells the user where the safety copy of the folder is', async () => {
  const { id, mara } = await shareCove();
  const place = { serverId: 'cove', server_id: id };
  expect(await mara.ask('CREATE_BACKUP_ENTRY', { ...place, cloudOnly: true })).toEqual(works);
  await play(mara, 'cove', 'an evening of Mara');
  const [backup_time] = await backupTimesOf(id);
  // The refusal covers file downloads, so the restore gets as far as making the safety copy and
  // then fails.
  web.behave({ route: 'GET /objects/*', refuse: 403 });
  const restored = mara.ask('RESTORE_BACKUP_ENTRY', { ...place, backup_time });
  expect(await restored).toMatchObject({ success: false });
  const notes = notesOf(mara);
  const folder = expect.stringContaining('.pre_cloud_restore_');
  // An exact comparison: one note, with the folder as its single value. A second note about the
  // same failure would break it.
  expect(notes).toEqual([{ code: 'safetyCopyLeft', values: { folder } }]);
  const [note] = notes as readonly { readonly values: { readonly folder: string } }[];
  expect(readFileSync(join(note?.values.folder ?? '', 'world/diary.txt'), 'utf8')).toBe('an evening of Mara');

  // Further attempts use the same copy.
  const restore = () => mara.ask('RESTORE_BACKUP_ENTRY', { ...place, backup_time });
  expect(await restore()).toMatchObject({ success: false });
  web.behave();
  // After two failures this attempt succeeds, and it reports the same folder as the first note. A
  // fresh copy made now could hold a half restored world instead of Mara's evening.
  expect(await restore()).toMatchObject({ success: true, preRestoreSafetyPath: note?.values.folder });
  const safetyCopies = () => readdirSync(mara.folder).filter((name) => name.includes('.pre_cloud_restore_'));
  expect(safetyCopies()).toHaveLength(1);

  // Without a folder, there is nothing to copy.
  rmSync(join(mara.folder, 'cove'), { recursive: true });
  // An exact match again, so the answer may not name a safety copy. The count below stays at one,
  // the copy from before.
  expect(await restore()).toEqual(works);
  expect(safetyCopies()).toHaveLength(1);
  expect(readdirSync(join(mara.folder, 'cove'))).toContain('world');
});

it('a cloud restore starts a running server again, but not one that the user is stopping', async () => {
  const { id, mara } = await shareCove();
  const place = { serverId: 'cove', server_id: id };
  expect(await mara.ask('CREATE_BACKUP_ENTRY', { ...place, cloudOnly: true })).toEqual(works);
  const [backup_time] = await backupTimesOf(id);
  const restore = () => mara.ask('RESTORE_BACKUP_ENTRY', { ...place, backup_time });
  expect(await mara.start('cove')).toMatchObject(works);
  expect(await restore()).toMatchObject(works);
  expect(await mara.start('cove')).toMatchObject(works); // the start that the restore has begun
  // The stop is deliberately not awaited, so that the restore meets a server that is still
  // stopping. If the restore started it again, the user's stop would be undone.
  const stopped = mara.stop('cove');
  expect(await restore()).toMatchObject(works);
  await stopped;
  expect(mara.runtime.isServerActive('cove')).toBe(false);
});

it('a restored local backup is not replaced by the version of another member without a question', async () => {
  const { mara, ilja, serverId } = await shareCove();
  await play(mara, 'cove', 'the town of Mara');
  const { path } = JSON.parse(await mara.ask(IPC_CHANNELS.CREATE_BACKUP, 'cove', 'manual', 5));
  await play(ilja, serverId, 'Ilja has ruined the town');
  expect(await mara.ask(IPC_CHANNELS.RESTORE_BACKUP, path, 'cove', false)).toMatchObject(works);
  await vi.waitFor(async () =>
    expect(await mara.ask('GET_MULTIHOST_SYNC_STATE', { serverId: 'cove' })).toMatchObject({
      syncRelation: 'cloud_ahead',
      canDownload: false,
    }),
  );
  // A plain start must not choose between the restored town and Ilja's version. Passing
  // downloadBeforeStart: false is the answer that keeps the local one, and the stop after it
  // brings the town to Ilja.
  expect(await mara.start('cove')).toMatchObject({ success: false, failure: { code: 'unsentPlay' } });
  expect(await mara.start('cove', { downloadBeforeStart: false })).toMatchObject(works);
  await mara.stop('cove');
  expect(await ilja.start(serverId)).toMatchObject(works);
  expect(read(ilja)).toBe('the town of Mara');
  await ilja.stop(serverId);
});

it('an owner who has restored a local backup cannot end the group before choosing which version to keep', async () => {
  const { id, mara } = await shareCove();
  const { path } = JSON.parse(await mara.ask(IPC_CHANNELS.CREATE_BACKUP, 'cove', 'manual', 5));
  await play(mara, 'cove', 'an evening of Mara');
  expect(await mara.ask(IPC_CHANNELS.RESTORE_BACKUP, path, 'cove', false)).toMatchObject(works);
  const unlink = () => mara.ask('UNLINK_SERVER_FULL', { cloudServerId: id, localServerId: 'cove' });
  // The restored folder differs from the newest cloud version, and ending the group now would
  // delete that version without a decision.
  expect(await unlink()).toMatchObject({ success: false, failure: { code: 'unsentPlayHere' } });
  // Nobody else has played since, so Mara can simply play on. After this evening her folder is the
  // newest version, and the same request succeeds.
  await play(mara, 'cove', 'an evening after the restore');
  expect(await unlink()).toEqual(works);
  expect(read(mara)).toBe('an evening after the restore');
});

// The titles also select the setup: a cause that begins with 'the drive' moves the folder away,
// the other one copies it. Rewording a title can therefore change what is tested.
it.each([
  'the drive of the server was away during the download',
  "the server's folder was restored from the computer's own backup",
])('an old copy never replaces what others have played since, when %s', async (cause) => {
  const { id, mara, ilja, serverId } = await shareCove();
  const cove = join(mara.folder, 'cove');
  const old = join(mara.folder, 'old-copy');
  // Most files of a real world never change.
  mkdirSync(join(cove, 'world/region'));
  // Sixty unchanged files make the old copy almost identical to the newest version. The difference
  // that matters is in the diary, so a comparison by the share of equal files would miss it.
  for (let x = 0; x < 60; x++) writeFileSync(join(cove, `world/region/r.${x}.0.mca`), `terrain ${x}`);
  await play(mara, 'cove', 'an evening of Mara');
  if (cause.startsWith('the drive')) {
    renameSync(cove, old);
    mkdirSync(cove);
  } else cpSync(cove, old, { recursive: true, preserveTimestamps: true });
  await play(ilja, serverId, 'an evening of Ilja');
  expect(await mara.ask('DOWNLOAD_BACKUP', { serverId: 'cove' })).toMatchObject(works);
  await mara.settled();
  expect(read(mara)).toBe('an evening of Ilja');
  // From here on the folder holds Mara's evening again, although this computer has already
  // downloaded Ilja's. Start, upload and unlink must all notice that.
  rmSync(cove, { recursive: true });
  renameSync(old, cove);

  const isAsked = { success: false, failure: { code: 'unsentPlay' } };
  expect(await mara.start('cove')).toMatchObject(isAsked);
  expect(await mara.ask('BACKUP_WORLD_RUN', { serverId: 'cove' })).toMatchObject({
    failure: { code: 'sharedCopyOld' },
  });
  const unlink = () => mara.ask('UNLINK_SERVER_FULL', { cloudServerId: id, localServerId: 'cove' });
  expect(await unlink()).toMatchObject({ success: false, failure: { code: 'unsentPlayHere' } });
  // Keeping the old copy is allowed once the player has chosen it. Ilja's evening is then no
  // longer the newest version but a backup, which he restores below.
  expect(await mara.start('cove', { downloadBeforeStart: false })).toMatchObject(works);
  await mara.stop('cove');
  expect(await ilja.start(serverId)).toMatchObject(works);
  expect(read(ilja)).toBe('an evening of Mara');
  await ilja.stop(serverId);
  const [backup_time] = await backupTimesOf(id);
  expect(await ilja.ask('RESTORE_BACKUP_ENTRY', { serverId, server_id: id, backup_time })).toMatchObject(
    works,
  );
  expect(read(ilja)).toBe('an evening of Ilja');
});
