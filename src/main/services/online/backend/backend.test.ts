import { mkdtemp, readdir, readFile, rm, stat, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { Reply } from '../../../../../sandbox/reply';
import { StandIn } from '../../../../../sandbox/stand-in';
import { backend } from '../../../../../sandbox/stand-ins/backend';
import { refusalIn } from './refusals';
import { isTransient, withSupabaseRetry } from './retry';
import { SessionFile } from './session-file';

let folder: string;
/**
 * Each started service is entered here, so that it is stopped even when its test fails halfway.
 */
const opened: StandIn[] = [];
/**
 * A copy, because `newRun` replaces the arguments of the process and each test must begin with the
 * original ones.
 */
const argv = [...process.argv];

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'backend-'));
});
afterEach(async () => {
  vi.unstubAllEnvs();
  process.argv = [...argv];
  // `splice(0)` empties the list while handing over its services, so the next test does not stop
  // them again.
  for (const service of opened.splice(0)) await service.stop();
  await rm(folder, { recursive: true, force: true });
});

/** Starts the hosted backend, and records the requests for tokens. */
async function openBackend() {
  const service = backend();
  opened.push(service);
  await service.start();
  // Requests without a `grant_type` add nothing, so the list holds only the requests for tokens,
  // in the order of their arrival.
  const grants = () => service.requests.flatMap(({ query }) => query.get('grant_type') ?? []);
  return { service, grants, settings: { url: service.url, anonymousKey: 'key' } };
}

/** Loads the backend's modules again, like a new run of the application. */
async function newRun(settings: { url: string; anonymousKey: string }, webApi = '') {
  const file = join(folder, 'services.json');
  await writeFile(file, JSON.stringify({ backend: settings, webApi }));
  vi.stubEnv('VEZORIVARIVE_SERVICES', file);
  process.argv = [...argv.slice(0, 2), `--user-data=${join(folder, 'data')}`];
  // The modules keep the client, the running refresh and the path of the session file in
  // variables. The settings and arguments must be in place before the import, because that path is
  // computed while the module loads.
  vi.resetModules();
  return import('.');
}

const CREDENTIALS = { email: 'mara@example.org', password: 'secret' };

it('keeps the session over a restart, in a private file', async () => {
  const { grants, settings } = await openBackend();
  const first = await newRun(settings);
  expect(await first.ensureFreshSupabaseAuth()).toBeNull();
  await (await first.backendClient())?.auth.signInWithPassword(CREDENTIALS);
  const token = await first.ensureFreshSupabaseAuth();
  expect(token).toEqual(expect.any(String));

  const file = join(folder, 'data', 'supabase-auth.json');
  // Windows has no such permission bits. The mask removes the file type from the mode and leaves
  // the permissions: read and write for the owner only.
  if (process.platform !== 'win32') expect((await stat(file)).mode & 0o777).toBe(0o600);

  const second = await newRun(settings);
  expect(await second.ensureFreshSupabaseAuth()).toBe(token);
  // One password request over two runs: the second run took the token from the file and neither
  // signed in nor refreshed.
  expect(grants()).toEqual(['password']);

  await second.clearAuthStorage();
  // Clearing leaves an empty record in place of the session; the file itself remains.
  expect(await readFile(file, 'utf8')).toBe('{}');
  expect(await (await newRun(settings)).ensureFreshSupabaseAuth()).toBeNull();
});

it('refreshes an expiring token once for simultaneous callers', async () => {
  const { service, grants, settings } = await openBackend();
  const { backendClient, ensureFreshSupabaseAuth } = await newRun(settings);
  const client = await backendClient();
  // 30 seconds lie within the 60 in which a token is renewed before use, so this one counts as
  // expiring at once.
  service.sessions.lifetimeSeconds = 30;
  const signedIn = await client?.auth.signInWithPassword(CREDENTIALS);

  // Must precede the refresh: the renewed token then lasts beyond the 60 seconds, and the later
  // call without force returns it unchanged.
  service.sessions.lifetimeSeconds = 600;
  const [token, same] = await Promise.all([ensureFreshSupabaseAuth(), ensureFreshSupabaseAuth()]);
  expect(token).not.toBe(signedIn?.data.session?.access_token);
  expect(same).toBe(token);
  expect(await ensureFreshSupabaseAuth()).toBe(token);
  const forced = await ensureFreshSupabaseAuth(true);
  expect(forced).not.toBe(token);
  // One sign-in, one refresh shared by the two simultaneous callers, and one forced refresh. The
  // unforced call between them sent nothing.
  expect(grants()).toEqual(['password', 'refresh_token', 'refresh_token']);

  client?.channel('servers').subscribe();
  await vi.waitFor(() => {
    const { path, query } = service.requests.at(-1) ?? {};
    expect([path, query?.get('apikey')]).toEqual(['/realtime/v1/websocket', 'key']);
  }, 20_000);
  await client?.removeAllChannels();

  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const headers = { authorization: `Bearer ${forced}` };
  // Signs out past the client, which still holds the session. The next refresh is refused and
  // brings no new session, so `refreshAuth` falls back to the token it had.
  await fetch(`${service.url}/auth/v1/logout`, { method: 'POST', headers });
  await expect(ensureFreshSupabaseAuth(true)).resolves.toBe(forced);
});

it.each<[string, Reply]>([
  ['an empty record', { json: {} }],
  ['an empty list', { json: [] }],
  ["a hotel's page", { headers: { 'content-type': 'text/html' }, body: '<p>Welcome' }],
  ['the refusal of a proxy', { status: 403, json: { error: 'blocked' } }],
])('keeps the session when the answer to a token refresh is %s', async (_name, reply) => {
  const { settings } = await openBackend();
  await (await (await newRun(settings)).backendClient())?.auth.signInWithPassword(CREDENTIALS);
  const file = join(folder, 'data', 'supabase-auth.json');
  // The session is a JSON text inside a JSON file, hence the backslash before the quote. With a
  // single group in the pattern, `$11` means group 1 followed by the digit 1:
  // `expires_at\":1750000000` becomes `expires_at\":1`, long expired.
  await writeFile(file, (await readFile(file, 'utf8')).replace(/(expires_at\\":)\d+/, '$11'));

  const between = new StandIn('between', { 'POST /auth/v1/token': reply });
  opened.push(between);
  await between.start();
  const { backendClient, storedSession } = await newRun({ ...settings, url: between.url });
  vi.spyOn(console, 'error').mockImplementation(() => {});
  await backendClient();
  // A second request proves that the client took the answer for a lost connection and tried again,
  // instead of ending the session.
  await vi.waitFor(() => expect(between.requests.length).toBeGreaterThan(1), 5000);
  expect((await storedSession())?.user.email).toBe(CREDENTIALS.email);
});

it('creates no client and no token while no backend is configured', async () => {
  const { backendClient, ensureFreshSupabaseAuth } = await newRun({ url: '', anonymousKey: '' });
  expect(await backendClient()).toBeUndefined();
  expect(await ensureFreshSupabaseAuth()).toBeNull();
});

it('reads a damaged session file as empty, and loses no key in simultaneous writes', async () => {
  const path = join(folder, 'session.json');
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  // The first two are valid JSON but no records; the third breaks off and cannot be parsed.
  for (const damaged of ['[1]', '7', '{"a":']) {
    await writeFile(path, damaged);
    expect(await new SessionFile(path).getItem('a')).toBeNull();
  }
  await writeFile(path, '{"number":7}');
  const file = new SessionFile(path);
  expect(await file.getItem('number')).toBeNull();
  // Started without waiting for each other. If each call read the file and wrote back its own
  // copy, the last would erase the keys of the others.
  await Promise.all([
    file.setItem('a', '1'),
    file.setItem('b', '2'),
    file.removeItem('number'),
    file.setItem('c', '3'),
  ]);
  expect(await readFile(path, 'utf8')).toBe('{"a":"1","b":"2","c":"3"}');
});

// Digits count only as a whole status: "503" and "PGRST500" are temporary, but "5000" is not, nor
// is "23505", although it contains 505.
it.each([
  [{ code: '503' }, true],
  [{ code: '', status: 503 }, true],
  [{ code: 'ECONNRESET' }, true],
  [{ code: 'PGRST500' }, true],
  [new Error('TypeError: Fetch failed'), true],
  [{ code: 'PGRST116' }, false],
  [{ code: '5000' }, false],
  [{ code: '', message: 'TypeError: fetch failed' }, true],
  [{ code: '23505', message: 'duplicate key' }, false],
  [new Error('duplicate key'), false],
  ['timeout', false],
  [undefined, false],
])('considers %o temporary: %s', (failure, transient) => {
  expect(isTransient(failure)).toBe(transient);
});

it('retries temporary failures several times, and all others once', async () => {
  const atOnce = { initialDelayMs: 0, disableDefaultHealthCheck: true };
  const attemptsAt = async (code: string) => {
    const action = vi.fn(() => Promise.reject(Object.assign(new Error('Refused'), { code })));
    await expect(withSupabaseRetry(action, atOnce)).rejects.toThrow('Refused');
    return action.mock.calls.length;
  };
  // The first attempt and four repeats; any other failure gets a single repeat.
  expect(await attemptsAt('503')).toBe(5);
  expect(await attemptsAt('PGRST116')).toBe(2);
});

it('can translate each refusal that the database writes for users', async () => {
  const migrations = new URL('../../../../../sandbox/backend/migrations/', import.meta.url);
  const texts: string[] = [];
  for (const file of await readdir(migrations)) {
    const sql = await readFile(new URL(file, migrations), 'utf8');
    // Finds fixed texts only. A statement with arguments, such as `raise exception 'No %', name;`,
    // does not match, because the semicolon must follow the quote.
    for (const [, text = ''] of sql.matchAll(/raise exception '([^']+)';/g)) texts.push(text);
  }
  // Without this, a wrong folder or pattern would find no texts and the loop would pass without
  // checking anything.
  expect(texts.length).toBeGreaterThan(10);
  for (const message of texts) {
    const refusal = refusalIn(Object.assign(new Error(message), { code: 'P0001' }));
    expect(refusal, message).toMatchObject({ message });
  }
});

it('throws the failures that the client returns', async () => {
  const { service, settings } = await openBackend();
  const { backendClient, withSupabaseRetry } = await newRun(settings);
  const client = await backendClient();
  if (!client) throw new Error('There is no client');
  const atOnce = { initialDelayMs: 0, disableDefaultHealthCheck: true };
  const insert = (table: string) => withSupabaseRetry(() => client.from(table).insert({ a: 1 }), atOnce);
  service.behave({ refuse: 'connection', times: 3 });
  expect(await insert('notes')).toMatchObject({ error: null, status: 201 });
  // Three refused attempts and the successful one. `backendFetch` does not repeat a POST itself,
  // so each attempt is one request.
  expect(service.requests).toHaveLength(4);
  service.behave({ refuse: 'connection' });
  const reading = withSupabaseRetry(() => client.from('notes').select(), atOnce);
  await expect(reading).rejects.toMatchObject({ failure: { code: 'serviceSilent' } });
  // The four requests from before and five attempts to read.
  expect(service.requests).toHaveLength(9);
});

it('reads again after a lost request, and names a silent backend once its time is up', async () => {
  const { service, settings } = await openBackend();
  const { backendClient, withSupabaseRetry } = await newRun(settings);
  const client = await backendClient();
  if (!client) throw new Error('There is no client');
  const lost = { delayMs: 60_000, times: 1 };
  service.behave(lost);
  // Only the first answer is delayed, so the second sending of the GET brings the rows.
  expect(await withSupabaseRetry(() => client.from('notes').select())).toMatchObject({ data: [] });
  service.behave(lost);
  const startedAt = performance.now();
  const writing = withSupabaseRetry(() => client.from('notes').insert({ a: 1 }));
  // A repeated insert would succeed, as only one answer is delayed. The rejection shows that it
  // was sent once: a lost answer does not tell whether the row was written.
  await expect(writing).rejects.toMatchObject({ failure: { code: 'serviceSilent' } });
  expect(performance.now() - startedAt).toBeLessThan(20_000);
}, 60_000);

// Only the last answer carries a reason from the database and keeps its own code. The others, even
// a page with status 200, count as a silent service.
it.each<[string, Reply, object]>([
  ['a page', { status: 502, body: '<html>Bad gateway' }, { failure: { code: 'serviceSilent' } }],
  ['nothing', { status: 503 }, { failure: { code: 'serviceSilent' } }],
  ["a hotel's page", { status: 403, body: '<html>Welcome' }, { failure: { code: 'serviceSilent' } }],
  ['its page as a success', { body: '<html>Welcome' }, { failure: { code: 'serviceSilent' } }],
  ['a refusal', { status: 403, json: { code: '42501', message: 'Not yours' } }, { code: '42501' }],
])('names the failing service when the answer is %s instead of rows', async (_name, reply, failure) => {
  // The same reply serves the database and the web API, since both settings point to this address.
  const between = new StandIn('between', { 'GET /rest/v1/notes': reply, 'GET /api/notes': reply });
  opened.push(between);
  await between.start();
  const run = await newRun({ url: between.url, anonymousKey: 'key' }, between.url);
  const client = await run.backendClient();
  if (!client) throw new Error('There is no client');
  const options = { maxRetries: 0, disableDefaultHealthCheck: true };
  const reading = run.withSupabaseRetry(() => client.from('notes').select(), options);
  await expect(reading).rejects.toMatchObject(failure);
  const asking = run.askWebApi('/api/notes', { what: 'Reading' }).catch(({ message }) => message);
  expect(await asking).not.toContain('<html>');
});
