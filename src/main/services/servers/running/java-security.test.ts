import { appendFileSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import type { JavaSecurityAdvisory } from '#shared/types/contract/servers/running';
import { StandIn } from '../../../../../sandbox/stand-in';
import { receiveFromPage } from '../../../channels';
import type { ShellWindow } from '../../../shell';
import { setBroadcastRendererWindow } from '../../app/broadcast';
import { WatchingWindow } from './testing/window';

/**
 * Hoisted above the imports because `java-security` builds the path of its agreements file while
 * it loads, so the argument with the data folder has to be in place by then. The process id keeps
 * parallel runs apart.
 */
const folder = vi.hoisted(() => {
  const place = `${process.env.TMPDIR ?? '/tmp'}/vezorivarive-java-security-${process.pid}`;
  process.argv.push(`--user-data=${place}/user-data`);
  return place;
});

import { registerJavaSecurityHandlers, startMcServerWithSecurity } from './java-security';

/**
 * No test passes a `serverName`, so the question shows the folder's name, `Alpha`.
 */
const serverDirectory = join(folder, 'Alpha');
const script = join(serverDirectory, 'start.sh');

const updated = { status: 'updated', javaPath: '/java/21.0.9', major: 21, version: '21.0.9' };
/**
 * With status 428, this code and reason make a refusal that the user can override. Tests change
 * one part at a time to leave that path.
 */
const held = { code: 'JAVA_SECURITY_ADVISORY_REQUIRED', reason: 'verification-failed' };

/** The responses of the service to consecutive starts. */
let answers: { readonly status?: number; readonly json: object }[];
/**
 * Each start takes the next answer from the queue. An empty queue gives a 500, which counts as an
 * ordinary error, so one request too many fails the start instead of opening another question.
 */
const service = new StandIn('control service', {
  'POST /start': () => answers.shift() ?? { status: 500, json: { error: 'Started too often' } },
  'GET /health': { json: { ok: true } },
});
/**
 * Paths and links share one list, so a test can also check their order.
 */
const opened: string[] = [];
let page: WatchingWindow;
let resolved: string[];

beforeAll(() => service.start());
afterAll(async () => {
  await service.stop();
  rmSync(folder, { recursive: true });
});
beforeEach(() => {
  service.behave();
  service.requests.length = 0;
  opened.length = 0;
  resolved = [];
  mkdirSync(serverDirectory, { recursive: true });
  // The Windows line ends matter: an agreement has to survive their conversion, which a later test
  // performs. Writing the file anew also drops the edits of earlier tests.
  writeFileSync(script, '#!/bin/sh\r\njava -jar game.jar\r\n');
  page = new WatchingWindow(receiveFromPage);
  setBroadcastRendererWindow(page.window);
  registerJavaSecurityHandlers({
    mainWindow: () => page.window,
    desktop: {
      openPath: async (path) => void opened.push(path),
      openLink: async (url) => void opened.push(url),
    },
  });
});

/**
 * `begin` lets a test pass the function of a freshly loaded module. An unattended start also
 * reuses agreements here, while an attended one asks again.
 */
const start = (signal?: AbortSignal, begin = startMcServerWithSecurity, isUnattended = false) =>
  begin(
    { url: service.url, token: 'secret' },
    { ramMB: 1024 },
    {
      serverId: 'a',
      serverDirectory,
      signal,
      isUnattended,
      reusesAgreement: isUnattended,
      onRuntimeResolved: (path) => void resolved.push(path),
    },
  );
const bodies = () =>
  service.requests.filter(({ path }) => path === '/start').map(({ body }) => JSON.parse(String(body)));
/**
 * Each change publishes the whole list of questions, so the last message is the current state.
 * Before the first message, the list counts as empty.
 */
const pending = () => page.received<readonly JavaSecurityAdvisory[]>('java-security-updated').at(-1) ?? [];
const advisory = () => page.until(() => pending()[0]);
/**
 * Waits for a question first, so it can be called right after `start` without a race. A handler
 * that throws shows up as a text starting with `refused:`.
 */
const act = async (action: string) => page.ask('java-security-action', (await advisory()).id, action);

// A path is passed on only for an `updated` or `current` Java whose security is not `unverified`.
// News needs `updated` or `failed` and a major version of at least 8, so the row with 7 reports
// nothing, while the failed update to 17 does, despite its 500-character version.
it.each([
  ['mitigated', updated, { mitigated: 1, news: 1, resolved: ['/java/21.0.9'] }],
  ['already-protected', { ...updated, status: 'current' }, { resolved: ['/java/21.0.9'] }],
  ['not-affected', { ...updated, status: 'external' }, {}],
  ['unverified', { status: 'failed', major: 17, version: '1'.repeat(500) }, { news: 1 }],
  ['unverified', { status: 'updated', major: 7 }, {}],
])('reports the Java security of a start: %s', async (javaSecurityStatus, managedJavaUpdate, expected) => {
  answers = [{ json: { started: true, pid: 7, javaSecurityStatus, managedJavaUpdate } }];
  expect(await start()).toMatchObject({ pid: 7 });
  expect({
    mitigated: page.received('java-security-mitigated').length,
    news: page.received('java-runtime-update').length,
    resolved,
  }).toEqual({ mitigated: 0, news: 0, resolved: [], ...expected });
});

it('asks for two confirmations before an unprotected start, and again for the next one', async () => {
  // With the reason `verification-failed`, the Java named in the refusal goes through
  // `checkJavaRuns` before the question appears, so this one is the plain command `java` instead
  // of the invented path.
  const runs = { ...updated, javaPath: 'java' };
  const refusal = { status: 428, json: { ...held, managedJavaUpdate: runs } };
  const started = { json: { pid: 7, javaSecurityStatus: 'unverified', managedJavaUpdate: updated } };
  answers = [refusal, started, refusal];
  const first = start();
  const { id, ...shown } = await advisory();
  expect(shown).toEqual({
    serverId: 'a',
    serverName: 'Alpha',
    reason: 'verification-failed',
    stage: 'advisory',
    canOpenFiles: true,
  });
  expect(page.timesShown).toBe(1);
  expect(await page.ask('java-security-pending')).toEqual([{ id, ...shown }]);

  // Confirming works only in the stage `confirmation`, which `request-start` sets and `back`
  // leaves again. A single click can therefore never start the server.
  expect(await act('confirm-start')).toBe('refused: Confirmation required');
  await act('request-start');
  expect(pending()[0]?.stage).toBe('confirmation');
  await act('back');
  expect(await act('confirm-start')).toBe('refused: Confirmation required');
  await act('files');
  await act('blog');
  expect(opened).toEqual([serverDirectory, expect.stringMatching(/^https:/)]);
  expect(await act('sudo')).toBe('refused: Unknown security action');
  // Nothing is sent again while the question is open, whatever the page does in between.
  expect(bodies()).toHaveLength(1);

  await act('request-start');
  await act('confirm-start');
  expect(await first).toMatchObject({ pid: 7 });
  expect(pending()).toEqual([]);
  expect(bodies()).toEqual([{ ramMB: 1024 }, { ramMB: 1024, allowUnprotectedJava: true }]);
  // The refusal and the successful start carry the same status, major and version, so the second
  // notice is dropped as a duplicate.
  expect(page.received('java-runtime-update')).toHaveLength(1);
  expect(resolved).toEqual([]);

  // The first approval was saved, but this start does not reuse agreements, so it asks again. Its
  // refused request is the third one.
  const second = start();
  await act('cancel');
  await expect(second).rejects.toThrow('Server startup cancelled at Java security advisory');
  expect(bodies()).toHaveLength(3);
});

it('starts the agreed script by itself after a restart of the application, until the script changes', async () => {
  const refusal = { status: 428, json: { ...held, reason: 'custom-script' } };
  const started = { json: { pid: 7, javaSecurityStatus: 'unverified' } };
  answers = [refusal, started, refusal, started, refusal];
  const first = start();
  await act('request-start');
  // The digest is taken after the answer, so the agreement covers this edit too. If it were taken
  // before the question, the unattended start below would fail.
  appendFileSync(script, '# edited while the question was open\r\n');
  await act('confirm-start');
  await first;
  writeFileSync(script, readFileSync(script, 'utf8').replaceAll('\r\n', '\n')); // as the control service does

  // A fresh module has no questions, no window and no launches in memory, so the agreement can
  // only come from the file.
  vi.resetModules();
  const { startMcServerWithSecurity: startAgain } = await import('./java-security');
  expect(await start(undefined, startAgain, true)).toMatchObject({ pid: 7 });
  // The digest now differs from the saved one. An unattended start fails at once instead of
  // opening a question that nobody may answer.
  appendFileSync(script, '# edited later\n');
  await expect(start(undefined, startAgain, true)).rejects.toMatchObject({
    failure: { code: 'scriptAgreementNeeded' },
  });
});

it('accepts decisions only from the main window', async () => {
  answers = [{ status: 428, json: held }];
  const cancel = new AbortController();
  const started = start(cancel.signal);
  const { id } = await advisory();
  const stranger = new WatchingWindow(receiveFromPage);
  // The handlers compare the sending window with the main one. A stranger can neither read the
  // questions nor move one to another stage, even with the right id.
  expect(await stranger.ask('java-security-pending')).toBe('refused: Unauthorized security request');
  expect(await stranger.ask('java-security-action', id, 'request-start')).toBe(
    'refused: Invalid security action',
  );
  expect(pending()[0]?.stage).toBe('advisory');
  // Aborting counts as a refusal: it removes the question, publishes the empty list and rejects
  // the start.
  cancel.abort();
  await expect(started).rejects.toThrow('Server startup cancelled at Java security advisory');
  expect(pending()).toEqual([]);
});

it('keeps the control service alive while the user decides, and cancels when the service is gone', async () => {
  // Only intervals are faked. Timeouts stay real, because the HTTP requests and the waiting
  // helpers need time to pass.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
  onTestFinished(() => void vi.useRealTimers());
  answers = [{ status: 428, json: held }];
  const started = start();
  // Attached before the start can fail, so that the rejection never goes unhandled.
  const failure = expect(started).rejects.toThrow('Server startup cancelled at Java security advisory');
  await advisory();
  // The interval exists once the question is published. 60 seconds at one request per 20 give
  // exactly three health checks.
  vi.advanceTimersByTime(3 * 20_000);
  const asked = () => service.requests.filter(({ path }) => path === '/health').length;
  await vi.waitFor(() => expect(asked()).toBe(3), 20_000);
  expect(pending()).toHaveLength(1);
  service.behave({ refuse: 'connection' });
  // The fourth check fails to connect, which cancels the question as if the user had refused.
  vi.advanceTimersByTime(20_000);
  await failure;
});

// Each row breaks one condition of an overridable refusal: the code, the reason or the status. The
// original error then reaches the caller with its status.
it.each([
  [{ status: 428, json: { ...held, code: 'OTHER' } }],
  [{ status: 428, json: { ...held, reason: 'other' } }],
  [{ status: 409, json: held }],
])('asks no question after another refusal of the control service: %j', async (answer) => {
  answers = [answer];
  await expect(start()).rejects.toMatchObject({ status: answer.status });
  expect(pending()).toEqual([]);
});

it('refuses the start when there is no window to ask in', async () => {
  answers = [{ status: 428, json: held }];
  // Replaces the registration of `beforeEach`. Without a window the approval resolves to false at
  // once, so the start fails like a cancelled one instead of waiting forever.
  registerJavaSecurityHandlers({
    mainWindow: () => undefined as ShellWindow | undefined,
    desktop: { openPath: async () => {}, openLink: async () => {} },
  });
  await expect(start()).rejects.toThrow('Server startup cancelled at Java security advisory');
});
