import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { createServer, type Server } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { claimFreePort, claimListenPort, getAvailablePort, releaseListenPort } from './listen-port';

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

it('gives each Bedrock server a port for every player, over which no other one gets hold', async () => {
  const serverPath = mkdtempSync(join(tmpdir(), 'listen-port-'));
  const server = (id: string) => ({ id, name: id, serverPath, serverType: 'bedrock' }) as const;
  try {
    const first = await claimFreePort(server('first'));
    expect(await claimFreePort(server('second'))).toBeGreaterThanOrEqual(first + 20);
    writeFileSync(
      join(serverPath, 'server.properties'),
      `server-port=1024\nserver-udp-ports=${first + 19}-${first + 30}`,
    );
    await expect(claimListenPort(server('third'))).rejects.toMatchObject({
      failure: { code: 'portOfOtherServer', values: { setting: 'server-udp-ports' } },
    });
  } finally {
    for (const id of ['first', 'second', 'third']) releaseListenPort(id);
    rmSync(serverPath, { recursive: true });
  }
});

it('does not look beyond the last port', async () => {
  await expect(getAvailablePort({ preferredPort: 65_536 })).rejects.toThrow(
    'No available port found between 65536 and 65636',
  );
});
