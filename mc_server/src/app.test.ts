/*
 * Starts real services and checks over HTTP what they answer and how they end. One service on one
 * temporary folder is shared: it starts before the first test, and it ends before its folder is
 * deleted. Tests that need another environment, other arguments or a game start a service of their
 * own.
 */
import { once } from 'node:events';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { WebSocket } from 'ws';
import { installGame } from '../../sandbox/game';
import { TestService } from './testing/service';

let folder: string;
let service: TestService;
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'frame-'));
  service = await TestService.start(folder);
});
afterAll(async () => {
  await service.end();
  await rm(folder, { recursive: true, force: true });
});

test('requests need the token', async () => {
  const { authorization } = service.headers;
  const token = authorization?.slice(7);
  // Each header misses the right one by a single detail. With two spaces, for example, the pattern
  // in `hasToken` captures the token with a space in front, which has another digest.
  const wrong = [undefined, `bearer ${token}`, `Bearer  ${token}`, token, `Bearer ${token}x`, 'Bearer '];
  for (const header of wrong) {
    const headers = new Headers(header === undefined ? {} : { authorization: header });
    // An unknown path also has to answer 401 instead of 404, so that callers without the token
    // cannot find out which routes exist.
    for (const path of ['/health', '/nowhere', '/console/stream']) {
      const answer = await fetch(service.url + path, { headers });
      expect([answer.status, await answer.json()]).toEqual([401, { error: 'Unauthorized' }]);
    }
  }
  const socket = new WebSocket(`${service.url.replace('http', 'ws')}/console/stream`);
  expect(String(await once(socket, 'error'))).toContain('401');
  expect((await service.get('/health')).body).toEqual({
    ok: true,
    version: expect.stringMatching(/^\d+\.\d+/),
    uptime: expect.any(Number),
  });
});

test('without a configured token, every request is refused', async () => {
  const closed = await TestService.start(folder, { env: { MC_SERVER_TOKEN: '' } });
  for (const authorization of ['Bearer ', 'Bearer', '']) {
    expect((await fetch(`${closed.url}/health`, { headers: { authorization } })).status).toBe(401);
  }
  await closed.end();
});

test('an empty body is accepted, and a damaged one is refused with a reason', async () => {
  // This 400 comes from the route and not from a parser: the handler received `{}` and missed its
  // `command`.
  expect(await service.post('/command')).toEqual({ status: 400, body: { error: 'command required' } });
  const headers = { ...service.headers, 'content-type': 'application/json' };
  const damaged = await fetch(`${service.url}/command`, { method: 'POST', headers, body: '{"command":' });
  expect(damaged.status).toBe(400);
  expect((await service.get('/nowhere')).status).toBe(404);
});

test.each([
  ['without a folder', ['--dir', ''], 'mc_server: --dir argument is required'],
  ['with a port that is none', ['--port', 'x'], 'ERR_SOCKET_BAD_PORT'],
  ['with a port that is taken', ['--port', 'taken'], 'EADDRINUSE'],
])('a service %s ends with a failure', async (_name, args, reason) => {
  // The table is built before `beforeAll` has run, when the shared service has no port yet. The
  // word `taken` is therefore replaced here.
  const given = args.map((arg) => (arg === 'taken' ? new URL(service.url).port : arg));
  await expect(TestService.start(folder, { args: given })).rejects.toThrow(reason);
});

test('a game continues after the host has ended', async () => {
  const server = join(folder, 'server');
  await installGame(server, { edition: 'bedrock' });
  const orphan = await TestService.start(server);
  await orphan.post('/start');
  // Destroying the reading ends breaks the pipes, so whatever the service logs from now on meets a
  // closed output.
  orphan.process.stdout?.destroy();
  orphan.process.stderr?.destroy();
  expect((await orphan.post('/restart')).status).toBe(200); // logs its end to the closed output
  expect((await orphan.get('/status')).body.running).toBe(true);
  expect(await orphan.end('SIGHUP')).toBe(0); // the terminal closes as well
});
