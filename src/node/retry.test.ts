/*
 * Tests the retry loop, the calculation of waits and the connection test without using the
 * internet. The loop runs a scripted action that fails a chosen number of times, while its
 * callbacks record what happened. Waits are calculated with a fixed random source, which makes
 * them exact. The connection test talks to servers on the loopback address, whose HTTP server
 * answers with the status named in the path.
 */
import { once } from 'node:events';
import { createServer } from 'node:http';
import { type AddressInfo, createServer as createTcpServer } from 'node:net';
import { afterAll, beforeAll, describe, expect, it, vi } from 'vitest';
import { computeDelayMs, defaultHealthCheck, type RetryOptions, reliableRetry } from './retry';

const server = createServer((request, response) => {
  // Leaves the request open for ever, like a host that accepts connections but does not answer.
  if (request.url === '/silent') return;
  const isAsExpected =
    request.method === 'GET' && request.headers['user-agent'] === 'vezorivarive/health-check';
  // A request with another method or user agent gets 500 and so counts as offline. The `location`
  // leads to 500 as well, so `/302` passes only if the redirect is not followed.
  response.writeHead(isAsExpected ? Number(request.url?.slice(1)) : 500, { location: '/500' }).end('body');
});
/**
 * Known only after the server has its port. The tables of `it.each` are built earlier and
 * therefore contain paths instead of whole addresses.
 */
let base = '';
beforeAll(async () => {
  await once(server.listen(0, '127.0.0.1'), 'listening');
  base = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
});
afterAll(() => {
  server.close();
  // `close` only stops new connections; requests to `/silent` could keep theirs open.
  server.closeAllConnections();
});

describe('reliableRetry', () => {
  /** Runs an action that fails `failures` times, without real waits, and returns all events. */
  async function run(
    options: RetryOptions,
    failures = Number.POSITIVE_INFINITY,
    thrown: unknown = new Error('down'),
  ) {
    // Holds a number for each retry and a pair for giving up, in the order of the calls.
    const log: unknown[] = [];
    let attempts = 0;
    const action = async () => {
      attempts += 1;
      // With `failures` 2, attempts 1 and 2 throw and attempt 3 returns.
      if (attempts <= failures) throw thrown;
      return 'done';
    };
    // An initial delay of 0 makes every calculated wait 0. `options` comes last, so a case can
    // replace any of these defaults, even with undefined.
    const outcome = await reliableRetry(action, {
      initialDelayMs: 0,
      healthCheckFn: async () => true,
      onRetry: ({ attempt }) => log.push(attempt),
      onGiveUp: ({ reason, attempts: retries }) => log.push([reason, retries]),
      ...options,
    }).catch((error) => error);
    return { outcome: outcome instanceof Error ? outcome.message : outcome, attempts, log };
  }

  // The default of 4 retries gives 5 attempts. `shouldRetry` is first asked after the second
  // failure, so a refusal still allows 2. In the last case the wait is 300 ms ± 20 %, at least 240
  // ms, so the second failure comes after the limit of 200 ms, whatever the jitter.
  it.each<[string, RetryOptions, number | undefined, object]>([
    ['success', {}, 2, { outcome: 'done', attempts: 3, log: [1, 2] }],
    [
      'retries used up',
      {},
      undefined,
      { outcome: 'down', attempts: 5, log: [1, 2, 3, 4, ['max_retries', 4]] },
    ],
    ['no retries', { maxRetries: 0 }, undefined, { attempts: 1, log: [['max_retries', 0]] }],
    ['retries left open', { maxRetries: null }, undefined, { attempts: 5 }],
    [
      'refusal, after one retry',
      { shouldRetry: () => false },
      undefined,
      { attempts: 2, log: [1, ['non_retryable', 1]] },
    ],
    [
      'time used up',
      { maxElapsedMs: 200, initialDelayMs: 300, backoffStrategy: 'even' },
      undefined,
      { attempts: 2, log: [1, ['max_elapsed', 1]] },
    ],
  ])('ends with %s', async (_, options, failures, expected) => {
    expect(await run(options, failures)).toMatchObject(expected);
  });

  it('wraps a thrown value that is not an error', async () => {
    expect(await run({ maxRetries: 0 }, 1, 'x')).toMatchObject({ outcome: 'x' });
  });

  // Without jitter the waits are exact: 20 ms, or 20 × 1.5 = 30 ms while offline.
  it('checks the connection and waits longer while offline', async () => {
    const delays: unknown[] = [];
    const options: RetryOptions = {
      maxRetries: 1,
      initialDelayMs: 20,
      backoffStrategy: 'even',
      jitterRatio: 0,
      onRetry: ({ nextDelayMs, healthOk }) => delays.push([nextDelayMs, healthOk]),
    };
    // A health check that rejects counts as offline and does not end the retries.
    await run({ ...options, healthCheckFn: () => Promise.reject(new Error('no answer')) });
    // The explicit undefined removes the check that `run` supplies. The state is then null, which
    // must not lengthen the wait.
    await run({ ...options, healthCheckFn: undefined, disableDefaultHealthCheck: true });
    expect(delays).toEqual([
      [30, false],
      [20, null],
    ]);
  });

  // Each case stops the loop at a different place. The health check never settles and the wait
  // lasts at least 48 s, so only the signal can end them within the time of a test.
  it.each<[string, number, RetryOptions]>([
    ['before the first attempt', 0, {}],
    ['while it asks for the connection', 1, { healthCheckFn: () => new Promise(() => {}) }],
    ['during a wait', 1, { initialDelayMs: 60_000, backoffStrategy: 'even' }],
  ])('ends at once when cancelled %s', async (_, attempts, options) => {
    const controller = new AbortController();
    // An abort in advance must prevent even the first attempt. Otherwise 20 ms are enough for the
    // action to fail once and the loop to reach its check or wait.
    if (attempts === 0) controller.abort();
    else setTimeout(() => controller.abort(), 20);
    const onGiveUp = vi.fn();
    const result = await run({ ...options, onGiveUp, signal: controller.signal });
    expect(result).toMatchObject({ outcome: 'Aborted', attempts });
    // A cancellation is not reported as giving up.
    expect(onGiveUp).not.toHaveBeenCalled();
  });

  // A full disk is final by its code alone. EACCES is final only together with a path; without one
  // it may come from a blocked connection and gets all 5 attempts.
  it.each([
    [{ code: 'ENOSPC', syscall: 'write' }, 1],
    [{ code: 'EACCES', syscall: 'open', path: '/here' }, 1],
    [{ code: 'EACCES', syscall: 'connect', address: '1.1.1.1' }, 5],
  ])('after %j makes %i attempts', async (details, attempts) => {
    // The details sit in the cause, so they are found only by following the chain of causes.
    const failure = new Error('on this computer', { cause: Object.assign(new Error('failed'), details) });
    expect(await run({}, undefined, failure)).toMatchObject({ outcome: 'on this computer', attempts });
  });
});

// The third retry has a base of 500 × 2 × 2 = 2000, and full jitter picks from 0 to 2000
// inclusive. "even" varies a base of 1000 by 20 %, from 800 to 1200. The cap applies after the
// offline factor: 12000 × 1.5 = 18000 becomes 15000.
it.each<[string, Parameters<typeof computeDelayMs>, number]>([
  ['nothing at the least', [1, {}, false, () => 0], 0],
  ['the whole base at the most', [3, {}, false, () => 0.99999], 2000],
  ['four fifths of the base', [2, { backoffStrategy: 'even' }, false, () => 0], 800],
  ['six fifths of the base', [2, { backoffStrategy: 'even' }, false, () => 1], 1200],
  ['half as much again while offline', [1, {}, true, () => 0.99999], 750],
  ['never more than the cap', [1, { initialDelayMs: 12_000 }, true, () => 0.99999], 15_000],
  [
    'the usual when an option is left undefined',
    [1, { initialDelayMs: undefined }, false, () => 0.99999],
    500,
  ],
])('waits %s', (_, args, delay) => {
  expect(computeDelayMs(...args)).toBe(delay);
});

// A redirect counts as an answer, a status from 400 on does not. One good response outweighs a
// failed and a silent address beside it.
it.each([
  [['/204'], true],
  [['/302'], true],
  [['/404'], false],
  [['/503', '/silent', '/200'], true],
  [['/silent'], false],
  [[], false],
])('treats responses from %j as online: %s', async (paths, online) => {
  const urls = paths.map((path) => base + path);
  const timeoutMs = online ? 10_000 : 200; // one response is enough, so the silent address must not cause a wait
  // The two added addresses must fail without making the check throw. For the empty list they are
  // the only ones asked.
  expect(await defaultHealthCheck([...urls, 'http://127.0.0.1:1/', 'nonsense'], timeoutMs)).toBe(online);
});

it('a health check has a time limit for opening a connection', async () => {
  // Accepts connections but never takes part in the TLS handshake, so an https request hangs
  // before it is even sent.
  const mute = createTcpServer();
  await once(mute.listen(0, '127.0.0.1'), 'listening');
  const startedAt = performance.now();
  expect(await defaultHealthCheck([`https://127.0.0.1:${(mute.address() as AddressInfo).port}/`], 100)).toBe(
    false,
  );
  // The bound is generous for slow computers, yet shows that the limit of 100 ms took effect
  // during the handshake.
  expect(performance.now() - startedAt).toBeLessThan(5000);
  mute.close();
});
