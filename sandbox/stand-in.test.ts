import { createHash } from 'node:crypto';
import { gzipSync } from 'node:zlib';
import { afterEach, expect, test, vi } from 'vitest';
import { GeneratedFile } from './generated-file';
import { type Behaviour, type Routes, StandIn } from './stand-in';

const started: StandIn[] = [];

function start(routes: Routes): Promise<StandIn> {
  const standIn = new StandIn('shop', routes);
  // Remembered before it starts, so that cleaning up also covers a start that fails halfway.
  started.push(standIn);
  return standIn.start();
}

afterEach(async () => {
  // `splice(0)` empties the list while handing over its entries. Stopping one that a test has
  // already stopped does nothing.
  await Promise.all(started.splice(0).map((standIn) => standIn.stop()));
});

/**
 * The open TCP handles of this process, of servers as well as of clients.
 */
const tcp = () => process.getActiveResourcesInfo().filter((resource) => resource.startsWith('TCP'));

test('a stand-in answers by its routes and records its requests', async () => {
  const shop = await start({
    'GET /v1.0/items/:id': ({ query }, { id }) => ({ json: { id, size: query.get('size') } }),
    'POST /orders': async ({ body }) => ({ status: 201, headers: { location: '/orders/1' }, body }),
    'GET /files/*': { body: 'text' },
  });
  // The parameter arrives decoded as "red hat", while the recorded path below keeps `%20`.
  const item = await fetch(`${shop.url}/v1.0/items/red%20hat?size=3`);
  expect([item.headers.get('content-type'), await item.json()]).toEqual([
    'application/json',
    { id: 'red hat', size: '3' },
  ]);
  // The route sends back the body it has seen, so the answer "packed" proves that it was
  // decompressed.
  const order = await fetch(`${shop.url}/orders`, {
    method: 'POST',
    headers: { 'content-encoding': 'gzip' },
    body: gzipSync('packed'),
  });
  expect([order.status, order.headers.get('location'), await order.text()]).toEqual([
    201,
    '/orders/1',
    'packed',
  ]);
  // A HEAD request uses the GET route: the length of "text" is announced, but no body follows.
  const head = await fetch(`${shop.url}/files/a/b.txt`, { method: 'HEAD' });
  expect([head.status, head.headers.get('content-length'), await head.text()]).toEqual([200, '4', '']);
  // The dot in the route stands for itself and does not match the "x". Unknown requests are
  // recorded too, as the list below shows.
  expect((await fetch(`${shop.url}/v1x0/items/1`)).status).toBe(404);
  expect(shop.requests.map(({ method, path }) => `${method} ${path}`)).toEqual([
    'GET /v1.0/items/red%20hat',
    'POST /orders',
    'HEAD /files/a/b.txt',
    'GET /v1x0/items/1',
  ]);
});

test('a large file is generated: complete, in parts and without a length', async () => {
  const jar = new GeneratedFile(5_000_001, 'server.jar');
  const shop = await start({
    'GET /jar': { body: jar },
    'GET /stream': { body: jar, withoutLength: true },
  });
  const get = async (path: string, range?: string) => {
    const response = await fetch(`${shop.url}${path}`, { headers: range ? { range } : {} });
    const bytes = Buffer.from(await response.arrayBuffer());
    const [length, part] = ['content-length', 'content-range'].map((name) => response.headers.get(name));
    return { status: response.status, length, part, bytes };
  };
  const whole = await get('/jar');
  expect(whole).toMatchObject({ status: 200, length: '5000001' });
  expect(createHash('sha1').update(whole.bytes).digest('hex')).toBe(jar.digest('sha1'));
  // The name takes part in the content: the same size under another name gives other bytes.
  expect(new GeneratedFile(5_000_001, 'other.jar').digest('sha1')).not.toBe(jar.digest('sha1'));

  // `to` is exclusive, unlike the end in the header: `bytes=65530-200000` ends before 200,001. The
  // last 70,000 of 5,000,001 bytes start at 4,930,001.
  for (const [range, from, to] of [
    ['bytes=65530-200000', 65_530, 200_001],
    ['bytes=4999999-', 4_999_999, 5_000_001],
    ['bytes=-70000', 4_930_001, 5_000_001],
  ] as const) {
    const part = await get('/jar', range);
    expect(part).toMatchObject({ status: 206, part: `bytes ${from}-${to - 1}/5000001` });
    expect(part.bytes.equals(whole.bytes.subarray(from, to))).toBe(true);
  }
  // The last byte has the index 5,000,000, so this range starts just behind the end.
  expect(await get('/jar', 'bytes=5000001-')).toMatchObject({ status: 416, part: 'bytes */5000001' });

  // Without a length the range is ignored, and the whole file comes with status 200.
  const stream = await get('/stream', 'bytes=10-');
  expect(stream).toMatchObject({ status: 200, length: null });
  expect(stream.bytes.equals(whole.bytes)).toBe(true);
});

/** Returns the status, the number of bytes received, and the duration. */
async function download(url: string) {
  const startedAt = performance.now();
  // A status of 0 in the result means that no response arrived at all.
  let [status, received, broken] = [0, 0, false];
  try {
    const response = await fetch(url);
    status = response.status;
    // Counting chunk by chunk keeps the number of bytes that came before a break, which reading
    // the body at once would lose.
    for await (const chunk of response.body ?? []) received += chunk.length;
  } catch {
    broken = true;
  }
  return { status, received, broken, ms: performance.now() - startedAt };
}

// Each row holds the behaviour, what the client must see and the least duration in milliseconds. A
// cut after 0 bytes still delivers status 200, unlike a refused connection, where the status stays
// 0. The limit of 145 leaves a little room below the delay of 150.
test.each<[Behaviour, Partial<Awaited<ReturnType<typeof download>>>, number]>([
  [{}, { status: 200, received: 100_000, broken: false }, 0],
  [{ delayMs: 150 }, { status: 200, received: 100_000, broken: false }, 145],
  [{ bytesPerSecond: 500_000 }, { status: 200, received: 100_000, broken: false }, 145],
  [{ refuse: 503 }, { status: 503, received: 0, broken: false }, 0],
  [{ refuse: 'connection' }, { status: 0, broken: true }, 0],
  [{ cutAfter: 70_000 }, { status: 200, received: 70_000, broken: true }, 0],
  [{ cutAfter: 0 }, { status: 200, received: 0, broken: true }, 0],
])('with the behaviour %j, a client receives %j', async (behaviour, seen, atLeastMs) => {
  const body = new GeneratedFile(100_000);
  const shop = await start({ 'GET /sized': { body }, 'GET /unsized': { body, withoutLength: true } });
  shop.behave(behaviour);
  // Without a length, the client can notice a cut only by the missing end of the body, so both
  // kinds are tried.
  for (const path of ['/sized', '/unsized']) {
    const result = await download(shop.url + path);
    expect(result).toMatchObject(seen);
    expect(result.ms).toBeGreaterThanOrEqual(atLeastMs);
  }
  shop.behave();
  expect(await download(`${shop.url}/sized`)).toMatchObject({ received: 100_000, broken: false });
});

test('faults can be limited to one route and a number of requests', async () => {
  const shop = await start({ 'GET /list': { json: [] }, 'GET /items/:id': { json: {} } });
  // Requests to other routes do not use up the count: `/list` stays at 200, the first two items
  // fail and the third succeeds.
  shop.behave({ refuse: 500, route: 'GET /items/:id', times: 2 });
  const statuses = [];
  for (const path of ['/list', '/items/1', '/list', '/items/2', '/items/3']) {
    statuses.push((await fetch(shop.url + path)).status);
  }
  expect(statuses).toEqual([200, 500, 200, 500, 200]);
});

test('a stop breaks open responses, and a restart uses the same port', async () => {
  const [shop, other] = [
    await start({ 'GET /': { body: 'shop' } }),
    await start({ 'GET /': { body: 'other' } }),
  ];
  const { url } = shop;
  // Holds the answer back so long that the response is surely still open when the server stops.
  shop.behave({ delayMs: 60_000 });
  const waiting = download(url);
  await vi.waitFor(() => expect(shop.requests).toHaveLength(1));
  await shop.stop();
  expect(await waiting).toMatchObject({ broken: true });
  expect(await download(url)).toMatchObject({ status: 0, broken: true });
  expect(await (await fetch(other.url)).text()).toBe('other');

  shop.behave();
  await shop.start();
  expect(shop.url).toBe(url);
  expect(await (await fetch(url)).text()).toBe('shop');
  expect(other.requests).toHaveLength(1);

  // Stopped here and not only in the cleanup, because the next line expects no TCP handle to be
  // left. Client connections may close a little later, hence the wait.
  await Promise.all([shop.stop(), other.stop()]);
  await vi.waitFor(() => expect(tcp()).toEqual([]));
});
