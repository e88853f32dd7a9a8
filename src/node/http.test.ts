import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { gzipSync } from 'node:zlib';
import { getGlobalDispatcher, MockAgent, setGlobalDispatcher } from 'undici';
import { afterAll, beforeAll, beforeEach, describe, expect, it } from 'vitest';
import { type DownloadProgress, download, HttpError, requestJson, requestText } from './http';

const CONTENT = Buffer.from('a jar, or so it seems. '.repeat(20_000));
const digest = (algorithm: string) => createHash(algorithm).update(CONTENT).digest('hex');

async function echo(request: IncomingMessage, response: ServerResponse) {
  let body = '';
  for await (const chunk of request) body += chunk;
  response.end(JSON.stringify({ method: request.method, headers: request.headers, body }));
}

const routes: Record<string, (request: IncomingMessage, response: ServerResponse) => unknown> = {
  '/echo': echo,
  '/packed': (_, response) => response.setHeader('content-encoding', 'gzip').end(gzipSync('{"packed":true}')),
  '/empty': (_, response) => response.writeHead(204).end(),
  '/page': (_, response) => response.end('<html>'),
  '/refused': (_, response) => response.writeHead(403).end('{"reason":"no key"}'),
  '/silent': () => {},
  '/loop': (_, response) => response.writeHead(302, { location: '/loop' }).end(),
  '/moved': (_, response) => response.writeHead(302, { location: '/echo' }).end('moved'),
  '/elsewhere': (_, response) =>
    response.writeHead(307, { location: `${base.replace('127.0.0.1', 'localhost')}/echo` }).end(),
  '/file': (_, response) =>
    response.writeHead(200, { 'content-length': CONTENT.length, etag: '"1"' }).end(CONTENT),
  '/slow': async (_, response) => {
    for (let at = 0; at < CONTENT.length; at += 50_000) {
      response.write(CONTENT.subarray(at, at + 50_000));
      await new Promise((resolve) => setTimeout(resolve, 40));
    }
    response.end();
  },
  '/cut': (_, response) => {
    response.writeHead(200, { 'content-length': CONTENT.length }).write(CONTENT.subarray(0, 1000));
    setTimeout(() => response.destroy(), 50);
  },
  '/short': (request) =>
    request.socket.end(
      `HTTP/1.1 200 OK\r\nconnection: close\r\ncontent-length: ${CONTENT.length}\r\n\r\nonly this`,
    ),
  '/stalls': (_, response) => response.write(CONTENT.subarray(0, 1000)),
};

const server = createServer((request, response) =>
  routes[request.url?.split('?')[0] ?? '']?.(request, response),
);
let base = '';
let folder = '';

beforeAll(async () => {
  await once(server.listen(0), 'listening');
  base = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
});
afterAll(() => {
  server.close();
  server.closeAllConnections();
});
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'vezorivarive-http-'));
  return () => rm(folder, { recursive: true });
});

describe('small requests', () => {
  it('sends records as JSON and texts as they are', async () => {
    const post = (body: unknown) => requestJson(`${base}/echo`, { method: 'POST', body });
    expect(await post({ a: [1] })).toMatchObject({
      method: 'POST',
      body: '{"a":[1]}',
      headers: {
        'content-type': 'application/json',
        accept: 'application/json',
        'user-agent': 'vezorivarive',
      },
    });
    expect(await post('a=1')).toMatchObject({ body: 'a=1' });
    const headers = { Accept: 'text/plain', 'User-Agent': 'me' };
    expect(await requestJson(`${base}/echo`, { headers })).toMatchObject({
      headers: { accept: 'text/plain', 'user-agent': 'me' },
    });
  });

  it('reads packed and empty answers', async () => {
    expect(await requestJson(`${base}/packed`)).toEqual({ packed: true });
    expect(await requestJson(`${base}/empty`)).toBeUndefined();
    await expect(requestJson(`${base}/page`)).rejects.toThrow('answered something other than JSON');
  });

  it('tells a refusal with its status and its text, but not the keys in the address', async () => {
    const error = await requestText(`${base}/refused?key=secret`).catch((failure) => failure);
    expect(error).toBeInstanceOf(HttpError);
    expect(error).toMatchObject({
      status: 403,
      body: '{"reason":"no key"}',
      message: `${base}/refused answered 403 Forbidden`,
    });
  });

  it('ends at the time-out and at a cancellation', async () => {
    await expect(requestText(`${base}/silent`, { timeoutMs: 100 })).rejects.toMatchObject({
      name: 'TimeoutError',
      code: 'ETIMEDOUT',
    });
    const controller = new AbortController();
    setTimeout(() => controller.abort(), 50);
    await expect(requestText(`${base}/silent`, { signal: controller.signal })).rejects.toThrow('Aborted');
  });

  it('follows redirects a bounded number of times', async () => {
    expect(await requestJson(`${base}/moved`, { method: 'POST', body: {} })).toMatchObject({
      method: 'GET',
      body: '',
    });
    await expect(requestText(`${base}/loop`)).rejects.toThrow('redirects too often');
    const checkUrl = (url: URL) => {
      if (url.pathname !== '/moved') throw new Error('not there');
    };
    await expect(requestText(`${base}/moved`, { checkUrl })).rejects.toThrow('not there');
  });

  it('shows a login only to the host that it is for', async () => {
    const headers = { Authorization: 'Bearer secret', 'X-Trace': '1' };
    const answer = await requestJson(`${base}/elsewhere`, { method: 'POST', body: 'kept', headers });
    expect(answer).toMatchObject({ method: 'POST', body: 'kept', headers: { 'x-trace': '1' } });
    expect(answer).not.toHaveProperty('headers.authorization');
  });

  it('never follows from https to http', async () => {
    const before = getGlobalDispatcher();
    const agent = new MockAgent();
    agent.disableNetConnect();
    agent
      .get('https://safe.test')
      .intercept({ path: '/' })
      .reply(302, '', { headers: { location: `${base}/page` } });
    setGlobalDispatcher(agent);
    try {
      await expect(requestText('https://safe.test/')).rejects.toThrow('redirects to the insecure');
    } finally {
      setGlobalDispatcher(before);
    }
  });
});

describe('download', () => {
  it('replaces the file when every digest is right', async () => {
    const target = join(folder, 'mods', 'a.jar');
    const digests = { sha1: digest('sha1').toUpperCase(), sha512: digest('sha512'), md5: undefined };
    const headers = await download(`${base}/file`, target, { digests });
    expect(headers.etag).toBe('"1"');
    expect((await readFile(target)).equals(CONTENT)).toBe(true);
    expect(await readdir(join(folder, 'mods'))).toEqual(['a.jar']);
  });

  it('tells progress now and then, and the end', async () => {
    const told: DownloadProgress[] = [];
    await download(`${base}/slow`, join(folder, 'a.jar'), { onProgress: (progress) => told.push(progress) });
    expect(told.length).toBeGreaterThan(2);
    expect(told.length).toBeLessThan(8);
    expect(told.at(-1)).toEqual({ received: CONTENT.length, total: undefined });
  });

  it.each([
    ['/cut', {}, 'broke off'],
    ['/short', {}, 'broke off'],
    ['/refused', {}, '403'],
    ['/silent', { headerTimeoutMs: 100 }, 'did not answer within 0.1 s'],
    ['/stalls', { stallTimeoutMs: 100 }, 'sent nothing for 0.1 s'],
    ['/stalls', { signal: 'later' }, 'Aborted'],
    ['/file', { digests: { sha1: digest('sha1'), sha256: digest('sha1') } }, "The file's sha256 is"],
    ['/file', { maxBytes: 1000 }, 'larger than 1000 bytes'],
    ['/slow', { maxBytes: 1000 }, 'larger than 1000 bytes'],
  ])('leaves everything as it was after %s with %o', async (path, options, message) => {
    const target = join(folder, 'a.jar');
    await writeFile(target, 'old');
    const controller = new AbortController();
    if ('signal' in options) setTimeout(() => controller.abort(), 50);
    await expect(download(base + path, target, { ...options, signal: controller.signal })).rejects.toThrow(
      message,
    );
    expect(await readdir(folder)).toEqual(['a.jar']);
    expect(await readFile(target, 'utf8')).toBe('old');
  });

  it('hangs up when the file cannot be written', async () => {
    await writeFile(join(folder, 'file'), '');
    const hungUp = new Promise((resolve) => {
      server.once('request', (_, response) => response.once('close', resolve));
    });
    await expect(download(`${base}/stalls`, join(folder, 'file', 'a.jar'))).rejects.toThrow();
    await hungUp;
  });
});
