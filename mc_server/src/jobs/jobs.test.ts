/*
 * Drives the jobs that create or prepare a server through a service's HTTP interface, with local
 * catalogues behind it. A test posts a request, gets a job id and reads the job's event stream to
 * its end, where either done or an error stands. The resulting files, later answers of the service
 * and the order of events show whether jobs stay apart, survive impatient readers and recover from
 * an ended service. The last test calls the request rules directly.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, test, vi } from 'vitest';
import { setUpJars } from '../jars/testing/setup';
import { TestService } from '../testing/service';
import { kindOfRequest } from './prepare-server';

const setup = setUpJars();

const open = () => TestService.startForTest(setup.serverDir);

/** The created files without the service's own notes. */
const inFolder = () =>
  readdirSync(setup.serverDir)
    .filter((name) => name !== '.vezorivarive')
    .sort();

/**
 * The service accepts a job with 202 before it has judged the request, so even an unknown server
 * type gets an id and fails only in the stream.
 */
async function post(service: TestService, request: object, kind = 'create'): Promise<string> {
  const { status, body } = await service.post(`/${kind}`, request);
  expect(status).toBe(202);
  return body.jobId;
}

/** Reads the event stream of a job to its end. */
async function follow(service: TestService, jobId: string, kind = 'create', signal?: AbortSignal) {
  const { headers, url } = service;
  const answer = await fetch(`${url}/${kind}/${jobId}/stream`, { headers, signal });
  expect([answer.status, answer.headers.get('content-type')]).toEqual([200, 'text/event-stream']);
  const events = (await answer.text()).split('\n\n');
  // Each event ends with a blank line, so the last piece after splitting must be empty. A stream
  // cut off within an event fails here.
  expect(events.pop()).toBe('');
  return events.map((event) => JSON.parse(event.replace(/^data: /, '')));
}

/** Without download progress, which depends on the connection. */
const stagesOf = (events: readonly { stage?: string }[]) =>
  events.flatMap(({ stage: text }) => (text && !/(%|MB\))$/.test(text) ? [text] : []));

test('a created server starts, and its files cannot be replaced while it runs', async () => {
  const service = await open();
  const jobId = await post(service, { serverType: 'Paper', minecraftVersion: '1.21.4', port: 0 });
  expect(jobId).toMatch(/^create-\d+-[a-z0-9]{1,6}$/);
  const events = await follow(service, jobId);
  expect(stagesOf(events)).toEqual([
    'Starting server preparation',
    'Creating directories',
    'Downloading server',
    'Preparation complete',
  ]);
  expect(events.slice(-3)).toMatchObject([
    {
      stage: 'Downloading server 100%',
      phrase: { code: 'downloadingServer', progress: { percent: 100 } },
    },
    { stage: 'Preparation complete' },
    { done: true },
  ]);
  expect(inFolder()).toEqual(expect.arrayContaining(['eula.txt', 'server.jar', 'server.properties']));

  const watch = await service.watch();
  expect((await service.post('/start', { ramMB: 512, allowUnprotectedJava: true })).status).toBe(200);
  await watch.until(/Done/);
  const jar = readFileSync(join(setup.serverDir, 'server.jar'));
  // The refusal comes before "Creating directories", so the job has not begun to change the folder
  // of the running server.
  const refused = await follow(service, await post(service, { serverType: 'vanilla' }));
  expect(refused).toMatchObject([
    { stage: 'Starting server preparation' },
    { error: 'Cannot update while server is running' },
  ]);
  expect(readFileSync(join(setup.serverDir, 'server.jar')).equals(jar)).toBe(true);
});

test('every reader receives all events of a job until one has read its end', async () => {
  const service = await open();
  // Each answer takes 300 ms, so the job is still busy when the first reader leaves after 100 ms.
  setup.minecraft.behave({ delayMs: 300 });
  const jobId = await post(service, { serverType: 'vanilla' }, 'prepare');
  expect(jobId).toMatch(/^job-/);
  const impatient = new AbortController();
  setTimeout(() => impatient.abort(), 100);
  await expect(follow(service, jobId, 'create', impatient.signal)).rejects.toThrow();

  // Both readers arrive after the job has begun and still see its first stages, so earlier events
  // are replayed. Either kind of address leads to the same job.
  const [one, other] = await Promise.all([
    follow(service, jobId, 'create'),
    follow(service, jobId, 'prepare'),
  ]);
  expect(one).toEqual(other);
  expect(stagesOf(one)).toEqual(['Creating directories', 'Downloading server']);
  expect(one.at(-1)).toEqual({ done: true });
  const gone = { status: 404, body: { error: 'Job not found' } };
  // Reading the end removes the job, whichever address was used.
  expect(await service.get(`/prepare/${jobId}/status`)).toEqual(gone);
  expect(await service.get(`/create/${jobId}/stream`)).toEqual(gone);
});

test('jobs for one folder run one after another', async () => {
  const service = await open();
  setup.minecraft.behave({ delayMs: 200 });
  const first = await post(service, { serverType: 'vanilla', minecraftVersion: '1.21' });
  // This request fails without any network, so beside the slowed first job it would end early.
  // When its error arrives, the first job must already be done; its status is still there because
  // nobody has read its stream.
  const second = await post(service, { serverType: 'paper' });
  const error = 'Minecraft version is required for Paper server';
  expect((await follow(service, second)).at(-1)).toEqual({ error });
  expect((await service.get(`/prepare/${first}/status`)).body).toMatchObject({ done: true, error: null });
});

test.each([
  [{ serverType: 'Spigot' }, 'Unknown server type: Spigot'],
  [{}, 'Unknown server type: undefined'],
  [{ serverType: 'vanilla', minecraftVersion: '1.99' }, 'Version 1.99 not found in manifest'],
])('a job for %j fails with a reason', async (request, error) => {
  const service = await open();
  expect((await follow(service, await post(service, request))).at(-1)).toEqual({ error });
});

describe('a service that ends in the middle of a download', () => {
  test.each(['SIGTERM', 'SIGKILL'] as const)(
    'by %s leaves a folder that the next job can fill',
    async (signal) => {
      const service = await open();
      // Only the jar itself is slowed, to 200 bytes per second, so the job reaches the download
      // quickly and then stays in it.
      setup.minecraft.behave({ bytesPerSecond: 200, route: 'GET /v1/objects/:id/server.jar' });
      await post(service, { serverType: 'vanilla' });
      // The temporary file proves that the download has begun; a signal sent earlier would test
      // something else.
      await vi.waitFor(() => expect(inFolder().join()).toMatch(/server\.jar\..+\.tmp/), 60_000);
      const begin = performance.now();
      await service.end(signal);
      expect(performance.now() - begin).toBeLessThan(20_000); // the whole download would take much longer
      // SIGTERM gives the service time to clean up. SIGKILL can't be caught, so its leftovers may
      // remain until the next job.
      if (signal === 'SIGTERM') expect(inFolder()).toEqual([]);

      setup.minecraft.behave();
      const next = await open();
      expect((await follow(next, await post(next, { serverType: 'vanilla' }))).at(-1)).toEqual({
        done: true,
      });
      // The exact list also shows that no temporary file of the ended service is left.
      expect(inFolder()).toEqual(['eula.txt', 'server.jar', 'server.properties']);
    },
  );
});

// Upper and lower case don't matter, and a blank version id counts as none. Paper stays an
// ordinary server even with a pack path, while "MRPACK" needs no further field.
test.each([
  [{ serverType: 'Forge', modpackVersionId: 12 }, true],
  [{ serverType: 'forge', modpackVersionId: ' ' }, false],
  [{ serverType: 'paper', modpackPath: '/pack.zip' }, false],
  [{ serverType: 'MRPACK' }, true],
])('%j asks for a modpack: %s', (request, isModpack) => {
  expect(kindOfRequest(request).useMrpackPipeline).toBe(isModpack);
});
