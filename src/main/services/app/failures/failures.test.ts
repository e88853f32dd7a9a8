/*
 * Checks how failures are recorded, from the list and its file on disk up to the answer the page
 * receives. The first tests drive the ring buffer directly and compare what it holds in memory
 * with what it has written. The later ones go through `ask`, which wires a wrapped handler to the
 * same buffer and to a local analytics endpoint, sends one page request and returns what each of
 * the three received. The buffer has loaded nothing at the start, so a test decides when loading
 * happens.
 */
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { homedir, tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { ToPage } from '#shared/types/core/bridge-protocol';
import { type AppError, failure, type Result, success } from '#shared/types/result';
import { analytics as analyticsStandIn } from '../../../../../sandbox/stand-ins/analytics';
import { receiveFromPage } from '../../../channels';
import type { ShellWindow } from '../../../shell';
import { AnalyticsService, getDetailedOsInfo } from '../analytics';
import { UserPreferencesService } from '../preferences';
import { ErrorTrackingService } from './error-tracking';
import { ErrorRingBufferService } from './ring-buffer';
import { wrapIpcWith } from './wrap-ipc';

let folder: string;
let file: string;
let failures: ErrorRingBufferService;

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'failures-'));
  // Has to be the same name the service uses, because the tests read and write this file directly.
  file = join(folder, 'local_error_ring_buffer.json');
  failures = new ErrorRingBufferService(folder, '1.2.3');
});
afterEach(() => rm(folder, { recursive: true, force: true, maxRetries: 10 }));

const record = (message: string) =>
  failures.recordFailure({ category: 'backup', code: 'X', correlationId: 'backup_1', error: message });
const stored = async (): Promise<readonly { message: string }[]> => JSON.parse(await readFile(file, 'utf8'));
const messages = (entries: readonly { message: string }[]) => entries.map(({ message }) => message);

it('describes a failure without identifying the user', async () => {
  // Loading first replaces the provisional platform text with the distribution name that `os` is
  // compared with below.
  await failures.initialize();
  // The line break shows the difference between two fields: the message stops at the first line,
  // the stack keeps both.
  const error = new Error(`cannot open ${homedir()}/a\nand more`);
  const context = { path: `${homedir()}/b` };
  const entry = failures.recordFailure({
    category: 'general',
    code: 'C',
    correlationId: 'op_1',
    error,
    context,
  });
  expect(entry).toMatchObject({
    id: expect.stringMatching(/^err_[0-9a-z]{1,6}$/),
    correlationId: 'op_1',
    isoTime: new Date(entry.timestamp).toISOString(),
    message: 'cannot open ~/a',
    appVersion: '1.2.3',
    os: `${(await getDetailedOsInfo()).distro} (${process.platform})`,
    redactedStack: expect.stringContaining('cannot open ~/a\nand more'),
    context: { path: '~/b' },
  });
  expect(record('a text')).not.toHaveProperty('redactedStack');
});

it('keeps the last 75 failures, including those of earlier runs', async () => {
  await writeFile(
    file,
    JSON.stringify(Array.from({ length: 100 }, (_, number) => ({ message: `old ${number}` }))),
  );
  // Recorded before the earlier failures were loaded.
  record('new 1');
  // Not awaited, so "new 2" arrives while the load is still running. The merge then sees 100 + 2
  // entries and keeps the last 75: "old 27" to "old 99", then the two new ones.
  const loading = failures.initialize();
  record('new 2');
  await loading;
  expect(messages(failures.getRecentErrors(3))).toEqual(['new 2', 'new 1', 'old 99']);
  expect(failures.getRecentErrors()).toHaveLength(50);
  expect(failures.getRecentErrors(1000)).toHaveLength(75);

  await failures.flush();
  // The file is ordered oldest first, the opposite of `getRecentErrors`.
  expect(messages(await stored())).toEqual(messages(failures.getRecentErrors(75).toReversed()));
});

it('stores failures after a short delay, and at once on request', async () => {
  record('one');
  record('two');
  // Recording only starts a 500 ms timer, so there is no file yet.
  await expect(stored()).rejects.toThrow('ENOENT');
  await vi.waitFor(async () => expect(messages(await stored())).toEqual(['one', 'two']), { timeout: 5000 });
  record('three');
  await failures.flush();
  expect(await stored()).toHaveLength(3);
  await failures.clearErrors();
  expect(await stored()).toEqual([]);
});

it('starts with an empty list when the file is damaged', async () => {
  await writeFile(file, '[{"mess');
  record('one');
  // A save loads the file before it writes, so the damaged content is read here and counts as no
  // entries.
  await failures.flush();
  expect(messages(await stored())).toEqual(['one']);
});

/** Calls a wrapped handler as the page does, and returns the page's answer, the stored failure and the sent event. */
async function ask(handler: () => Result<unknown> | Promise<Result<unknown>>) {
  const standIn = analyticsStandIn();
  await standIn.start();
  const preferences = new UserPreferencesService(folder);
  await preferences.set('initialSetupCompleted', true);
  const settings = () => ({ endpoint: standIn.url, projectKey: 'a-project' });
  const analytics = new AnalyticsService({
    userDataDir: folder,
    preferences,
    settings,
    appVersion: '1.2.3',
    trafficType: 'dev',
  });
  // The types of these channels are declared by the services that handle them.
  const wrapIpc = wrapIpcWith(new ErrorTrackingService(failures, analytics)) as (
    channel: string,
    handle: typeof handler,
  ) => void;
  wrapIpc('server-start', handler);
  let answer: unknown;
  const post = (said: ToPage) => {
    // The JSON round trip would throw on a circular value, so it also proves that the answer is
    // plain data.
    answer = JSON.parse(JSON.stringify(said.kind === 'answer' ? said.value : said));
  };
  await receiveFromPage({ post } as ShellWindow, {
    kind: 'request',
    id: 1,
    channel: 'server-start',
    args: [],
  });
  const [entry] = failures.getRecentErrors();
  // The client shuts down before the endpoint it sends to, and the events are read after both.
  await analytics.shutdown();
  await standIn.stop();
  return { answer, entry, sent: standIn.events.find(({ event }) => event !== '$identify') };
}

it('returns a success unchanged and records no failure', async () => {
  const { answer, entry, sent } = await ask(() => success({ pid: 7 }));
  expect(answer).toEqual({ success: true, value: { pid: 7 } });
  expect([entry, sent]).toEqual([undefined, undefined]);
});

it('returns an exception as a failed result', async () => {
  // A synchronous throw is caught like a rejection, because the handler is called inside the
  // `try`.
  const { answer, entry, sent } = await ask(() => {
    throw new Error('boom');
  });
  expect(answer).toEqual({
    success: false,
    error: {
      type: 'GENERIC_ERROR',
      message: 'Unexpected error in server-start: boom',
      userMessage: 'An unexpected error occurred. Please try again.',
      context: { phase: 'RUNTIME' },
      retryable: true,
      cause: 'boom',
    },
  });
  // The type has no slash, so the code keeps its capitals and the category falls back to general.
  // The stored message is that of the thrown error, not the longer one in the answer.
  expect(entry).toMatchObject({ category: 'general', code: 'GENERIC_ERROR', message: 'boom' });
  expect(entry?.correlationId).toMatch(/^op_/);
  // `phase` comes from the context and replaces the default; `operation` is not in the context and
  // stays unknown.
  expect(sent).toMatchObject({
    event: 'unknown_error',
    properties: { full_code: 'generic_error', operation: 'unknown', phase: 'RUNTIME', retryable: true },
  });
});

it('records a failure under its domain, with any kind of cause', async () => {
  const cause: Record<string, unknown> = { status: 404 };
  cause.request = cause;
  const error: AppError = {
    type: 'SERVER/JAR_DOWNLOAD_FAILED',
    message: `Download to ${homedir()}/x failed`,
    context: { operation: 'SERVER_SETUP', version: '1.20.4', folder: `${homedir()}/x` },
    retryable: false,
    cause,
  };
  const { answer, entry, sent } = await ask(async () => failure(error));
  // The page gets the folder with its full path, while the stored entry and the event have it
  // shortened.
  expect(answer).toEqual({
    success: false,
    error: { ...error, cause: { status: 404, request: '[Circular]' } },
  });
  // An object that is no `Error` is passed over as the message, so the failure's own text is
  // stored.
  expect(entry).toMatchObject({
    category: 'server_launch',
    code: 'jar_download_failed',
    message: 'Download to ~/x failed',
  });
  expect(entry?.correlationId).toMatch(/^launch_/);
  expect(sent).toMatchObject({
    event: 'server_error',
    properties: {
      correlation_id: entry?.correlationId,
      domain: 'server',
      full_code: 'server/jar_download_failed',
      operation: 'SERVER_SETUP',
      phase: 'unknown',
      message: 'Download to ~/x failed',
      minecraft_version: '1.20.4',
      folder: '~/x',
    },
  });
  expect(sent?.properties).not.toHaveProperty('version');
});
