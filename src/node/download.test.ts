/*
 * Runs downloads against a local HTTP server whose routes break, stall, refuse or change their
 * file on purpose. Tests choose a route by its path and set `cuts`, the number of failures that
 * `/busy` and the breaking routes still have to produce. The server notes the range header of
 * every request in `ranges`, which therefore also shows how many requests were made. Both are
 * reset before each test, together with a fresh folder and target.
 */
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest';
import { type DownloadProgress, download, isDownloaded } from './download';

/**
 * 23 bytes repeated 20,000 times give 460,000 bytes, so a cut after 300,000 leaves 160,000 for the
 * next request.
 */
const CONTENT = Buffer.from('a jar, or so it seems. '.repeat(20_000));
const digest = (algorithm: string) => createHash(algorithm).update(CONTENT).digest('hex');

type Handler = (request: IncomingMessage, response: ServerResponse) => unknown;

/** Serves a file, but breaks the connection after this number of bytes until `cuts` is used up. */
const breaking =
  (
    cutAfter: number,
    { headers = {} as Record<string, string>, content = CONTENT, knowsRanges = true } = {},
  ): Handler =>
  (request, response) => {
    const { range, 'if-range': wanted } = request.headers;
    // As in HTTP, an `if-range` value that no longer matches the etag voids the range, and the
    // whole file is sent with status 200.
    const isRest = range && knowsRanges && (!wanted || wanted === headers.etag);
    const from = isRest ? Number(/\d+/.exec(range)?.[0]) : 0;
    response.writeHead(isRest ? 206 : 200, {
      ...headers,
      'content-length': content.length - from,
      ...(isRest && { 'content-range': `bytes ${from}-${content.length - 1}/${content.length}` }),
    });
    if (cuts <= 0) return response.end(content.subarray(from));
    cuts -= 1;
    // The headers have promised more bytes than this, so the client can tell the break from a
    // normal end. The delay gives the written bytes time to arrive before the connection is
    // destroyed.
    response.write(content.subarray(from, from + cutAfter), () => setTimeout(() => response.destroy(), 20));
  };
let cuts = 0;

const routes: Record<string, Handler> = {
  '/refused': (_, response) => response.writeHead(403).end('{"reason":"no key"}'),
  '/down': (_, response) => response.writeHead(503).end(),
  '/silent': () => {},
  '/file': (_, response) =>
    response.writeHead(200, { 'content-length': CONTENT.length, etag: '"1"' }).end(CONTENT),
  '/slow': async (_, response) => {
    // Ten chunks with 40 ms after each take about 400 ms. No content length is sent, so the total
    // stays undefined in the progress reports.
    for (let at = 0; at < CONTENT.length; at += 50_000) {
      response.write(CONTENT.subarray(at, at + 50_000));
      await new Promise((resolve) => setTimeout(resolve, 40));
    }
    response.end();
  },
  '/breaks': breaking(300_000, { headers: { etag: '"1"' } }),
  '/breaks-soon': breaking(1000, { headers: { etag: '"1"' } }),
  '/breaks-without-ranges': breaking(300_000, { knowsRanges: false }),
  '/stalls': (_, response) => response.write(CONTENT.subarray(0, 1000)),
  '/busy': (_, response) =>
    cuts-- > 0 ? response.writeHead(429, { 'retry-after': '1' }).end() : response.end(CONTENT),
};

let ranges: (string | undefined)[] = [];
const server = createServer((request, response) => {
  // Noted before the route runs, so a handler sees a length of 1 during the first request.
  ranges.push(request.headers.range);
  routes[request.url ?? '']?.(request, response);
});
let base = '';
let folder = '';
let target = '';

beforeAll(async () => {
  await once(server.listen(0), 'listening');
  base = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
});
afterAll(() => {
  server.close();
  // Some routes never end their response, and `close` alone would leave those connections open.
  server.closeAllConnections();
});
beforeEach(async () => {
  vi.spyOn(Math, 'random').mockReturnValue(0); // makes retries wait as short as possible
  folder = await mkdtemp(join(tmpdir(), 'vezorivarive-download-'));
  target = join(folder, 'a.jar');
  ranges = [];
  cuts = 0;
  // Vitest runs a function returned from `beforeEach` as the cleanup after the test.
  return () => rm(folder, { recursive: true });
});

it('replaces the file when every digest matches', async () => {
  // Digests are compared in lower case, and an undefined one is skipped.
  const digests = { sha1: digest('sha1').toUpperCase(), sha512: digest('sha512'), md5: undefined };
  const headers = await download(`${base}/file`, join(folder, 'mods', 'a.jar'), { digests });
  expect(headers.etag).toBe('"1"');
  expect((await readFile(join(folder, 'mods', 'a.jar'))).equals(CONTENT)).toBe(true);
  expect(await readdir(join(folder, 'mods'))).toEqual(['a.jar']);
  expect(await isDownloaded(join(folder, 'mods', 'a.jar'), digests)).toBe(true);
  expect(await isDownloaded(join(folder, 'mods', 'a.jar'), { sha1: digest('md5') })).toBe(false);
});

it('reports progress regularly and at the end', async () => {
  const progressReports: DownloadProgress[] = [];
  await download(`${base}/slow`, target, { onProgress: (progress) => progressReports.push(progress) });
  expect(progressReports.length).toBeGreaterThan(2);
  expect(progressReports.length).toBeLessThan(8);
  expect(progressReports.at(-1)).toEqual({ received: CONTENT.length, total: undefined });
});

describe('after a broken connection, a download', () => {
  it.each([
    // Data that was still in transit at the break is lost.
    ['continues where it stopped', '/breaks', 1, [undefined, expect.stringMatching(/^bytes=\d{5,6}-$/)]],
    [
      'starts again if the server does not support ranges',
      '/breaks-without-ranges',
      1,
      [undefined, undefined],
    ],
    [
      'fails when three attempts bring almost no data',
      '/breaks-soon',
      9,
      [undefined, 'bytes=1000-', 'bytes=2000-'],
    ],
  ])('%s', async (_, path, times, asked) => {
    cuts = times;
    const outcome = await download(base + path, target).then(
      () => 'done',
      (error) => error.message,
    );
    // The route without ranges sends no etag and no digest is given, so a changed file could not
    // be noticed and the second request asks for everything. On `/breaks-soon` each request adds
    // 1000 bytes, far below the 256 KiB that reset the count of poor tries, so the third failure
    // is final.
    expect(ranges).toEqual(asked);
    expect(outcome).toBe(times === 1 ? 'done' : 'The connection broke off');
    if (times === 1) expect((await readFile(target)).equals(CONTENT)).toBe(true);
  });

  it.each([
    ['the etag is new', { etag: '"2"' }],
    ['only the digest is wrong', { etag: '"1"' }],
  ])('never joins parts of two files when the server has changed its file: %s', async (_, headers) => {
    // The same length as the new content, so the total in `content-range` cannot reveal the
    // change. With a new etag the server answers the second request with the whole file. With the
    // same etag it sends the rest of the new file, the digest of the joined parts is wrong, and a
    // third request starts from zero.
    const older = Buffer.alloc(CONTENT.length, 'older');
    routes['/changed'] = (request, response) => {
      const isFirst = ranges.length === 1;
      return breaking(300_000, isFirst ? { headers: { etag: '"1"' }, content: older } : { headers })(
        request,
        response,
      );
    };
    cuts = 1;
    await download(`${base}/changed`, target, { digests: { sha1: digest('sha1') } });
    expect((await readFile(target)).equals(CONTENT)).toBe(true);
  });

  it('waits for the server up to the allowed silence', async () => {
    let isAway = false;
    routes['/outage'] = (request, response) => {
      if (isAway) return response.destroy();
      isAway = true;
      setTimeout(() => {
        isAway = false;
      }, 400);
      return breaking(300_000, { headers: { etag: '"1"' } })(request, response);
    };
    cuts = 1;
    await download(`${base}/outage`, target);
    // At least one request failed during the outage. Such requests bring no bytes after earlier
    // progress, so they do not count as poor tries.
    expect(ranges.length).toBeGreaterThan(2);
    expect((await readFile(target)).equals(CONTENT)).toBe(true);

    cuts = 9;
    routes['/gone'] = (request, response) =>
      ranges.length > 1
        ? response.destroy()
        : breaking(300_000, { headers: { etag: '"1"' } })(request, response);
    ranges = [];
    // Failed attempts do not extend the limit, which is set anew only when data arrives or an
    // announced pause ends. The 300 ms therefore cover all attempts since the last byte.
    await expect(download(`${base}/gone`, target, { silenceMs: 300 })).rejects.toMatchObject({
      failure: { code: 'serviceSilent' },
    });
  });
});

it('a download is retried after the pause that a busy service asks for', async () => {
  cuts = 1;
  const startedAt = performance.now();
  await download(`${base}/busy`, target, { firstByteMs: 500 });
  // The pause of one second is longer than `firstByteMs`, so this passes only because an announced
  // pause is not counted as silence. The 50 ms below a second are tolerance for timers.
  expect(performance.now() - startedAt).toBeGreaterThan(950);
});

it.each([
  ['/refused', {}, '403', 1],
  ['/down', {}, '503', 3],
  ['/silent', { firstByteMs: 100 }, 'does not answer', 1],
  ['/stalls', { silenceMs: 100 }, 'does not answer', 1],
  ['/stalls', { signal: 'later' }, 'Aborted', 1],
  ['/file', { digests: { sha1: digest('sha1'), sha256: digest('sha1') } }, "The file's sha256 is", 1],
  ['/file', { size: CONTENT.length + 1 }, 'bytes instead of', 1],
  ['/file', { maxBytes: 1000 }, 'larger than 1000 bytes', 1],
  ['/slow', { maxBytes: 1000 }, 'larger than 1000 bytes', 1],
])('changes nothing after %s with %o', async (path, options, message, requests) => {
  await writeFile(target, 'old');
  const controller = new AbortController();
  // The text in the table only marks the case: the real signal replaces it below because it comes
  // after the spread options.
  if ('signal' in options) setTimeout(() => controller.abort(), 50);
  await expect(download(base + path, target, { ...options, signal: controller.signal })).rejects.toThrow(
    message,
  );
  // Only the 503 is worth repeating, up to three poor tries. A wrong digest of a file that came in
  // one piece is final at once.
  expect(ranges).toHaveLength(requests);
  expect(await readdir(folder)).toEqual(['a.jar']);
  expect(await readFile(target, 'utf8')).toBe('old');
});

it('sends no request for a file that cannot be written', async () => {
  // A plain file stands where the parent folder should be, so preparing the target fails before
  // anything is requested.
  await writeFile(join(folder, 'file'), '');
  await expect(download(`${base}/file`, join(folder, 'file', 'a.jar'))).rejects.toThrow();
  expect(ranges).toEqual([]);
});
