/*
 * Checks when the idle watchdog ends the service, by moving a faked clock instead of waiting. A
 * helper starts a watchdog and advances in steps of ten seconds until its callback has been
 * called. The tests combine this with a game, a job, a jump of the clock and real HTTP requests.
 */
import { once } from 'node:events';
import type { ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { beginJob, startIdleWatchdog } from './activity';
import { buildApp } from './app';
import { configure, readConfiguration } from './configuration';

beforeEach(() => {
  // Other timers stay real, because the last test needs the network to work while the clock is
  // faked.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval', 'Date'] });
});
afterEach(() => vi.useRealTimers());

/** Seconds until the watchdog ends the service; at most 200. */
function secondsToIdle(isServerRunning = () => false): number {
  const end = vi.fn();
  startIdleWatchdog(isServerRunning, end);
  for (let seconds = 0; seconds < 200; seconds += 10) {
    if (end.mock.calls.length > 0) return seconds;
    vi.advanceTimersByTime(10_000);
  }
  return Number.POSITIVE_INFINITY;
}

test('the service ends a minute after the last game, job or request', async () => {
  let gameEndsAt = Date.now() + 95_000;
  // The game runs until second 95; 150 is 60 s after 90, the last step at which it still ran.
  expect(secondsToIdle(() => Date.now() < gameEndsAt)).toBe(150);
  gameEndsAt = 0;
  const endJob = beginJob();
  expect(secondsToIdle()).toBe(Number.POSITIVE_INFINITY);
  endJob();
  // A job may be ended twice, and the second call must change nothing.
  endJob();
  expect(secondsToIdle()).toBe(60);
});

test('the time in which the computer sleeps does not count', () => {
  const end = vi.fn();
  startIdleWatchdog(() => false, end);
  vi.advanceTimersByTime(20_000);
  vi.setSystemTime(Date.now() + 3600_000);
  // Only 50 s have ticked, though the clock has moved by more than an hour.
  vi.advanceTimersByTime(30_000);
  expect(end).not.toHaveBeenCalled();
});

test('a request counts as activity until it is answered or cancelled', async () => {
  configure(readConfiguration(['--dir', '/nowhere', '--token', 't'], {}));
  const app = await buildApp();
  const arrival = new Promise<ServerResponse>((resolve) => {
    app.get('/never', (_request, reply) => {
      resolve(reply.raw);
      return new Promise(() => {});
    });
  });
  await app.listen({ port: 0, host: '127.0.0.1' });
  const url = `http://127.0.0.1:${(app.server.address() as AddressInfo).port}`;
  const headers = { authorization: 'Bearer t' };

  expect((await fetch(`${url}/health`, { headers })).status).toBe(200);
  const controller = new AbortController();
  const request = fetch(`${url}/never`, { headers, signal: controller.signal });
  // Waits until the request has reached the service, or the watchdog might be tested too early.
  const answer = await arrival;
  expect(secondsToIdle()).toBe(Number.POSITIVE_INFINITY);
  controller.abort();
  // The abort acts on the client first; the close event tells that the service has noticed it.
  await Promise.all([once(answer, 'close'), expect(request).rejects.toThrow()]);
  expect(secondsToIdle()).toBe(60);
  await app.close();
});
