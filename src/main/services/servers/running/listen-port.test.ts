import { createServer, type Server } from 'node:net';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { getAvailablePort } from './listen-port';

/** Somebody who listens over TCP, on a port whose neighbours exist. */
let other: Server;
let port: number;
beforeAll(async () => {
  other = createServer().listen(0, '127.0.0.1');
  await new Promise((resolve) => other.once('listening', resolve));
  port = (other.address() as { port: number }).port;
});
afterAll(() => void other.close());

it.each([
  ['minecraft-java', true],
  ['minecraft-bedrock', false],
  ['mc-simple-voice-chat', false],
  [undefined, true],
])('a port that is taken over TCP is no port for %s: %s', async (tunnelType, isPassedOver) => {
  const found = await getAvailablePort({ preferredPort: port, tunnelType });
  expect(found > port).toBe(isPassedOver);
});

it('does not look beyond the last port', async () => {
  await expect(getAvailablePort({ preferredPort: 65_536 })).rejects.toThrow(
    'No available port found between 65536 and 65636',
  );
});
