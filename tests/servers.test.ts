/*
 * Runs the application with servers in its list and checks what becomes of their processes and
 * files when it quits, is killed, is reloaded or moves them. Most of the preparation is in
 * writeServers, which must run before the launch so that the application finds the list. The small
 * helpers read the results back from disk: the record, the log and the saved world. They all
 * depend on the user of the current test and therefore work only inside one.
 */
import { spawn } from 'node:child_process';
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { isAlive } from '#node/processes';
import type { StoredServer } from '#shared/types/server-record';
import { type InstalledGame, installGame } from '../sandbox/game';
import { TestUser } from './application';
import { OutsideWorld } from './outside-world';

// Real programs are slow on a busy machine.
vi.setConfig({ testTimeout: 120_000 });

let user: TestUser;
beforeEach(() => {
  user = new TestUser();
});
afterEach(() => user.leave());

/**
 * A function rather than a constant, because every test gets a new user with another home.
 */
const folderOf = (id: string) => join(user.home, 'servers', id);
/**
 * The tests take level.dat as the sign that a server has saved its world.
 */
const isSaved = (id: string) => existsSync(join(folderOf(id), 'world', 'level.dat'));
const log = (id: string) => readFileSync(join(folderOf(id), 'logs', 'latest.log'), 'utf8');
const list = () => join(user.userData, 'servers.json');
/**
 * Reads the file again on every call, so a repeated check sees what the application wrote last. An
 * unknown id gives undefined.
 */
const record = (id: string) =>
  (JSON.parse(readFileSync(list(), 'utf8')) as StoredServer[]).find((server) => server.id === id);

/**
 * Installs a game for each id and writes one list with all records. Given fields win over the
 * defaults because they are spread last, so an empty entry called other becomes a vanilla server
 * of that name with 256 of ram. The game settings go to the installer and stay out of the record.
 */
async function writeServers(
  servers: Readonly<Record<string, Partial<StoredServer> & { readonly game?: InstalledGame }>>,
): Promise<void> {
  mkdirSync(user.userData, { recursive: true });
  const records: object[] = [];
  for (const [id, { game, ...fields }] of Object.entries(servers)) {
    await installGame(folderOf(id), game);
    records.push({ id, name: id, serverPath: folderOf(id), serverType: 'vanilla', ram: 256, ...fields });
  }
  writeFileSync(list(), JSON.stringify(records));
}

it('starts marked servers once, and lets them save when the application ends', async () => {
  await writeServers({ marked: { startOnAppLaunch: true, game: { saveMs: 500 } }, other: {} });
  const { application, page } = await user.open();
  await application.until(() => expect(record('marked')?.lastStartedAt).toBeTruthy());
  // Kept for comparison: a second start would change both the time and the pid.
  const before = record('marked');
  await page.reload();
  const list = await page.evaluate(() => {
    // The listener has to be in place before the message is sent, or the answer could arrive
    // unheard.
    const answer = new Promise((resolve) => window.hostBridge.ipc.on('server-list-updated', resolve));
    window.hostBridge.ipc.send('GLOBAL_LISTENERS_READY'); // as every loaded page does
    return answer;
  });
  expect(list).toMatchObject([{ id: 'marked', pid: before?.pid }, { id: 'other' }]);
  application.process.kill('SIGTERM');
  expect(await application.exited).toBe(0);
  expect(record('marked')).toMatchObject({ lastStartedAt: before?.lastStartedAt });
  expect(record('marked')).not.toHaveProperty('pid');
  expect(isSaved('marked')).toBe(true);
  // The log is read after the exit, so a single start line covers the whole run, including the
  // reload.
  expect(log('marked').match(/Starting minecraft server/g)).toHaveLength(1);
});

it('ends only the processes that a killed application has left', async () => {
  // A living process whose id the stale record claims. It stands for an unrelated program that
  // happens to have the number of a former server.
  const bystander = spawn('sleep', ['600']);
  onTestFinished(() => void bystander.kill());
  await writeServers({
    left: { startOnAppLaunch: true, game: { saveMs: 500 } },
    stale: { pid: bystander.pid, lastActive: Date.now() },
  });
  const first = user.start();
  await first.until(() => expect(record('left')?.lastStartedAt).toBeTruthy());
  // Remembered now, because the second application changes the record.
  const pid = Number(record('left')?.pid);
  await first.kill();
  // Without a survivor, the second application would have nothing to clean up and the test would
  // prove nothing.
  expect(isAlive(pid)).toBe(true);

  const second = user.start();
  // While the record has no pid, the old one is compared with itself and the check fails. The wait
  // therefore ends only when a new process has been recorded.
  await second.until(() => expect(record('left')?.pid ?? pid).not.toBe(pid));
  expect(isAlive(pid)).toBe(false);
  expect(isSaved('left')).toBe(true);
  expect(record('stale')).not.toHaveProperty('pid');
  // Both values are null while a child runs; a kill would have set the signal code.
  expect(bystander.exitCode ?? bystander.signalCode).toBeNull();
  second.process.kill('SIGTERM');
  await second.exited;
});

it('moves, copies, renames and removes a server without losing files', async () => {
  await writeServers({ a: { backupPath: `${folderOf('a')}-backups` } });
  // This folder is not inside the user's home, so the test removes it itself.
  const elsewhere = mkdtempSync(join(tmpdir(), 'vezorivarive-elsewhere-'));
  onTestFinished(() => rmSync(elsewhere, { recursive: true }));
  const { application, page } = await user.open();
  // The cast only satisfies the types; the channel that is passed decides what is called. Every
  // answer is typed like that of copy-server, which is why copy.id compiles below.
  const ask = (channel: string, payload: unknown) =>
    page.evaluate(
      ([channel, payload]) => window.hostBridge.ipc.invoke(channel as 'copy-server', payload as never),
      [channel, payload] as const,
    );
  await application.until(() => ask('get-server-path', 'a'));
  await ask('update-server', { serverId: 'a', updates: { name: 'My server' } });
  await ask('update-server-path', { serverId: 'a', newPath: elsewhere });
  // The space becomes a hyphen, and the folder in the new place takes the same name.
  const moved = join(elsewhere, 'My-server');
  expect(record('a')).toMatchObject({ name: 'My-server', serverPath: moved });

  // The host follows the files in their new folder.
  const properties = page.evaluate(
    () =>
      new Promise((resolve) => {
        // Updates with other contents may come first, so only the new text settles the promise. It
        // is awaited further down, after the file has been written.
        window.hostBridge.ipc.on('SERVER_PROPERTIES_UPDATED', ({ properties }) => {
          if (properties.motd === 'Moved') resolve(properties.motd);
        });
      }),
  );
  await application.until(() => expect(existsSync(join(moved, 'whitelist.json'))).toBe(true));
  // The file is written again in every round, because a write made before the host watches the new
  // folder could go unnoticed. If no update comes within 500 ms, the race gives undefined and the
  // round fails.
  await application.until(async () => {
    writeFileSync(join(moved, 'server.properties'), 'motd=Moved\nserver-port=0\n');
    expect(await Promise.race([properties, new Promise((resolve) => setTimeout(resolve, 500))])).toBe(
      'Moved',
    );
  });

  const copy = await ask('copy-server', { serverId: 'a' });
  expect(await ask('REMOVE_SERVER', 'a')).toMatchObject({ success: true });
  expect(existsSync(moved)).toBe(false);
  // The original is already gone here, so the copy must start from its own files alone.
  expect(await ask('start-existing-server', copy.id)).toEqual({ success: true });
  // The next line checks the saved world at once, so this call may resolve only after the server
  // has saved.
  await ask('stop-existing-server', { serverId: copy.id, waitForFullState: true });
  expect(existsSync(join(`${moved}-copy`, 'world', 'level.dat'))).toBe(true);
  application.process.kill('SIGTERM');
  expect(await application.exited).toBe(0);
});

it('stops a server that is still starting', async () => {
  await writeServers({ slow: { startOnAppLaunch: true, game: { startMs: 1000 } } });
  const application = user.start();
  // This line is logged before the server is ready, so the signal arrives in the middle of the
  // start.
  await application.until(() => expect(log('slow')).toContain('Preparing level'));
  application.process.kill('SIGTERM');
  expect(await application.exited).toBe(0);
  expect(isSaved('slow')).toBe(true);
});

it('shows a server in creation after a reload of the page', async () => {
  const world = await OutsideWorld.start(user);
  onTestFinished(() => world.stop());
  // Holds the download back long enough for the page to reload while the server is still being
  // created.
  world.vendor.behave({ route: 'GET /v1/objects/:id/server.jar', delayMs: 8000 });
  const { application, page } = await user.open({ env: world.env });
  await page.getByRole('button', { name: /Latest Vanilla Release/ }).click();
  await page.getByText('Downloading').first().waitFor();
  await page.reload();
  // A reloaded page has lost its own state, so this text must come from what the host still knows.
  await page.getByText('Downloading').first().waitFor();
  const servers = () => JSON.parse(readFileSync(list(), 'utf8')) as StoredServer[];
  // One record shows that the reload did not create a second server.
  await application.until(() => expect(servers()).toHaveLength(1));
  await page.getByText('Downloading').first().waitFor({ state: 'hidden' });
  application.process.kill('SIGTERM');
  expect(await application.exited).toBe(0);
});
