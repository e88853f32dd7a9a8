/*
 * Checks how requests behave when the connectivity probes fail, using local servers only. The
 * probes run for the whole file, and a test that stops them has to start them again for the next
 * one. The mute server counts the data it gets in `asked`, and `ask` turns a failure into its
 * message so that both outcomes can be compared as text.
 */
import { once } from 'node:events';
import { type AddressInfo, createServer, type Server } from 'node:net';
import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { startStandIns } from '../../sandbox/services-file';
import { connectivity } from '../../sandbox/stand-ins/connectivity';
import { requestText } from './http';
import { reliableRetry, withoutWaitingForNetwork } from './retry';

const probes = connectivity();
/** Accepts connections but never responds, like some broken networks. */
let mute: Server;
let asked = 0;
beforeAll(() => startStandIns(probes));
beforeEach(async () => {
  asked = 0;
  mute = createServer((socket) => {
    socket
      .on('error', () => {})
      .on('data', () => {
        asked += 1;
      });
  });
  await once(mute.listen(0, '127.0.0.1'), 'listening');
});
afterEach(() => {
  mute.close();
});

const nowhere = () => `http://127.0.0.1:${(mute.address() as AddressInfo).port}/`;
const ask = (url = nowhere()) => reliableRetry(() => requestText(url)).catch((error) => error.message);

test('retries a refusing service, even when the connection test fails', async () => {
  await probes.stop();
  vi.spyOn(Math, 'random').mockReturnValue(0);
  const refusing = connectivity();
  await refusing.start();
  // With the probes stopped, these 503 answers are the only sign that the computer is online.
  refusing.behave({ refuse: 503, times: 2 });
  expect(await withoutWaitingForNetwork(() => ask(`${refusing.url}/cdn-cgi/trace`))).toContain('ip=');
  await refusing.stop();
  await probes.start();
});

test('work without need of the network detects once that there is none', async () => {
  await probes.stop();
  const answers = await withoutWaitingForNetwork(async () => [await ask(), await ask(), await ask()]);
  expect(answers).toEqual(Array(3).fill('This computer is offline'));
  expect(asked).toBe(1);
  // A new operation does not repeat the futile request: the count stays at 1.
  expect(await withoutWaitingForNetwork(() => ask())).toBe('This computer is offline');
  expect(asked).toBe(1);

  await probes.start();
  expect(await withoutWaitingForNetwork(() => ask(`${probes.url}/cdn-cgi/trace`))).toContain('ip=');
});
