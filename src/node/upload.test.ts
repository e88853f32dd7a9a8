/*
 * Sends 30 MB to a local server that either drains the request with pauses or leaves it unread, to
 * show that `silenceMs` limits the gaps between pieces and not the whole upload.
 */
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { setTimeout as sleep } from 'node:timers/promises';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { upload } from './upload';

const MB = 1024 * 1024;
const content = Buffer.alloc(30 * MB, 'log');
let received = 0;
/** Reads slowly at "/slow", and nothing at all elsewhere. */
const server = createServer(async (request, response) => {
  if (request.url !== '/slow') return;
  let pauses = 0;
  for await (const chunk of request) {
    received += chunk.length;
    // One pause for each full megabyte: 30 pauses of 100 ms take about 3 s, longer than the 2 s of
    // silence allowed below.
    if (received / MB < pauses + 1) continue;
    pauses += 1;
    await sleep(100);
  }
  response.end();
});
let url = '';

beforeAll(async () => {
  // Port 0 lets the system choose a free port, which is known only once the server listens.
  await once(server.listen(0, '127.0.0.1'), 'listening');
  url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
});
afterAll(() => {
  server.close();
  // The request that was never answered could otherwise keep the server open.
  server.closeAllConnections();
});

it('completes a slow upload, but ends an inactive one', async () => {
  await upload(`${url}/slow`, content, content.length, { silenceMs: 2000 });
  expect(received).toBe(content.length);
  const inactive = upload(url, content, content.length, { silenceMs: 300 });
  await expect(inactive).rejects.toMatchObject({ failure: { code: 'serviceSilent' } });
});
