/*
 * Interrupts restores at each of their steps and checks that the user hears the truth and still
 * reaches a restored, running server. The application runs as a separate process, so that it can
 * be killed, and the page here exchanges bridge messages with it. Every server gets a backup of an
 * old world and is then played on with a new one, so the first letters of its world tell which
 * state won. One test lets steps fail, the other kills the host while all restores are paused and
 * starts a second host on the same user data.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readdirSync, readFileSync, realpathSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it, onTestFinished, vi } from 'vitest';
import type { RestoreState } from '#shared/types/contract/servers/backups';
import type { FromPage, ToPage } from '#shared/types/core/bridge-protocol';
import type { StoredServer } from '#shared/types/server-record';
import { installGame } from '../../../sandbox/game';
import { putFiles } from '../../../sandbox/worlds';
import { WatchingWindow } from '../services/servers/running/testing/window';
import type { ShellWindow } from '../shell';
import { restoreBackup } from './restore-backup';
import { buildHost } from './testing/host';

// Real programs are slow on a busy machine.
vi.setConfig({ testTimeout: 180_000, hookTimeout: 120_000 });

let folder: string;
let program: string;
beforeAll(async () => {
  // The temporary folder can be a link, as on macOS, so its real path is used to keep paths
  // comparable.
  folder = realpathSync(mkdtempSync(join(tmpdir(), 'vezorivarive-restores-')));
  program = await buildHost(folder, 'restore-process');
});
afterAll(() => rm(folder, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 }));

/** The page of a host that can be killed. */
class Page extends WatchingWindow {
  /**
   * The points at which the host has reported that a restore now stands still.
   */
  readonly paused = new Set<string>();
  readonly #host: ChildProcess;

  constructor(userData: string, ...switches: readonly string[]) {
    const host = spawn(process.execPath, [program, `--user-data=${userData}`, ...switches], {
      stdio: ['ignore', 'ignore', 'inherit', 'ipc'],
    });
    // The callback uses the local variable, because the private field cannot be set before super
    // returns. It forwards each message and, for a request, waits until an answer with the same id
    // has arrived.
    super(async (_window: ShellWindow, message: FromPage) => {
      host.send(message);
      await this.until(
        () =>
          message.kind !== 'request' ||
          this.messages.some((answer) => answer.kind !== 'event' && answer.id === message.id),
      );
    });
    this.#host = host;
    host.on('message', (message: ToPage | { readonly paused: string }) => {
      if ('paused' in message) this.paused.add(message.paused);
      else this.window.post(message);
    });
    // Runs after failed tests too, so that no host outlives its test.
    onTestFinished(() => this.end('SIGTERM'));
  }

  add(server: StoredServer): void {
    this.#host.send({ server });
  }

  async end(signal: NodeJS.Signals): Promise<void> {
    // An exit sets one of the two fields: the code after a normal end, the signal after a kill.
    // For a host that has already ended, the wait below would never finish.
    if (this.#host.exitCode !== null || this.#host.signalCode !== null) return;
    this.#host.kill(signal);
    await once(this.#host, 'exit');
  }

  /** How the last restore of a server has ended. */
  ended = (id: string): Promise<RestoreState> =>
    this.until(() => {
      // The states of all servers arrive mixed. Only the newest one of this server counts, so a
      // restore that is still under way is not mistaken for an ended one.
      const states = this.received<RestoreState>('restore-updated');
      const last = states.findLast(({ serverId }) => serverId === id);
      return last?.stage === 'ended' && last;
    });
}

const WORLD = 'world/region/r.0.0.mca';
const worldOf = (id: string) => readFileSync(join(folder, id, WORLD), 'utf8').slice(0, 3);

/** Starts a server whose world has changed since its backup, and returns the path of the backup. */
async function play(page: Page, id: string): Promise<string> {
  const serverPath = join(folder, id);
  await installGame(serverPath);
  putFiles(serverPath, { [WORLD]: 'old'.repeat(3_000_000) });
  page.add({ id, name: id, serverPath, serverType: 'vanilla', ram: 64 });
  // Adding a server gives no answer, so the request is repeated until the host knows the server
  // and returns a path.
  await expect.poll(async () => String(await page.ask('create-backup', id))).toContain('"path"');
  const [name = ''] = readdirSync(join(serverPath, 'backups'));
  putFiles(serverPath, { [WORLD]: 'new'.repeat(3_000_000) });
  expect(await page.ask('start-existing-server', { serverId: id })).toMatchObject({ success: true });
  return join(serverPath, 'backups', name);
}

/** After any trouble, the user finds an honest message, and reaches the same end as without the trouble. */
async function expectGoodEnd(page: Page, id: string, backup: string): Promise<void> {
  const told = await page.ended(id);
  // The id stands on both sides of the comparisons, so that a failure names the server among those
  // tested in parallel.
  expect([id, worldOf(id)]).toEqual([id, told.isRestored ? 'old' : 'new']);
  // A failed restore must give a reason and leave the new world untouched. Repeating it without
  // trouble then has to succeed.
  if (!told.isRestored) {
    expect(told.failure).toBeDefined();
    expect([id, await page.ask('restore-backup', backup, id)]).toMatchObject([id, { success: true }]);
  }
  expect([id, await page.ask('start-existing-server', { serverId: id })]).toEqual([id, { success: true }]);
  // Working folders of the restore must not stay behind in the server folder.
  expect([
    id,
    worldOf(id),
    readdirSync(join(folder, id)).filter((name) => /^\.mc_server-/.test(name)),
  ]).toEqual([id, 'old', []]);
}

/**
 * The names come from the workflow itself, so a new step is tested without a change here. The
 * present four steps and the two extra points give six servers.
 */
const steps = [...restoreBackup.restore, ...restoreBackup.end].map(({ name }) => name);
const points = [...steps.map((name) => `before ${name}`), 'during restore files', 'after start server again'];

it('a restore whose steps fail once is told truthfully, leaves the server running and succeeds when repeated', async () => {
  const page = new Page(join(folder, 'failures'));
  const restores = restoreBackup.restore.map(async ({ name }) => {
    const id = `fails before ${name}`;
    const backup = await play(page, id);
    expect(await page.ask('restore-backup', backup, id)).toMatch(/^refused: .*Trouble before /);
    const start = name === 'restore files' ? { success: true } : undefined; // before, the server just runs on
    expect([id, (await page.ended(id)).start]).toEqual([id, start]);
    await expectGoodEnd(page, id, backup);
  });
  await Promise.all(restores);
});

it('the next start of the application finishes or undoes a restore that ended at any point, and says so', async () => {
  const userData = join(folder, 'ends');
  const first = new Page(userData);
  const servers = points.map((point) => `ends ${point}`);
  const backups = await Promise.all(
    servers.map(async (id) => {
      const backup = await play(first, id);
      // Nobody waits for this answer, because the host pauses at the point and is then killed.
      void first.ask('restore-backup', backup, id);
      return backup;
    }),
  );
  // Killing earlier would interrupt some restores before they have reached their point.
  await expect.poll(() => first.paused.size, { timeout: 60_000 }).toBe(servers.length);
  // This signal leaves the host no chance to clean up, so the second host has only the files on
  // disk to go by.
  await first.end('SIGKILL');
  const second = new Page(userData, '--without-trouble');
  await Promise.all(servers.map((id, index) => expectGoodEnd(second, id, backups[index] ?? '')));
  expect(readdirSync(folder).filter((name) => /^(old-server|vezorivarive-restore)/.test(name))).toEqual([]);
});
