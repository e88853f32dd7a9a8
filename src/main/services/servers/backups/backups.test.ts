/*
 * Drives the backup and restore handlers the way a window does: a test adds a server, asks over a
 * channel, then compares the answer, the messages that the page received and the files on disk.
 * One setup serves the whole run, so servers have ids of their own and updates are filtered by
 * server. Handlers and schedules are registered once, after the setup is ready. Some tests ask the
 * control service directly, which leaves a finished restore that the application has not yet taken
 * into its record. Effects that follow after an answer are polled for, not read once.
 */
import { createHash } from 'node:crypto';
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmdirSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { stubTemporaryFolder } from '#node/testing/machine';
import type { RestoreState } from '#shared/types/contract/servers/backups';
import type { BackupInfo } from '#shared/types/control/backups';
import type { StoredServer } from '#shared/types/server-record';
import { preload } from '../../../../../sandbox/preload';
import { javaWorldFiles, putFiles } from '../../../../../sandbox/worlds';
import { zipOf } from '../../../../../sandbox/zip';
import { setUpServers } from '../running/testing/setup';

vi.setConfig({ testTimeout: 120_000 });

const HOUR = 3_600_000;
let setup: Awaited<ReturnType<typeof setUpServers>>;
/**
 * The type import is erased when compiled, so it loads nothing. The module itself is imported in
 * `beforeAll`, after `setUpServers` has finished, and is evaluated in the environment that the
 * setup leaves behind.
 */
let backups: typeof import('.');
beforeAll(async () => {
  setup = await setUpServers();
  backups = await import('.');
  const { restoreBackup } = await import('../../../workflows/restore-backup');
  backups.registerBackupHandlers({ restoreWorkflow: restoreBackup });
  backups.followBackupSchedules();
});
afterAll(() => setup.leave());

/**
 * A handler that throws does not make this reject: the tests get its failure as a text that begins
 * with "refused: ".
 */
const ask = (channel: string, ...args: readonly unknown[]) => setup.page.ask(channel, ...args);
/**
 * The newest list that the page got for this server. It is undefined as long as none was sent,
 * which differs from an empty list.
 */
const told = (id: string) =>
  setup.page
    .received<{ serverId: string; backups: readonly BackupInfo[] }>('backups-updated')
    .findLast(({ serverId }) => serverId === id)?.backups;
/** How the last restore of a server has ended. */
const ended = (id: string) =>
  setup.page.until(() => {
    // The callback gives false until the newest state has ended and then the state itself, so
    // callers can read its fields. After an earlier restore of the same server it can return that
    // older end at once.
    const last = setup.page
      .received<RestoreState>('restore-updated')
      .findLast(({ serverId }) => serverId === id);
    return last?.stage === 'ended' && last;
  });
const put = (folder: string, name: string, text: string) => {
  mkdirSync(join(folder, 'world'), { recursive: true });
  writeFileSync(join(folder, 'world', name), text);
};

// A plain file takes the place of the default `backups` folder, so reading it as a folder fails.
// An empty list would look like lost backups, hence no list may reach the page at all.
it('reports an unreadable backup folder instead of an empty one', async () => {
  const folder = await setup.addServer('unplugged');
  writeFileSync(join(folder, 'backups'), 'no folder');
  expect(await ask('subscribe-backups', 'unplugged')).toMatchObject({ success: false });
  expect(told('unplugged')).toBeUndefined();
});

it('makes, lists, restores and deletes backups of a running server', async () => {
  const folder = await setup.addServer('played', { maxBackupsToKeep: 20 });
  put(folder, 'house.txt', 'built');
  mkdirSync(join(folder, 'backups'));
  // An archive with the `temp-` prefix counts as unfinished. Subscribing has to remove it from the
  // folder, not merely hide it from the list.
  writeFileSync(join(folder, 'backups', 'temp-backup-1-manual.zip'), 'cut off');
  await ask('subscribe-backups', 'played');
  expect([told('played'), readdirSync(join(folder, 'backups'))]).toEqual([[], []]);
  await setup.runtime.startExistingServer('played');

  // Both requests are sent before either is answered. One makes the archive and the other is
  // skipped, but which of them wins is not fixed.
  const answers = await Promise.all([ask('create-backup', 'played'), ask('create-backup', 'played')]);
  // Puts the skipped answer last. The comparison looks at its first argument alone, which is
  // enough for two answers of which exactly one is skipped, but would not order a longer list.
  const [made, second] = answers
    .map((answer) => JSON.parse(String(answer)))
    .sort((a) => (a.skipped ? 1 : -1));
  expect(made).toEqual({ path: expect.stringMatching(/-manual\.zip$/), size: expect.any(String) });
  expect(second).toEqual({ skipped: true, reason: 'Backup already running for server played' });
  await setup.page.until(() => told('played')?.length === 1);
  expect(await ask('list-backups', 'played')).toEqual(told('played'));

  put(folder, 'house.txt', 'burnt down');
  // An empty file is no archive, and it lies outside the backup folder. The restore must fail
  // before the server is stopped, so the last status stays `online`.
  const elsewhere = join(setup.folder, 'other.zip');
  writeFileSync(elsewhere, '');
  expect(await ask('restore-backup', elsewhere, 'played')).toMatch(
    /^refused: Backup restoration failed: .* \(ID: /,
  );
  expect(setup.page.statuses('played').at(-1)).toBe('online');
  expect(await ask('restore-backup', made.path, 'played')).toEqual({
    success: true,
    message: 'Backup restored successfully.',
  });
  expect(readFileSync(join(folder, 'world', 'house.txt'), 'utf8')).toBe('built');
  // The answer to the restore does not prove that the server runs again, so the stop and the new
  // start are awaited through the statuses.
  await setup.page.until(() => setup.page.statuses('played').join().endsWith('offline,starting,online'));

  expect(await ask('delete-backup', made.path, 'played')).toMatch(
    /^Successfully deleted backup \([\d.]+ K?B\)$/,
  );
  await setup.page.until(() => told('played')?.length === 0);
});

it('a damaged backup does not stop the server', async () => {
  await setup.addServer('busy');
  const { path } = JSON.parse(String(await ask('create-backup', 'busy')));
  // A zip archive ends with its directory, whose closing record takes at least 22 bytes. Cutting
  // off 40 bytes destroys that record while the file still exists and begins like a valid archive.
  writeFileSync(path, readFileSync(path).subarray(0, -40));
  await setup.runtime.startExistingServer('busy');
  expect(await ask('restore-backup', path, 'busy')).toMatch(
    / is damaged or incomplete and cannot be restored\. /,
  );
  // No `stopping` or `offline` may appear: the archive has to be checked before the server is
  // touched.
  expect(setup.page.statuses('busy')).toEqual(['starting', 'online']);
});

// The second column brings the server into a state in which a start is under way or due. It
// returns the pending answer inside an object, because an async function that returned the promise
// itself would wait for it, and the restore would then come too late to interrupt anything.
it.each<[string, (id: string) => Promise<{ readonly answer?: Promise<unknown> }>]>([
  ['starts', async (id) => ({ answer: setup.runtime.startExistingServer(id) })],
  [
    'restarts',
    async (id) => {
      await setup.runtime.startExistingServer(id);
      const answer = setup.runtime.restartExistingServer(id);
      // The restore has to arrive in the middle of the restart, after the stop has begun and
      // before the new start.
      await setup.page.until(() => setup.page.statuses(id).at(-1) === 'stopping');
      return { answer };
    },
  ],
  [
    'is about to restart after a crash',
    async (id) => {
      await setup.runtime.startExistingServer(id);
      // Ends the server from within, which counts as a crash. The `offline` status marks the gap
      // before the automatic restart that `autoRestartOnCrash` asks for.
      await setup.runtime.sendCommand(id, 'exit 1');
      await setup.page.until(() => setup.page.statuses(id).at(-1) === 'offline');
      return {};
    },
  ],
])('a server that %s runs after a restore', async (what, begin) => {
  const id = what.replaceAll(' ', '-');
  const folder = await setup.addServer(id, { autoRestartOnCrash: true }, { saveMs: 1000 });
  put(folder, 'house.txt', 'built');
  const { path } = JSON.parse(String(await ask('create-backup', id)));
  put(folder, 'house.txt', 'burnt down');
  const { answer } = await begin(id);
  expect(await ask('restore-backup', path, id)).toMatchObject({ success: true });
  expect(readFileSync(join(folder, 'world', 'house.txt'), 'utf8')).toBe('built');
  // The restore starts the server itself and reports this in its final state, also in the crash
  // case, where no request to start is pending.
  expect((await ended(id)).start).toEqual({ success: true });
  // The start or restart that the restore interrupted must still be answered with success, and not
  // hang or fail.
  if (answer) expect(await answer).toEqual({ success: true });
  await setup.runtime.stopExistingServer(id);
});

it('neither backs up nor restores while a drive is disconnected', async () => {
  const drive = join(setup.folder, 'backup drive');
  const backupPath = join(drive, 'backups');
  mkdirSync(backupPath, { recursive: true });
  const folder = await setup.addServer('mounted', { backupPath, lastStartedAt: 1 });
  const { path } = JSON.parse(String(await ask('create-backup', 'mounted')));
  // Imitates a disconnected drive whose mount point remains: the content is renamed away and an
  // empty folder takes its place. A check that the folder exists would therefore pass. The
  // returned function undoes both steps.
  const unplug = (place: string) => {
    renameSync(place, `${place} unplugged`);
    mkdirSync(place);
    return () => {
      rmdirSync(place); // fails if anything was written there
      renameSync(`${place} unplugged`, place);
    };
  };
  // `drive` is now empty, so `backupPath` inside it is missing. Creating the folder anew would
  // hide the archives once the drive returns, so the backup has to fail, while listing gives an
  // empty list.
  const plugIn = unplug(drive);
  expect(await ask('create-backup', 'mounted')).toContain(`${backupPath} is not there.`);
  expect(await ask('list-backups', 'mounted')).toEqual([]);
  // The archive must be reachable again before the server folder is taken away. Otherwise the
  // restore could be refused because of the missing archive and would prove nothing about the
  // server folder.
  plugIn();
  const plugInServer = unplug(folder);
  const isAway = `There are no files of mounted in ${folder}.`;
  expect(await ask('create-backup', 'mounted')).toContain(isAway);
  expect(await ask('restore-backup', path, 'mounted')).toContain(isAway);
  plugInServer();
  expect(await ask('restore-backup', path, 'mounted')).toMatchObject({ success: true });
});

it('clears a backup from the list that was deleted outside, but none on a disconnected drive', async () => {
  const backupPath = join(setup.folder, 'drive', 'backups');
  await setup.addServer('cleared', { backupPath });
  // This file is never created, as if someone had deleted it outside the application. Its folder
  // exists and holds `kept.zip`, so the absence is certain and the deletion succeeds with a size
  // of 0 B.
  const path = join(backupPath, 'gone.zip');
  putFiles(backupPath, { 'kept.zip': '' });
  expect(await ask('delete-backup', path, 'cleared')).toBe('Successfully deleted backup (0 B)');
  // With the whole folder gone, a missing file proves nothing, as it may still exist on the drive.
  // The same request must now fail.
  renameSync(join(setup.folder, 'drive'), join(setup.folder, 'unplugged drive'));
  const isMissing = `${backupPath} is not there.`;
  expect(await ask('delete-backup', path, 'cleared')).toContain(isMissing);
  expect(await ask('subscribe-backups', 'cleared')).toMatchObject({
    error: expect.stringContaining(isMissing),
  });
});

it('deletes no old backups in a folder that another server uses too', async () => {
  const backupPath = join(setup.folder, 'common-backups');
  const old = [1, 2, 3].map((day) => `backup-2026-01-0${day}T00-00-00-000Z-automatic.zip`);
  putFiles(backupPath, Object.fromEntries(old.map((name) => [name, ''])));
  put(await setup.addServer('joined', { backupPath }), 'house.txt', 'built');
  // The trailing slash makes the two paths differ as texts although they name the same folder. The
  // comparison between servers has to see through that.
  await setup.addServer('earlier', { backupPath: `${backupPath}/` });
  // The last argument asks to keep a single backup. With three old archives in the folder, that
  // would delete all three if the folder belonged to this server alone.
  const back = async () => JSON.parse(String(await ask('create-backup', 'joined', 'automatic', 1)));
  expect(await back()).toMatchObject({
    problem: { code: 'backupFolderShared', values: { folder: backupPath, server: 'earlier' } },
  });
  // Three old archives plus the new one: the backup is made, and `problem` tells why nothing was
  // cleared away.
  expect(readdirSync(backupPath)).toEqual([...old, expect.stringMatching(/automatic/)]);
  // The other server may be writing this archive.
  const unfinished = 'temp-backup-1-automatic.zip';
  putFiles(backupPath, { [unfinished]: '' });
  const service = await setup.services.getOrSpawnMcConnectionForServerId('joined');
  // Goes straight to the control service, with the flag set by hand, to show that the service
  // itself spares unfinished archives in a shared folder.
  const request = { type: 'automatic', backupsRoot: backupPath, isFolderShared: true } as const;
  await setup.services.askService(service, 'POST /backups', { body: request });
  expect(readdirSync(backupPath)).toContain(unfinished);

  // The folder stays on disk because `joined` still uses it. It is reported as it was entered,
  // with the slash.
  expect(await setup.list.removeServerByIdMain('earlier')).toMatchObject({
    leftFolders: [`${backupPath}/`],
  });
  expect(await back()).not.toHaveProperty('problem');
  // Now `joined` is the sole user of the folder, so the limit of one applies: the old archives,
  // the earlier new one and the unfinished file are gone.
  expect(readdirSync(backupPath)).toHaveLength(1);
});

it('updates the window after backups or their server have moved', async () => {
  stubTemporaryFolder(join(setup.folder, 'tmp')); // the real temporary folder is no allowed place for servers
  const folder = await setup.addServer('on the way');
  putFiles(folder, { 'backups/first.zip': '' });
  await ask('subscribe-backups', 'on the way');
  const move = async (channel: string, request: object) => {
    await ask(channel, { serverId: 'on the way', ...request });
    // A record without a backup path means the `backups` folder inside the server folder. The
    // default can use `serverPath` because destructuring fills the names from left to right.
    const { serverPath = '', backupPath = join(serverPath, 'backups') } =
      (await setup.list.getServerRecord('on the way')) ?? {};
    await vi.waitFor(() =>
      expect(told('on the way')).toMatchObject([{ path: join(backupPath, 'first.zip') }]),
    );
    return backupPath;
  };
  const along = await move('update-server-path', { newPath: join(setup.folder, 'new-place') });
  // `newPath` names the parent: the server gets a folder of its own below it, and the backups
  // inside the server folder move along.
  expect(along).toBe(join(setup.folder, 'new-place', 'on-the-way', 'backups'));
  await move('update-backup-path', { newBackupPath: join(setup.folder, 'new-backups') });
});

it('a folder cannot be moved or removed during its backup, but the server can stop', async () => {
  const folder = await setup.addServer('large');
  // Random text repeated 100,000 times gives files of roughly a megabyte. Forty of them keep the
  // backup busy long enough for the removal and the stop to fall into it.
  for (let part = 0; part < 40; part++)
    put(folder, `${part}.dat`, Math.random().toString(36).repeat(100_000));
  await setup.runtime.startExistingServer('large');
  const backup = ask('create-backup', 'large');
  // The request has only been sent so far. Without this wait, the removal could come before the
  // backup has claimed the folder and would succeed.
  await vi.waitFor(() => expect(setup.list.isBackupUnderWay('large')).toBe(true));
  expect(await setup.list.removeServerByIdMain('large')).toMatchObject({
    success: false,
    error: 'large is being backed up. Wait until that is finished.',
  });
  // Stopping must not be blocked by the backup, nor break it: the backup still ends with a path.
  await setup.runtime.stopExistingServer('large', { waitForFullState: true });
  expect(JSON.parse(String(await backup))).toHaveProperty('path');
});

it('the application waits for a running backup before it ends', async () => {
  const folder = await setup.addServer('closing');
  for (let part = 0; part < 20; part++)
    put(folder, `${part}.dat`, Math.random().toString(36).repeat(100_000));
  const { quitSteps } = await import('../../../workflows/quit');
  const step = quitSteps.find(({ name }) => name === 'finish uploads and backups');
  const backup = ask('create-backup', 'closing').then((made) => JSON.parse(String(made)));
  // Polls every millisecond, because a short backup could begin and end between two polls at the
  // default interval.
  await vi.waitFor(() => expect(setup.list.isBackupUnderWay('closing')).toBe(true), { interval: 1 });
  const { signal } = new AbortController();
  const end = Promise.resolve(step?.run({ secondRequest: signal } as never, signal));
  // If the quit step ended first, the race would give its undefined result and the check would
  // fail. The same happens if no step has that name, as `step?.run` is then undefined and resolves
  // at once.
  expect(await Promise.race([backup, end])).toHaveProperty('path');
  await end;
  expect(setup.page.received('AUTH_SIGN_OUT_WAIT')).toMatchObject([
    { header: 'Closing App' },
    { done: true },
  ]);
});

it('makes no backup while the new version of a shared world replaces the old one', async () => {
  put(await setup.addServer('shared'), 'house.txt', 'built');
  const { signal } = new AbortController();
  const create = async () => JSON.parse(String(await ask('create-backup', 'shared')));
  const first = create();
  await vi.waitFor(() => expect(setup.list.isBackupUnderWay('shared')).toBe(true), { interval: 1 });
  // Resolves once the running backup has ended, and keeps new ones from starting until the
  // returned function is called.
  const resumeBackups = await setup.list.pauseBackups('shared', signal);
  // A plain value in a race counts as settled at once. `first` can win only because it stands
  // earlier in the list and has already settled, which shows that the pause waited for it.
  expect(await Promise.race([first, 'still running'])).toHaveProperty('path');
  expect(await create()).toMatchObject({ skipped: true });
  resumeBackups();
  expect(await create()).toHaveProperty('path');
});

it('refuses other operations on a server during a restore, with the reason', async () => {
  put(await setup.addServer('restored'), 'house.txt', 'built');
  const { path } = JSON.parse(String(await ask('create-backup', 'restored')));
  const restoring = ask('restore-backup', path, 'restored');
  // The two other requests must meet the lock of the restore. Sent earlier, they might win the
  // folder themselves.
  await vi.waitFor(() => expect(setup.list.isServerFolderLocked('restored')).toBe(true), { interval: 1 });
  const [backup, start] = await Promise.all([
    ask('create-backup', 'restored'),
    setup.runtime.startExistingServer('restored'),
  ]);
  const failure = { code: 'serverBeingRestored' };
  // A backup during a restore counts as skipped, not failed, so the answer is JSON with the reason
  // and no refusal.
  expect(JSON.parse(String(backup))).toMatchObject({ skipped: true, failure });
  expect(start).toMatchObject({ success: false, failure });
  expect(await restoring).toMatchObject({ success: true });
});

it('restores nothing while mods are being installed, which the restore would cut off', async () => {
  put(await setup.addServer('growing'), 'house.txt', 'built');
  const { path } = JSON.parse(String(await ask('create-backup', 'growing')));
  const restore = () => ask('restore-backup', path, 'growing');
  // `withInstallation` marks the server as installing while `restore` runs and passes its answer
  // on. The same restore succeeds directly afterwards, so the mark is gone by then.
  expect(await setup.list.withInstallation('growing', restore)).toContain('are being installed in growing');
  expect(await restore()).toMatchObject({ success: true });
});

it('cancels a restore and keeps the content of the server', async () => {
  const folder = await setup.addServer('regretted');
  put(folder, 'house.txt', 'built');
  const { path } = JSON.parse(String(await ask('create-backup', 'regretted')));
  put(folder, 'house.txt', 'extended');
  const restoring = ask('restore-backup', path, 'regretted');
  // Sent while the restore is still pending. Cancelling is confirmed separately, and the request
  // to restore then ends with a refusal of its own.
  expect(await ask('cancel-restore', 'regretted')).toEqual({ success: true });
  expect(await restoring).toMatch(/^refused: The server is as it was/);
  expect(readFileSync(join(folder, 'world', 'house.txt'), 'utf8')).toBe('extended');
  // A cancellation applies to the restore it hit and must not stop the next one.
  expect(await ask('restore-backup', path, 'regretted')).toMatchObject({ success: true });
});

it.each([
  [
    'moved',
    'update-server-path',
    (id: string) => ({ serverId: id, newPath: join(setup.folder, 'elsewhere') }),
  ],
  ['copied', 'copy-server', (id: string) => ({ serverId: id })],
])('completes an interrupted restore before the server is %s', async (id, channel, request) => {
  stubTemporaryFolder(join(setup.folder, 'tmp')); // the real temporary folder is no allowed place for servers
  const folder = await setup.addServer(id);
  put(folder, 'house.txt', 'half old, half restored');
  // Builds by hand what an interrupted restore leaves next to the server folder: the new content,
  // the old content and a note that ties both to the server. The server folder itself holds a
  // mixture that must not be moved or copied.
  put(join(setup.folder, 'vezorivarive-restore-swap-7'), 'house.txt', 'restored');
  put(join(setup.folder, 'old-server-7'), 'house.txt', 'old');
  const note = { folder: id, pid: 0, state: 'in place', kept: [] };
  writeFileSync(join(setup.folder, 'vezorivarive-restore-swap-7.json'), JSON.stringify(note));
  const answer = [await ask(channel, request(id))].flat() as readonly StoredServer[];
  // The answer may be one record or a list, which `flat` evens out. A move is looked up by id. A
  // copy has a new id, so the condition accepts the first record there.
  const { serverPath = '' } = answer.find((server) => server.id === id || channel === 'copy-server') ?? {};
  expect(serverPath).not.toBe(folder);
  expect(readFileSync(join(serverPath, 'world', 'house.txt'), 'utf8')).toBe('restored');
  // Neither the two folders nor the note may remain, or the restore could be completed again
  // later.
  expect(readdirSync(setup.folder).join()).not.toMatch(/-7/);
});

const FAULTS = new URL('../../../../../mc_server/src/backups/testing/faults.mjs', import.meta.url);

/** Starts a control service that dies when a restored folder is in place. */
async function startDyingService(id: string): Promise<object> {
  // A process gets its environment when it starts, so the variables reach a service that is
  // spawned now but not one that already runs. They are removed right after, so the service that
  // replaces the dead one starts without the fault.
  vi.stubEnv('NODE_OPTIONS', preload(FAULTS));
  vi.stubEnv('FAULTS', JSON.stringify([{ at: 'unlink .*old-server', code: 'DIES' }]));
  const service = await setup.services.getOrSpawnMcConnectionForServerId(id);
  vi.unstubAllEnvs();
  return service;
}

/** Asks only the control service, as if the application had ended during the restore. */
async function restoreUnattended(id: string, backupPath: string): Promise<void> {
  // The restore handler of the application is bypassed, so the files are replaced but the record
  // of the server stays as it was until a later step catches up.
  const service = await setup.services.getOrSpawnMcConnectionForServerId(id);
  await setup.services.askService(service, 'POST /backups/restore', { body: { backupPath } });
}

/**
 * `toEqual` also rejects an additional `question`, so this shows that the restored version needs
 * no decision by the user.
 */
const byUser = async (id: string, path: string) =>
  expect(await ask('restore-backup', path, id)).toEqual({ success: true, message: expect.any(String) });

// The columns are the title, whether the backup notes which program it holds, the version expected
// in the record, and the way the restore is run.
it.each<[string, boolean, string, (id: string, path: string) => Promise<unknown>]>([
  ['the program that it brings back', true, '1.21.11', byUser],
  ['the world, if the backup names no version', false, '1.21.10', byUser],
  [
    'the program, although the control service dies',
    true,
    '1.21.11',
    async (id, path) => {
      const service = await startDyingService(id);
      await byUser(id, path);
      // Another connection than before shows that the first service has died and the restore was
      // completed with a new one.
      expect(await setup.services.getOrSpawnMcConnectionForServerId(id)).not.toEqual(service);
    },
  ],
  [
    'the program, when the application starts again',
    true,
    '1.21.11',
    async (id, path) => {
      await restoreUnattended(id, path);
      await setup.list.finishInterruptedRestores();
    },
  ],
  [
    'the program, when the server starts after an unattended restore',
    true,
    '1.21.11',
    async (id, path) => {
      await restoreUnattended(id, path);
      await setup.runtime.startExistingServer(id);
    },
  ],
])('a restore updates the record: its mods, and the version of %s', async (what, isNoted, version, run) => {
  const id = what.replace(/\W+/g, '-');
  const mod = { type: 'mod', source: 'modrinth', id: 'L', name: 'Lantern', fileName: 'l.jar' } as const;
  const required_mods = [mod];
  const record = { version: '1.21.11', required_mods, vezorivariveContentEnabled: isNoted };
  const folder = await setup.addServer(id, record);
  if (!isNoted) putFiles(folder, { 'mods/vezorivarive-content-mod.jar': 'with blocks' });
  // The world is one version behind the program, so the version in the record reveals which of the
  // two it was taken from: 1.21.11 from the program, 1.21.10 from the world.
  putFiles(join(folder, 'world'), javaWorldFiles({ version: '1.21.10' }));
  const sha512 = createHash('sha512')
    .update(readFileSync(join(folder, 'server.jar')))
    .digest('hex');
  const jar = { path: 'server.jar', source: 'vanilla', gameVersion: '1.21.11', sha512 };
  // Without an entry for the jar, the backup names no version, and the one in the world has to
  // serve.
  const noted = JSON.stringify({ version: 1, jars: isNoted ? [jar] : [] });
  putFiles(folder, { '.vezorivarive/installed-content.json': noted });
  const { path } = JSON.parse(String(await ask('create-backup', id)));
  await setup.services.stopMcServerForDir(folder);
  // Changes the record after the backup in the fields that the restore has to bring back. The two
  // fields that describe the later state, `removedJars` and `playedVersion`, must be gone
  // afterwards.
  const later = { version: '1.21.1', required_mods: [], removedJars: ['l.jar'], playedVersion: '1.21.1' };
  await setup.list.updateServerInList(id, { ...later, vezorivariveContentEnabled: false });
  await run(id, path);
  const { removedJars, playedVersion, ...restored } = (await setup.list.getServerRecord(id)) ?? {};
  expect([removedJars, playedVersion, restored]).toEqual([
    undefined,
    undefined,
    expect.objectContaining({ version, required_mods, vezorivariveContentEnabled: true }),
  ]);
  // What the control service leaves for the application to read must be removed once the record is
  // updated, or a later start would apply it again.
  expect(readdirSync(folder).join()).not.toContain('restored-content');
});

it('asks before an older game opens a restored newer world', async () => {
  const folder = await setup.addServer('older');
  // The server has to run before the restore, so that the restore tries to start it again and
  // meets the question.
  await setup.runtime.startExistingServer('older');
  await setup.list.updateServerInList('older', { version: '1.21.1' });
  const world = Object.entries(javaWorldFiles({ version: '1.21.11' }));
  // The archive holds nothing but a world, with its files below `world/`, as if someone had zipped
  // that folder by hand.
  const archive = await zipOf(Object.fromEntries(world.map(([name, content]) => [`world/${name}`, content])));
  putFiles(folder, { 'backups/by hand.zip': archive });
  const question = {
    code: 'restoredWorldIsNewer',
    values: { server: 'older', version: '1.21.1', playedWith: '1.21.11' },
  };
  const path = join(folder, 'backups', 'by hand.zip');
  expect(await ask('restore-backup', path, 'older')).toMatchObject({ question });
  // Two results in one: the files are restored, yet the start is held back. The version in the
  // record stays 1.21.1 until the user decides.
  expect(await ended('older')).toMatchObject({
    isRestored: true,
    start: { success: false, failure: question },
  });
  expect((await setup.list.getServerRecord('older'))?.version).toBe('1.21.1');

  await restoreUnattended('older', path);
  await setup.list.finishInterruptedRestores();
  // This change comes after the restore was taken into the record. If the next start applied the
  // restore a second time, the list would be cleared, as the test above expects of a first time.
  await setup.list.updateServerInList('older', { removedJars: ['removed-later.jar'] });
  expect(await setup.runtime.startExistingServer('older')).toMatchObject({ failure: question });
  expect((await setup.list.getServerRecord('older'))?.removedJars).toEqual(['removed-later.jar']);
});

it('reports until when automatic backups pause after a crash', async () => {
  await setup.addServer('crashed', { autoBackupEnabled: true });
  const record = async () => {
    const found = await setup.list.getServerRecord('crashed');
    if (!found) throw new Error('The server is not on the list');
    return found;
  };
  const end = new AbortController();
  const run = async (reason: 'crash' | 'by hand') =>
    backups.runDueBackups({ serverId: 'crashed', record: await record(), reason, signal: end.signal });
  // Not awaited, because this run lasts as long as the pause after the crash.
  const waiting = run('crash');
  await vi.waitFor(async () => {
    // Without a time yet, the empty text parses to NaN. No comparison with NaN holds, so the poll
    // goes on.
    const until = Date.parse((await record()).autoBackupWaitsUntil ?? '');
    expect(until - Date.now()).toBeGreaterThan(9 * 60_000);
  });
  await run('by hand');
  await vi.waitFor(async () => expect((await record()).autoBackupWaitsUntil).toBeNull());
  // Both runs share this signal. Aborting it lets the waiting run end within the test.
  end.abort();
  await waiting;
});

it('makes a missed backup once when the server starts', async () => {
  const before = new Date(Date.now() - 100 * HOUR).toISOString();
  const schedule = { autoBackupEnabled: true, backupFrequency: 'hourly', nextAutoBackup: before } as const;
  // About a hundred hourly backups were missed, yet one has to suffice. The limit of two matters:
  // with a limit of one, a surplus archive would be deleted and go unnoticed.
  const folder = await setup.addServer('missed', { ...schedule, maxBackupsToKeep: 2 });
  const next = async () => Date.parse((await setup.list.getServerRecord('missed'))?.nextAutoBackup ?? '');
  const made = () => (existsSync(join(folder, 'backups')) ? readdirSync(join(folder, 'backups')) : []);
  expect(made()).toEqual([]);

  // The first start makes the overdue backup and moves the next time into the future. The second
  // start finds nothing due.
  for (let start = 0; start < 2; start++) {
    await setup.runtime.startExistingServer('missed');
    await vi.waitFor(async () => expect(await next()).toBeGreaterThan(Date.now()), 20_000);
    await setup.runtime.stopExistingServer('missed', { waitForFullState: true });
  }
  expect(made()).toEqual([expect.stringMatching(/-automatic\.zip$/)]);

  const off = { serverId: 'missed', updates: { autoBackupEnabled: false } };
  expect(await ask('auto-backups-update', off)).toEqual({ success: true, next: null });
});

it('plans the first backup of a new server', async () => {
  await setup.addServer('new', { autoBackupEnabled: true, backupFrequency: 'every6hours' });
  await vi.waitFor(async () => {
    // The server is never started, so adding it must be enough to plan. The bound of 5.9 instead
    // of 6 hours leaves six minutes for the time that passes until the check.
    const { nextAutoBackup } = (await setup.list.getServerRecord('new')) ?? {};
    expect(Date.parse(nextAutoBackup ?? '') - Date.now()).toBeGreaterThan(5.9 * HOUR);
  });
});

it('repeats an automatic backup soon when its drive was disconnected', async () => {
  const backupPath = join(setup.folder, 'no drive', 'backups');
  const overdue = new Date(Date.now() - HOUR).toISOString();
  const schedule = { autoBackupEnabled: true, backupFrequency: 'weekly', nextAutoBackup: overdue } as const;
  await setup.addServer('patient', { backupPath, ...schedule });
  await setup.runtime.startExistingServer('patient');
  await vi.waitFor(async () => {
    const { nextAutoBackup } = (await setup.list.getServerRecord('patient')) ?? {};
    // The old time lies an hour in the past, so a positive difference proves a new plan. Less than
    // an hour proves a retry, as the regular plan would be a week ahead.
    expect(Date.parse(nextAutoBackup ?? '') - Date.now()).toBeGreaterThan(0);
    expect(Date.parse(nextAutoBackup ?? '') - Date.now()).toBeLessThan(HOUR);
  }, 20_000);
  expect(setup.runtime.getLogCacheForServer('patient').join()).toContain(`${backupPath} is not there.`);
  // The failed backup must not create the missing folder, which would pass for the drive next
  // time.
  expect(existsSync(join(setup.folder, 'no drive'))).toBe(false);
  await setup.runtime.stopExistingServer('patient');
});
