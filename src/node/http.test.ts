/*
 * Sends requests to a real local server, each of whose routes misbehaves or answers in one
 * particular way, and checks what the request functions return or throw. The server takes a free
 * port before the first test, and `base` holds its address from then on. Routes are chosen by the
 * path without its query, so a test can add a query to tell its requests apart. Only the redirect
 * from https uses a mocked connection, since the local server speaks plain http.
 */
import { once } from 'node:events';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { gzipSync } from 'node:zlib';
import { getGlobalDispatcher, MockAgent, setGlobalDispatcher } from 'undici';
import { afterAll, beforeAll, describe, expect, it } from 'vitest';
import { HttpError, type RequestOptions, requestJson, requestText } from './http';

/**
 * Returns the request as the server saw it. Node gives header names in lower case, so the tests
 * expect them that way.
 */
async function echo(request: IncomingMessage, response: ServerResponse) {
  let body = '';
  for await (const chunk of request) body += chunk;
  response.end(JSON.stringify({ method: request.method, headers: request.headers, body }));
}

/**
 * The client breaks off such a response, which makes the pipeline reject; the empty `catch` keeps
 * that from becoming an unhandled rejection.
 */
const endless = (_: IncomingMessage, response: ServerResponse) =>
  pipeline(Readable.from(forEver()), response).catch(() => {});
function* forEver() {
  // The loop has no condition and yields the same buffer each time, so an endless body needs only
  // one megabyte of memory for its source.
  for (const chunk = Buffer.alloc(1_000_000, 'more '); ; ) yield chunk;
}

/** The requests whose first attempt got no response. */
const lost = new Set<string>();

const routes: Record<string, (request: IncomingMessage, response: ServerResponse) => unknown> = {
  '/echo': echo,
  '/packed': (_, response) => response.setHeader('content-encoding', 'gzip').end(gzipSync('{"packed":true}')),
  '/empty': (_, response) => response.writeHead(204).end(),
  '/page': (_, response) => response.end('<html>'),
  '/refused': (_, response) => response.writeHead(403).end('{"reason":"no key"}'),
  '/silent': () => {},
  '/lost': (request, response) => {
    // The key contains the query, so requests with different options are counted apart, even when
    // they run at the same time.
    const key = `${request.method} ${request.url}`;
    // The first request for a key is only noted and stays open without an answer; a second one
    // gets "found".
    if (lost.has(key)) response.end('found');
    lost.add(key);
  },
  '/endless': endless,
  '/endless-refusal': (request, response) => endless(request, response.writeHead(403)),
  '/bomb': (_, response) =>
    response.setHeader('content-encoding', 'gzip').end(gzipSync(Buffer.alloc(40_000_000))),
  '/loop': (_, response) => response.writeHead(302, { location: '/loop' }).end(),
  '/moved': (_, response) => response.writeHead(302, { location: '/echo' }).end('moved'),
  '/elsewhere': (_, response) =>
    response.writeHead(307, { location: `${base.replace('127.0.0.1', 'localhost')}/echo` }).end(),
  '/busy': (_, response) => response.writeHead(429, { 'x-ratelimit-reset': '3' }).end(),
  '/drips': async (_, response) => {
    // Thirteen characters with 20 ms after each take about 260 ms in all, though no single pause
    // is long.
    for (const part of 'slow but sure') {
      response.write(part);
      await new Promise((resolve) => setTimeout(resolve, 20));
    }
    response.end();
  },
};

const server = createServer((request, response) =>
  routes[request.url?.split('?')[0] ?? '']?.(request, response),
);
/**
 * Routes read this only when a request arrives, so the address in a redirect already has the real
 * port.
 */
let base = '';

beforeAll(async () => {
  await once(server.listen(0), 'listening');
  base = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
});
afterAll(() => {
  // `close` alone would wait for open connections, and the silent routes never finish theirs.
  server.close();
  server.closeAllConnections();
});
describe('small requests', () => {
  it('sends records as JSON and texts unchanged', async () => {
    const post = (body: unknown) => requestJson(`${base}/echo`, { method: 'POST', body });
    expect(await post({ a: [1] })).toMatchObject({
      method: 'POST',
      body: '{"a":[1]}',
      headers: {
        'content-type': 'application/json',
        accept: 'application/json',
        'user-agent': expect.stringMatching(/^vezorivarive\/[\d.]+ \(https:\S+\)$/),
      },
    });
    expect(await post('a=1')).toMatchObject({ body: 'a=1' });
    // The names differ in case from the defaults. If both were sent, Node would join the two
    // `accept` values with a comma and the comparison would fail.
    const headers = { Accept: 'text/plain', 'User-Agent': 'me' };
    expect(await requestJson(`${base}/echo`, { headers })).toMatchObject({
      headers: { accept: 'text/plain', 'user-agent': 'me' },
    });
  });

  it('reads compressed and empty responses', async () => {
    expect(await requestJson(`${base}/packed`)).toEqual({ packed: true });
    expect(await requestJson(`${base}/empty`)).toBeUndefined();
    await expect(requestJson(`${base}/page`)).rejects.toThrow('answered something other than JSON');
  });

  it('reports an error status with its text, but without the keys in the address', async () => {
    // Turns the rejection into a value, so that its class and its fields can both be checked. A
    // text from a successful request would fail the first check.
    const error = await requestText(`${base}/refused?key=secret`).catch((failure) => failure);
    expect(error).toBeInstanceOf(HttpError);
    expect(error).toMatchObject({
      status: 403,
      body: '{"reason":"no key"}',
      message: `${base}/refused answered 403 Forbidden`,
    });
  });

  it('limits the size of a response', async () => {
    await expect(requestText(`${base}/endless`)).rejects.toThrow('above the size limit');
    // Zeros pack into a tiny response, so only a limit on the unpacked size can stop this one.
    await expect(requestText(`${base}/bomb`)).rejects.toThrow();
    // A refusal with an oversized text must still be reported by its status.
    await expect(requestText(`${base}/endless-refusal`)).rejects.toMatchObject({ status: 403 });
  });

  it('names a service that does not respond, and waits for a slow one', async () => {
    await expect(requestText(`${base}/silent`, { timeoutMs: 100 })).rejects.toMatchObject({
      failure: { code: 'serviceSilent', values: { service: new URL(base).host } },
    });
    // The whole response takes longer than 150 ms, so the limit must not apply to the total time
    // while data keeps coming.
    expect(await requestText(`${base}/drips`, { timeoutMs: 150 })).toBe('slow but sure');
  });

  it('sends a request again when the first one is lost, if the service may receive it twice', async () => {
    // The options in the query give each of the three calls its own key. Otherwise the two POST
    // requests would share one, and the last could be answered because of the other.
    const ask = (options: RequestOptions) =>
      requestText(`${base}/lost?${JSON.stringify(options)}`, { timeoutMs: 8000, ...options }).catch(
        (error) => error.failure.code,
      );
    const post = { method: 'POST', body: 'list' };
    expect(await Promise.all([ask({}), ask({ ...post, isRepeatable: true }), ask(post)])).toEqual([
      'found',
      'found',
      'serviceSilent',
    ]);
  }, 20_000);

  it('returns the pause that a service asks for', async () => {
    // The header counts in seconds, the result in milliseconds: 3 becomes 3000.
    await expect(requestText(`${base}/busy`)).rejects.toMatchObject({ status: 429, retryAfterMs: 3000 });
  });

  it('ends at a cancellation', async () => {
    const controller = new AbortController();
    setTimeout(() => controller.abort(), 50);
    await expect(requestText(`${base}/silent`, { signal: controller.signal })).rejects.toThrow('Aborted');
  });

  it('limits the number of redirects', async () => {
    // After a 302, a POST goes on as a GET without its body, which the echo shows.
    expect(await requestJson(`${base}/moved`, { method: 'POST', body: {} })).toMatchObject({
      method: 'GET',
      body: '',
    });
    await expect(requestText(`${base}/loop`)).rejects.toThrow('redirects too often');
    // Accepts the first address and refuses the target of its redirect, so the error proves that
    // the check also runs for redirects.
    const checkUrl = (url: URL) => {
      if (url.pathname !== '/moved') throw new Error('not there');
    };
    await expect(requestText(`${base}/moved`, { checkUrl })).rejects.toThrow('not there');
  });

  it('sends credentials only to their own host', async () => {
    const headers = { Authorization: 'Bearer secret', 'X-Trace': '1' };
    const answer = await requestJson(`${base}/elsewhere`, { method: 'POST', body: 'kept', headers });
    expect(answer).toMatchObject({ method: 'POST', body: 'kept', headers: { 'x-trace': '1' } });
    expect(answer).not.toHaveProperty('headers.authorization');
  });

  it('never follows a redirect from https to http', async () => {
    // The dispatcher is global, so it is put back even when the expectation fails.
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
