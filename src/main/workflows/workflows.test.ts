/*
 * Runs the server workflows in real host processes, which a test can hold, kill and replace. The
 * host program is built once into a temporary folder, and the hosts use the same user data there,
 * so a second host finds what the first one left behind. Tests send start requests, wait for one
 * report per request, and then check the reports, the game processes or the world files. A check
 * without processes makes sure that the order of the steps fits their needs.
 */
import {
  existsSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  realpathSync,
  writeFileSync,
} from 'node:fs';
import { rm } from 'node:fs/promises';
import { createServer, type Socket } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it, onTestFinished, vi } from 'vitest';
import { gameRunningIn } from '#node/game-process';
import type { Step } from '#node/steps';
import { DEFAULT_SERVICES } from '#shared/settings/services';
import type { StoredServer } from '#shared/types/server-record';
import { installGame } from '../../../sandbox/game';
import type { Run } from '../services/servers/running';
import { serverWorkflows } from '.';
import { buildHost, TestHost } from './testing/host';

// Real programs are slow on a busy machine.
vi.setConfig({ testTimeout: 120_000, hookTimeout: 120_000 });

let folder: string;
let program: string;
beforeAll(async () => {
  // Resolved fully, because the working directory of a process is reported without links and is
  // compared with this path.
  folder = realpathSync(mkdtempSync(join(tmpdir(), 'vezorivarive-workflows-')));
  program = await buildHost(folder);
});
afterAll(() => rm(folder, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 }));

function openHost(env?: NodeJS.ProcessEnv): TestHost {
  const host = new TestHost(program, join(folder, 'user-data'), env);
  onTestFinished(() => host.end());
  return host;
}

async function addServer(id: string, fields: Partial<StoredServer> = {}, saveMs = 50): Promise<StoredServer> {
  const serverPath = join(folder, id);
  await installGame(serverPath, { saveMs });
  return { id, name: id, serverPath, serverType: 'vanilla', ram: 64, ...fields };
}

const workflows: [string, readonly Step<Run>[]][] = Object.entries(serverWorkflows);

it.each(workflows)('every step of "%s" runs after the steps that it needs', (_workflow, steps) => {
  const names = steps.map(({ name }) => name);
  // Steps refer to each other by name, so a duplicate would be ambiguous.
  expect(new Set(names).size).toBe(names.length);
  for (const [index, { after = [] }] of steps.entries()) {
    // Just the names before this position count: a step at index 2 can need those at 0 and 1.
    expect(names.slice(0, index)).toEqual(expect.arrayContaining([...after]));
  }
});

/** The processes whose working directory is this folder. */
const gamesIn = (place: string) =>
  readdirSync('/proc').filter((pid) => {
    // A process can end between the listing and this read, or belong to another user. Both throw
    // and count as no match.
    try {
      return /^\d+$/.test(pid) && readlinkSync(`/proc/${pid}/cwd`) === place;
    } catch {
      return false;
    }
  });

it.runIf(process.platform === 'linux')(
  'the next start recovers from a start that was killed after any step',
  async () => {
    const steps = serverWorkflows.start.map(({ name }) => name);
    // One server per step, so that a single killed host covers an interruption after each of them.
    const servers = await Promise.all(steps.map((step) => addServer(`killed after ${step}`)));
    const first = openHost();
    for (const [index, server] of servers.entries()) first.startServer({ server, holdAfter: steps[index] });
    expect((await first.waitForReports(steps.length)).filter((said) => 'started' in said)).toEqual([]);
    await first.end('SIGKILL');
    // The last server was held after the final step, so its game has to be running although the
    // host is gone.
    const last = servers.at(-1)?.serverPath ?? '';
    expect(await gameRunningIn(last)).toBeDefined();

    const second = openHost();
    for (const server of servers) second.startServer({ server });
    for (const said of await second.waitForReports(steps.length)) expect(said).not.toHaveProperty('error');
    for (const { serverPath = '' } of servers) {
      const game = await gameRunningIn(serverPath);
      // Exactly one process: the second start has neither lost the game nor put another one beside
      // it.
      expect(gamesIn(serverPath)).toEqual([String(game?.pid)]);
    }
    await second.end();
    for (const { serverPath = '' } of servers) {
      expect(await gameRunningIn(serverPath)).toBeUndefined();
      expect(existsSync(join(serverPath, 'world', 'level.dat'))).toBe(true);
    }
  },
);

it.runIf(process.platform === 'win32')(
  'a world is saved when its host is killed, before the next host starts it',
  async () => {
    // Saving takes 10 s, so that the next host arrives while the old game is still at it. The name
    // has letters outside ASCII.
    const server = await addServer('Jürgen Őri', {}, 10_000);
    const log = () => readFileSync(join(server.serverPath ?? '', 'logs', 'latest.log'), 'utf8');
    const first = openHost();
    first.startServer({ server });
    expect((await first.waitForReports(1))[0]).not.toHaveProperty('error');
    await vi.waitFor(() => expect(log()).toContain('Done ('), 30_000);
    const game = await gameRunningIn(server.serverPath ?? '');
    await first.end('SIGKILL');
    expect(await gameRunningIn(server.serverPath ?? '')).toEqual(game);

    const second = openHost();
    second.startServer({ server });
    expect((await second.waitForReports(1))[0]).not.toHaveProperty('error');
    // The world file has to exist as soon as the start is reported, which shows that the second
    // host waited for the save.
    expect(existsSync(join(server.serverPath ?? '', 'world', 'level.dat'))).toBe(true);
    expect((await gameRunningIn(server.serverPath ?? ''))?.pid).not.toBe(game?.pid);
    await second.end();
    await vi.waitFor(
      async () => expect(await gameRunningIn(server.serverPath ?? '')).toBeUndefined(),
      30_000,
    );
  },
);

it('a start does not wait for external services that accept connections but never respond', async () => {
  const sockets: Socket[] = [];
  // Sockets are kept because closing the server does not end open connections.
  const silent = createServer((socket) => void sockets.push(socket.on('error', () => {})));
  await new Promise<void>((resolve) => silent.listen(0, '127.0.0.1', resolve));
  onTestFinished(() => {
    for (const socket of sockets) socket.destroy();
    silent.close();
  });
  const url = `http://127.0.0.1:${(silent.address() as { port: number }).port}`;
  const addresses = JSON.stringify(DEFAULT_SERVICES, (_key, value) =>
    typeof value === 'string' && value.includes('://') ? url : value,
  );
  const services = join(folder, 'services.json');
  writeFileSync(services, addresses);

  const host = openHost({ VEZORIVARIVE_SERVICES: services });
  host.startServer({
    server: await addServer('silence', { serverType: 'paper', version: '1.21.8', paperBuild: 60 }),
  });
  const [said] = await host.waitForReports(1);
  expect(said).not.toHaveProperty('error');
  // Without a connection, the time below would prove nothing.
  expect(sockets.length).toBeGreaterThan(0);
  // All requests share 4 s, besides the start itself. A single request alone would wait 15 s.
  expect(said).toHaveProperty('ms');
  expect((said as { ms: number }).ms).toBeLessThan(14_000);
});
