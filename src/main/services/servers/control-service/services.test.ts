/*
 * Runs the registry and the client against real child processes, by default the program in
 * `dist/mc_server.js`, which must exist before the tests start. Each test gets a new temporary
 * folder and a new registry, kept in variables that the helpers share. Tests that need other
 * limits or another script replace the registry before their first spawn. Afterwards the current
 * registry stops its services, and then the folder is deleted.
 */
import { existsSync } from 'node:fs';
import { mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join, relative, resolve } from 'node:path';
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { installGame } from '../../../../../sandbox/game';
import { StandIn } from '../../../../../sandbox/stand-in';
import { application } from '../../../application';
import { askService, type McServerConnection, McServerHttpError, relayConsoleWs } from '.';
import { ServiceRegistry } from './mc-server-manager';
import type { ServiceLimits } from './service-process';

let folder: string;
let dir: string;
let services: ServiceRegistry;

/**
 * The cleanup stops the services of the latest registry, so call this before anything is spawned;
 * processes of a replaced registry would keep running.
 */
const registry = (script = resolve('dist/mc_server.js'), limits?: Partial<ServiceLimits>) => {
  services = new ServiceRegistry({ script, dataDir: join(folder, 'data'), limits });
  return services;
};

beforeEach(async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  folder = await mkdtemp(join(tmpdir(), 'services-'));
  dir = join(folder, 'server');
  await mkdir(dir);
  registry();
});
afterEach(async () => {
  // Must come before the deletion, because running services still use the folder.
  await services.stopAll();
  await rm(folder, { recursive: true, force: true });
});

/**
 * Gives a pid while the service is alive; after a stop or kill, `state` has none and the cast
 * hides an undefined.
 */
const pidOf = (where = dir) => services.state(where)?.pid as number;
const startGame = (service: McServerConnection) =>
  askService(service, 'POST /start', { body: { ramMB: 64, allowUnprotectedJava: true } });

it('starts one service per folder for concurrent calls, and keeps its token secret', async () => {
  // Both spellings resolve to the same key, and neither call finds a running service, so the
  // second has to join the first one's start.
  const [first, second] = await Promise.all([
    services.spawn(dir, 'java'),
    services.spawn(`${relative(process.cwd(), dir)}/`, 'java'),
  ]);
  // Each process creates its own random token, so equal connections mean a single process.
  expect(second).toEqual(first);
  expect(await services.spawn(dir, 'java')).toEqual(first);
  expect(await askService(first, 'GET /status')).toMatchObject({ running: false, serverDir: dir });

  await expect(askService({ ...first, token: '' }, 'GET /status')).rejects.toThrow(
    'mc_server GET /status returned 401: ',
  );
  // Turns the rejection into a value, so that both its class and its fields can be checked.
  const refusal = await askService(first, 'POST /command', { body: { command: 'list' } }).catch(
    (error) => error,
  );
  expect(refusal).toBeInstanceOf(McServerHttpError);
  // For POST the message has the path alone, while other methods are named, as in `GET /status`
  // above.
  expect(refusal).toMatchObject({
    status: 409,
    message: expect.stringMatching(/^mc_server \/command returned 409: /),
  });
  // The token reaches the service through its environment. `/proc` ties this check to Linux.
  expect(await readFile(`/proc/${pidOf()}/cmdline`, 'utf8')).not.toContain(first.token);
});

it('receives the failure message for the user from a service', async () => {
  const failure = { code: 'serviceSilent', values: { service: 'meta.fabricmc.net' } };
  const service = new StandIn('control service', {
    'POST /update': { status: 500, json: { error: 'meta.fabricmc.net does not answer', failure } },
    'GET /java/17/path': { json: { path: '/java/17' } },
  });
  await service.start();
  onTestFinished(() => service.stop());
  const connection = { url: service.url, token: 'secret' };
  // The failure has a code other than `unexpected`, so the HTTP error with its status becomes the
  // cause of a `FailureError`.
  await expect(
    askService(connection, 'POST /update', { body: { serverType: 'fabric' } }),
  ).rejects.toMatchObject({ name: 'FailureError', failure, cause: { status: 500 } });
  expect(await askService(connection, 'GET /java/:version/path', { params: { version: 17 } })).toEqual({
    path: '/java/17',
  });
  const wrong = () => {
    // @ts-expect-error -- the command is missing
    void askService(connection, 'POST /command', { body: {} });
    // @ts-expect-error -- no such route
    void askService(connection, 'GET /stop');
  };
  expect(wrong).toBeTypeOf('function');
});

it('detects a killed service, and starts a new one', async () => {
  expect(services.state(dir)).toBeNull();
  const first = await services.spawn(dir, 'java');
  process.kill(pidOf(), 'SIGKILL');
  await vi.waitFor(() => expect(services.connection(dir)).toBeNull(), 20_000);
  expect(services.state(dir)).toMatchObject({
    alive: false,
    signal: 'SIGKILL',
    exitedAt: expect.any(Number),
  });
  const second = await services.spawn(dir, 'java');
  expect(second.token).not.toBe(first.token);
  expect(await askService(second, 'GET /health')).toMatchObject({ ok: true });
});

it('kills a service that hangs, which also ends its requests', async () => {
  // The 13th tick without a pong kills the service, about 1.3 seconds after the last answer.
  registry(undefined, { pulseMs: 100, missedPulses: 12 });
  const { url, token } = await services.spawn(dir, 'java');
  // Longer than those 1.3 seconds, so the service survives only if its pongs reset the counter.
  await new Promise((done) => setTimeout(done, 1800));
  expect(services.connection(dir)).toEqual({ url, token });
  // A stopped process keeps its sockets open but answers nothing, which looks like a hang. SIGKILL
  // still ends it.
  process.kill(pidOf(), 'SIGSTOP');
  const asking = askService({ url, token }, 'POST /stop', { body: {} });
  // The request has no timeout of its own; it fails when the kill closes its connection.
  await expect(asking).rejects.toMatchObject({ failure: { code: 'controlServiceEnded' } });
  // Null even if the exit is not reported yet, because `isAlive` also checks whether a kill signal
  // was sent.
  expect(services.connection(dir)).toBeNull();
  await vi.waitFor(
    () => expect(services.state(dir)).toMatchObject({ alive: false, signal: 'SIGKILL' }),
    20_000,
  );
});

it('saves the game before a service stops, and starts no new service in the folder until then', async () => {
  await installGame(dir, { saveMs: 1500 });
  const first = await services.spawn(dir, 'java');
  // Hides the global `console` within this test. Lines and statuses share one list, so that their
  // order can be checked.
  const console: string[] = [];
  const closed = vi.fn();
  relayConsoleWs(first, {
    serverId: 's',
    onLine: (line) => void console.push(line),
    onStatus: (status) => void console.push(status),
    onClose: closed,
  });
  await startGame(first);
  await vi.waitFor(() => expect(console.join('\n')).toMatch(/Done \(/), 20_000);

  // Not awaited, so that the next spawn is requested while the first service is still ending.
  const stopped = services.stop(dir);
  // `stop` removes the service from the map before its first wait, so callers lose the connection
  // at once.
  expect(services.connection(dir)).toBeNull();
  // The start waits for the end of the first service, so two services never share the folder.
  const second = await services.spawn(dir, 'java');
  await stopped;
  expect(existsSync(join(dir, 'world', 'level.dat'))).toBe(true);
  expect(console.join('\n')).toMatch(/Saving chunks[\s\S]*All dimensions are saved[\s\S]*offline/);
  expect(closed).toHaveBeenCalledOnce();
  expect(await askService(second, 'GET /status')).toMatchObject({ running: false });
});

it('stops a service that is still starting', async () => {
  // The start is registered before `spawn` returns its promise, so `stopAll` finds the folder,
  // waits for the start and then ends the service.
  const spawned = services.spawn(dir, 'java');
  await services.stopAll();
  // The start itself succeeded, so this resolves although its service has already ended.
  await spawned;
  expect(services.connection(dir)).toBeNull();
  expect(services.state(dir)).toMatchObject({ alive: false });
});

it('starts no service while the application quits', async () => {
  // The flag belongs to the shared application object and would make later tests fail to launch.
  onTestFinished(() => {
    application.isQuiting = false;
  });
  const other = join(folder, 'other');
  await mkdir(other);
  const running = await services.spawn(dir, 'java');
  const late = services.spawn(other, 'java');
  // The launch of `late` gives up a turn of the event loop first, so it sees the flag set here.
  application.isQuiting = true;
  // A running service is returned without a launch, so quitting does not matter; after `stopAll`
  // the same call needs a launch and is refused.
  expect(await services.spawn(dir, 'java')).toEqual(running);
  await expect(late).rejects.toMatchObject({ failure: { code: 'appClosing' } });
  await services.stopAll();
  await expect(services.spawn(dir, 'java')).rejects.toMatchObject({ failure: { code: 'appClosing' } });
});

// Each row has a title, the program to run as the service, and the expected message. The interval
// keeps the second program alive until the time limit.
it.each([
  [
    'ends',
    'console.error("no such thing"); process.exitCode = 3',
    /^mc_server exited \(code 3\) before ready\.\nstderr: no such thing/,
  ],
  [
    'says nothing',
    'console.error("hm"); setInterval(() => {}, 9)',
    /^mc_server startup timeout\.\nstderr: hm/,
  ],
])('fails when the service %s instead of listening', async (_case, program, message) => {
  const script = join(folder, 'service.mjs');
  await writeFile(script, program);
  registry(script, { readyMs: 1000 });
  await expect(services.spawn(dir, 'java')).rejects.toThrow(message);
  // The timeout rejects right after sending the kill, so the exit may be noted a little later.
  await vi.waitFor(() => expect(services.state(dir)).toMatchObject({ alive: false }), 20_000);
});

it('finds the ready line among others, also when it arrives in parts', async () => {
  const script = join(folder, 'service.mjs');
  // The first write holds a complete line without `ready` and the start of the next. The port can
  // be read only once the rest arrives 50 ms later.
  await writeFile(
    script,
    `process.stdout.write('{"level":30}\\n{"rea'); setTimeout(() => process.stdout.write('dy": true,"port":4711}\\n'), 50);
    process.stdin.resume().on('end', () => process.exit());
    setInterval(() => {}, 9)`,
  );
  registry(script);
  // Nothing listens on this port: `spawn` relies on the ready line alone and does not wait for the
  // first health check.
  expect((await services.spawn(dir, 'java')).url).toBe('http://127.0.0.1:4711');
});
