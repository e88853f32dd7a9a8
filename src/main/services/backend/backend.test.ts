/*
 * Tests sign-in storage, token renewal and retries of the backend family against a small local
 * token service. tokenService() answers grants with numbered tokens and records them, so a test
 * can tell from a token which request produced it. newRun() writes the settings and loads the
 * modules anew, which imitates a restart: only the files in the temporary folder carry over. The
 * last tests use the session file and the retry rules directly, without a server.
 */
import { mkdtemp, readFile, rm, stat, writeFile } from 'node:fs/promises';
import { createServer, type IncomingMessage, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { isTransient, withSupabaseRetry } from './retry';
import { SessionFile } from './sessionFile';

let folder: string;
const closing: Server[] = [];
/**
 * A copy, because newRun() replaces process.argv and afterEach has to restore it.
 */
const argv = [...process.argv];

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'backend-'));
});
afterEach(async () => {
  vi.unstubAllEnvs();
  process.argv = [...argv];
  for (const server of closing.splice(0)) {
    // Connections kept alive would otherwise delay the callback of close(), and with it the end of
    // the test.
    server.closeAllConnections();
    await new Promise((resolve) => server.close(resolve));
  }
  await rm(folder, { recursive: true, force: true });
});

/** The part of a hosted backend that gives out tokens. */
async function tokenService() {
  // Tests change lifetimeSeconds and refuses while the server runs; both take effect from the next
  // request on.
  const service = { grants: [] as string[], upgrades: [] as string[], lifetimeSeconds: 3600, refuses: false };
  const server = createServer((request, response) => {
    const grant = new URL(request.url ?? '/', 'http://host').searchParams.get('grant_type');
    response.setHeader('content-type', 'application/json');
    if (!grant || service.refuses) {
      response.writeHead(400).end('{"error_code":"refresh_token_not_found","msg":"Refused"}');
      return;
    }
    // push() returns the new length, so the first grant yields access-1 and refresh-1, the second
    // access-2 and refresh-2.
    const number = service.grants.push(grant);
    const session = {
      access_token: `access-${number}`,
      refresh_token: `refresh-${number}`,
      token_type: 'bearer',
      expires_in: service.lifetimeSeconds,
      user: { id: 'user-1', aud: 'authenticated' },
    };
    response.end(JSON.stringify(session));
  });
  server.on('upgrade', (request: IncomingMessage, socket) => {
    // Only the address of a realtime connection matters here, so it is recorded and the socket
    // dropped without a handshake.
    service.upgrades.push(request.url ?? '');
    socket.destroy();
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  closing.push(server);
  return { service, url: `http://127.0.0.1:${(server.address() as AddressInfo).port}` };
}

/** The backend family as a new run of the application loads it. */
async function newRun(backend: { url: string; anonymousKey: string }) {
  const settings = join(folder, 'services.json');
  await writeFile(settings, JSON.stringify({ backend }));
  vi.stubEnv('VEZORIVARIVE_SERVICES', settings);
  process.argv = [...argv.slice(0, 2), `--user-data=${join(folder, 'data')}`];
  // Without this, the import would return the modules of the previous run, with their client and
  // session still in memory.
  vi.resetModules();
  return import('.');
}

const CREDENTIALS = { email: 'mara@example.org', password: 'secret' };

it('keeps the sign-in over a restart, for the user alone', async () => {
  const { service, url } = await tokenService();
  const first = await newRun({ url, anonymousKey: 'key' });
  expect(await first.ensureFreshSupabaseAuth()).toBeNull();
  await (await first.backendClient())?.auth.signInWithPassword(CREDENTIALS);

  const file = join(folder, 'data', 'supabase-auth.json');
  // The mask leaves only the permission bits, and 0o600 lets the owner alone read and write.
  // Windows has no such bits to compare.
  if (process.platform !== 'win32') expect((await stat(file)).mode & 0o777).toBe(0o600);

  const second = await newRun({ url, anonymousKey: 'key' });
  expect(await second.ensureFreshSupabaseAuth()).toBe('access-1');
  // The second run used the stored token: a renewal would have added a refresh_token grant.
  expect(service.grants).toEqual(['password']);

  await second.clearAuthStorage();
  expect(await readFile(file, 'utf8')).toBe('{}');
  expect(await (await newRun({ url, anonymousKey: 'key' })).ensureFreshSupabaseAuth()).toBeNull();
});

it('renews a token that is about to end, once for all who ask', async () => {
  const { service, url } = await tokenService();
  const { backendClient, ensureFreshSupabaseAuth } = await newRun({ url, anonymousKey: 'key' });
  const client = await backendClient();
  // A token that lasts 30 seconds already counts as about to end, while the 600 seconds set below
  // are enough to keep one.
  service.lifetimeSeconds = 30;
  await client?.auth.signInWithPassword(CREDENTIALS);

  service.lifetimeSeconds = 600;
  // Two callers at the same time share one renewal. With one each, the second would get access-3.
  expect(await Promise.all([ensureFreshSupabaseAuth(), ensureFreshSupabaseAuth()])).toEqual([
    'access-2',
    'access-2',
  ]);
  expect(await ensureFreshSupabaseAuth()).toBe('access-2');
  // Passing true renews even a token that is still good.
  expect(await ensureFreshSupabaseAuth(true)).toBe('access-3');
  expect(service.grants).toEqual(['password', 'refresh_token', 'refresh_token']);

  client?.channel('servers').subscribe();
  await vi.waitFor(() => expect(service.upgrades[0]).toMatch(/^\/realtime\/v1\/websocket\?apikey=key/));
  await client?.removeAllChannels();

  vi.spyOn(console, 'warn').mockImplementation(() => {});
  service.refuses = true;
  // When a renewal is refused, the caller still gets the token it had, and no error.
  await expect(ensureFreshSupabaseAuth(true)).resolves.toBe('access-3');
});

it('is not there while no backend is set up', async () => {
  const { backendClient, ensureFreshSupabaseAuth } = await newRun({ url: '', anonymousKey: '' });
  expect(await backendClient()).toBeUndefined();
  expect(await ensureFreshSupabaseAuth()).toBeNull();
});

it('reads a damaged session file as an empty one and loses no member to another', async () => {
  const path = join(folder, 'session.json');
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  // Valid JSON that is no object, and JSON that breaks off: both have to read as empty instead of
  // failing.
  for (const damaged of ['[1]', '7', '{"a":']) {
    await writeFile(path, damaged);
    expect(await new SessionFile(path).getItem('a')).toBeNull();
  }
  await writeFile(path, '{"number":7}');
  const file = new SessionFile(path);
  // A member that is not a string counts as absent.
  expect(await file.getItem('number')).toBeNull();
  // Started together on one file, these changes have to be applied one after the other; if each
  // read the same old content, the last write would drop the others.
  await Promise.all([
    file.setItem('a', '1'),
    file.setItem('b', '2'),
    file.removeItem('number'),
    file.setItem('c', '3'),
  ]);
  expect(await readFile(path, 'utf8')).toBe('{"a":"1","b":"2","c":"3"}');
});

// A code or status decides, and so does the message of a failed fetch. The word "timeout" alone
// does not, and "5000" must not pass for a code from the 500s.
it.each([
  [{ code: '503' }, true],
  [{ code: '', status: 503 }, true],
  [{ code: 'ECONNRESET' }, true],
  [{ code: 'PGRST500' }, true],
  [new Error('TypeError: Fetch failed'), true],
  [{ code: 'PGRST116' }, false],
  [{ code: '5000' }, false],
  [{ message: 'timeout' }, false],
  [new Error('duplicate key'), false],
  ['timeout', false],
  [undefined, false],
])('counts %o as passing trouble: %s', (failure, transient) => {
  expect(isTransient(failure)).toBe(transient);
});

it('repeats what may pass, and anything once', async () => {
  // No delay and no health check, so the attempts follow each other at once and need no server.
  const atOnce = { initialDelayMs: 0, disableDefaultHealthCheck: true };
  const attemptsAt = async (code: string) => {
    const action = vi.fn(() => Promise.reject(Object.assign(new Error('Refused'), { code })));
    await expect(withSupabaseRetry(action, atOnce)).rejects.toThrow('Refused');
    return action.mock.calls.length;
  };
  // The counts include the first attempt: passing trouble is repeated four times, any other
  // failure once.
  expect(await attemptsAt('503')).toBe(5);
  expect(await attemptsAt('PGRST116')).toBe(2);
});
