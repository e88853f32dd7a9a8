/*
 * Checks that a slow or unanswered request from one computer does no harm to what another computer
 * does with the same world in the meantime. The tests send a request without awaiting it, wait
 * with `reached` until it has arrived, change the host role or the clock, call `release`, and only
 * then await the answer. That order is needed: awaiting the answer before the release would wait
 * for something that cannot come. The cloud row and the diary in the folder show the outcome.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it, vi } from 'vitest';
import { userIdOf } from '../../../sandbox/backend';
import {
  backupTimesOf,
  cloud,
  type Host,
  MARA,
  play,
  read,
  shareCove,
  web,
  works,
  worldOf,
  write,
} from './testing/shared-hosts';

/* Deletions and restores that continue after another computer has become the host, or whose answer is lost. */

const fails = (code: string) => ({ success: false, failure: { code } });
/**
 * The local id is fixed to 'cove', which is the server's id on Mara's computer. Ilja's copy has
 * the id that shareCove returns as serverId.
 */
const unlink = (host: Host, cloudServerId: string) =>
  host.ask('UNLINK_SERVER_FULL', { cloudServerId, localServerId: 'cove' });

/** Gives the host role to another computer of the account, or releases it. */
const moveRole = (id: string, install: string | null) =>
  cloud.query(
    `update multihost_servers set host_install_id = $2::text, host_user_id = case when $2::text is null then null else $3::uuid end
      where id = $1`,
    [id, install, userIdOf(MARA)],
  );

/** Holds back the answers of a route until `release` is called. `reached` resolves at the first request. */
function holdAnswers(standIn: typeof cloud | typeof web, route: string, path: string) {
  // Requests made before this point are skipped below. Otherwise an earlier download with the same
  // path would count as the awaited one, and `reached` would resolve too soon.
  const before = standIn.requests.length;
  // The empty function is replaced at once, because a promise runs its executor synchronously.
  // `release` therefore calls the real resolve function.
  let answerAll = () => {};
  const isReleased = new Promise<void>((resolve) => {
    answerAll = resolve;
  });
  standIn.behave({ route, until: isReleased });
  const isAsked = () => standIn.requests.slice(before).some((request) => request.path.includes(path));
  return {
    reached: () => vi.waitFor(() => expect(isAsked()).toBe(true), { timeout: 20_000 }),
    release: () => {
      // The rule is removed before the held answers go out, so that requests which follow from
      // those answers no longer meet it.
      standIn.behave();
      answerAll();
    },
  };
}

/** Moves the clock forward, as if the computer had been asleep. */
function setClock(laterMs: number) {
  // The real function is taken before the spy replaces it. Calling Date.now inside the mock would
  // call the mock again without end. The shifted clock keeps running, and the caller has to
  // restore it.
  const now = Date.now.bind(Date);
  return vi.spyOn(Date, 'now').mockImplementation(() => now() + laterMs);
}

async function keepBackup(mara: Host, id: string) {
  const entry = { serverId: 'cove', server_id: id };
  expect(await mara.ask('CREATE_BACKUP_ENTRY', { ...entry, name: 'First', cloudOnly: true })).toEqual(works);
  const [backup_time] = await backupTimesOf(id);
  return { ...entry, backup_time };
}

it('only the current host can delete the world from the cloud, after downloading the newest version', async () => {
  const { id, mara, ilja, serverId } = await shareCove();
  await play(ilja, serverId, 'an evening of Ilja');
  // Mara lacks Ilja's evening, so her unlink has to download it first. Holding the files stops her
  // in the middle of that step.
  const files = holdAnswers(web, 'GET /objects/*', '/objects/');
  const answer = unlink(mara, id);
  await files.reached();
  // With the role released, Ilja can play once more, which makes the version that Mara is
  // downloading outdated. Her folder must end with 'the last evening of Ilja', so one download is
  // not enough.
  await moveRole(id, null);
  await play(ilja, serverId, 'the last evening of Ilja');
  expect(await ilja.list.removeServerByIdMain(serverId)).toEqual(works);
  files.release();
  expect(await answer).toEqual(works);
  expect(await worldOf(id)).toBeUndefined();
  expect(read(mara)).toBe('the last evening of Ilja');
});

it('no other member can play while an unanswered request may still delete the world', async () => {
  const { id, mara, ilja, serverId } = await shareCove();
  await play(ilja, serverId, 'an evening of Ilja');
  // With 'late', the request is carried out when web.catchUp is called, not now. Until then the
  // world still exists, but may vanish at any moment.
  web.behave({ route: 'DELETE /api/cloud/delete-server', unanswered: 'late' });
  expect(await unlink(mara, id)).toMatchObject(fails('unlinkUnanswered'));
  web.behave();
  await mara.settled();
  // Mara keeps the host role while the outcome is open. If Ilja could start, the late deletion
  // would remove the world under his running game.
  expect(await ilja.start(serverId)).toMatchObject(fails('hostedElsewhere'));
  expect(await mara.list.removeServerByIdMain('cove')).toMatchObject(fails('unlinkUnanswered'));
  await web.catchUp();
  expect(await worldOf(id)).toBeUndefined();
  expect(read(mara)).toBe('an evening of Ilja');
  // The world is already gone, so repeating the request has to succeed and finish the work on
  // Mara's side.
  expect(await unlink(mara, id)).toEqual(works);
});

it('other members can play at once after a refused deletion, and after a time limit if it was not answered', async () => {
  const { id, mara, ilja, serverId } = await shareCove();
  const route = 'DELETE /api/cloud/delete-server';
  // A refusal is a definite answer: the world will not be deleted by this request, so the role can
  // be given back without waiting for a time limit.
  web.behave({ route, refuse: 403 });
  expect(await unlink(mara, id)).toMatchObject({ success: false });
  web.behave({ route, unanswered: 'late' });
  await mara.settled();
  await play(ilja, serverId, 'an evening of Ilja');

  expect(await unlink(mara, id)).toMatchObject(fails('unlinkUnanswered'));
  web.behave();
  await mara.settled();
  expect(await worldOf(id)).toMatchObject({ host: userIdOf(MARA) });
  // Before the jump Mara is still the host. Eleven minutes later her next round of work gives the
  // role back, and Ilja can play.
  const clock = setClock(11 * 60_000);
  await mara.settled();
  clock.mockRestore();
  await play(ilja, serverId, 'another evening of Ilja');

  // Mara closes the application, and may never start it again. Other members can play nevertheless.
  web.behave({ route, unanswered: 'late' });
  expect(await unlink(mara, id)).toMatchObject(fails('unlinkUnanswered'));
  web.behave();
  await mara.endWorlds();
  await play(ilja, serverId, 'the last evening of Ilja');
});

it('a computer that has lost the host role can neither restore a backup nor start a game', async () => {
  const { id, mara, ilja, serverId } = await shareCove();
  const entry = await keepBackup(mara, id);
  await mara.settled();
  await play(ilja, serverId, 'an evening of Ilja');
  const before = await worldOf(id);
  // Ilja's evening is newer than Mara's backup, so the restore first saves it as a backup. It is
  // held at that step, before anything has been rolled back.
  const backup = holdAnswers(cloud, 'POST /rest/v1/rpc/:name', 'create_backup');
  const restored = mara.ask('RESTORE_BACKUP_ENTRY', entry);
  await backup.reached();
  // The role goes to another installation of the same account. The user id still matches Mara, so
  // a check of the user alone would not notice the loss.
  await moveRole(id, 'laptop');
  backup.release();
  expect(await restored).toMatchObject(fails('hostedElsewhere'));
  // An unchanged time of the last version shows that nothing was rolled back, and the next check
  // that no safety copy stays behind.
  expect((await worldOf(id))?.last).toEqual(before?.last);
  expect(readdirSync(mara.folder).filter((name) => name.includes('pre_cloud_restore'))).toEqual([]);

  await moveRole(id, null);
  const files = holdAnswers(web, 'GET /objects/*', '/objects/');
  const started = mara.start('cove');
  await files.reached();
  await moveRole(id, 'laptop');
  const clock = setClock(60_000);
  files.release();
  expect(await started).toMatchObject(fails('hostedElsewhere'));
  clock.mockRestore();
  await moveRole(id, null);
});

it('a running restore ends before the group is deleted, and two requests delete it once', async () => {
  const { id, mara, ilja, serverId } = await shareCove();
  write(mara, 'the first evening');
  expect(await mara.ask('BACKUP_WORLD_RUN', { serverId: 'cove' })).toMatchObject(works);
  const entry = await keepBackup(mara, id);
  await mara.settled();
  await play(ilja, serverId, 'an evening of Ilja');
  // The restore is held at its decisive request, so both deletions arrive while it is still
  // running.
  const rollBack = holdAnswers(web, 'POST /api/cloud/rollback-server', 'rollback-server');
  const restored = mara.ask<{ readonly preRestoreSafetyPath: string }>('RESTORE_BACKUP_ENTRY', entry);
  await rollBack.reached();
  const endings = Promise.all([unlink(mara, id), unlink(mara, id)]);
  rollBack.release();
  // Both callers get a success although there is one world to delete. The second must not fail
  // because the first was faster.
  expect(await endings).toEqual([works, works]);
  expect(await restored).toMatchObject(works);
  expect(read(mara)).toBe('the first evening');
  expect(await worldOf(id)).toBeUndefined();
});

it.each(['region', 'level.dat'])(
  'missing files of the newest copy are downloaded before the world is deleted from the cloud: %s',
  async (gone) => {
    const { id, mara } = await shareCove();
    const world = join(mara.folder, 'cove/world');
    mkdirSync(join(world, 'region'), { recursive: true });
    for (const x of [0, 1, 2]) writeFileSync(join(world, `region/r.${x}.0.mca`), `region ${x}`);
    expect(await mara.ask('BACKUP_WORLD_RUN', { serverId: 'cove' })).toMatchObject(works);
    await mara.settled();
    // `gone` is a folder in one case and a file in the other, and the recursive option covers
    // both. Unlinking now without a download would delete the last complete copy.
    rmSync(join(world, gone), { recursive: true });
    expect(await unlink(mara, id)).toEqual(works);
    // Both files are checked in both cases, so the test also fails if fetching the missing part
    // damages the part that was still there.
    expect(readFileSync(join(world, 'region/r.2.0.mca'), 'utf8')).toBe('region 2');
    expect(existsSync(join(world, 'level.dat'))).toBe(true);
  },
);
