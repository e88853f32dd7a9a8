/*
 * Checks over real local sockets that `Subscribers` drops readers by silence or by backlog without
 * harming the others. Only the two timeout functions are faked, because the sockets and the
 * `nextTick` that uncorks them must go on working. One reader pauses, one vanishes without being
 * removed, and one keeps reading.
 */
import { once } from 'node:events';
import type { AddressInfo } from 'node:net';
import { afterEach, expect, test, vi } from 'vitest';
import { WebSocket, WebSocketServer } from 'ws';
import { Subscribers } from './subscribers';

afterEach(() => vi.useRealTimers());

test('drops a reader that has stopped reading, and the others receive everything', async () => {
  const server = new WebSocketServer({ port: 0, host: '127.0.0.1' });
  await once(server, 'listening');
  const subscribers = new Subscribers();
  const connect = async () => {
    const client = new WebSocket(`ws://127.0.0.1:${(server.address() as AddressInfo).port}`);
    const [[connection, request]] = await Promise.all([once(server, 'connection'), once(client, 'open')]);
    subscribers.add(connection, request.socket);
    return { client, connection: connection as WebSocket };
  };
  const [stalled, gone, healthy] = [await connect(), await connect(), await connect()];
  const lengths: number[] = [];
  healthy.client.on('message', (data) => lengths.push((data as Buffer).length));
  stalled.client.pause();
  gone.client.terminate();

  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const megabyte = 'x'.repeat(1024 * 1024);
  const send = async (count: number) => {
    const expected = lengths.length + count;
    for (let i = 0; i < count; i++) subscribers.send(megabyte);
    while (lengths.length < expected) await once(healthy.client, 'message');
  };
  // 20 MiB is above the 4 MiB that start the watch but below the 32 MiB that drop at once, so only
  // the 60 seconds can end the stalled connection.
  await send(20);
  vi.advanceTimersByTime(59_000);
  expect(stalled.connection.readyState).toBe(WebSocket.OPEN);
  vi.advanceTimersByTime(1000);
  expect(stalled.connection.readyState).toBe(WebSocket.CLOSING);
  // The healthy reader was watched during the burst too; a timer left running would end its
  // connection here.
  vi.advanceTimersByTime(300_000);
  await send(1);
  expect(healthy.connection.readyState).toBe(WebSocket.OPEN);
  expect(new Set(lengths)).toEqual(new Set([megabyte.length]));

  const flooded = await connect();
  flooded.client.pause();
  // Nothing is written out during this loop, so after 32 messages the backlog with its framing
  // exceeds 32 MiB and the next call drops the reader without any time passing.
  for (let i = 0; i < 60; i++) subscribers.sendTo(flooded.connection, megabyte);
  expect(flooded.connection.readyState).toBe(WebSocket.CLOSING);

  for (const client of server.clients) client.terminate();
  server.close();
});
