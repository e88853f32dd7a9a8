/*
 * Checks how ports are chosen and claimed, using real sockets and real `server.properties` files
 * in temporary folders. `other` occupies `port` for the whole run and serves the first tests as
 * the port to avoid. Claims are held by server id and outlast a test, so the tests that claim
 * ports release them in `finally`, before they delete the folder.
 */
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer, type Server } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { parseServerPropertiesRobust } from '#shared/rules/server-properties';
import { freePort } from '../../../../../sandbox/free-port';
import { upsertServerInList } from '../list';
import { updateServerProperties } from '../properties';
import {
  claimCompanionPort,
  claimListenPort,
  claimPortForNewServer,
  getAvailablePort,
  releaseListenPort,
} from './listen-port';

/** Another program that listens over TCP. */
let other: Server;
let port: number;
beforeAll(async () => {
  port = await freePort();
  other = createServer().listen(port, '127.0.0.1');
  // Without this wait, the first search could run before the port is really taken.
  await once(other, 'listening');
});
afterAll(() => void other.close());

// Bedrock and voice chat use UDP, where a TCP listener on the same number does not interfere, so
// they may keep the preferred port. Without a type, the port is checked as for TCP.
it.each([
  ['minecraft-java', true],
  ['minecraft-bedrock', false],
  ['mc-simple-voice-chat', false],
  [undefined, true],
])('skips a port in use over TCP for a tunnel of type %s: %s', async (tunnelType, isPassedOver) => {
  const found = await getAvailablePort({ preferredPort: port, tunnelType });
  expect(found > port).toBe(isPassedOver);
});

it.skipIf(process.platform === 'win32')(
  'finds a free port where Windows blocks the library that lists open ports',
  async () => {
    const platform = Object.getOwnPropertyDescriptor(process, 'platform') as PropertyDescriptor;
    // Spreading the descriptor keeps the attributes of the property, so that it can be redefined
    // once more in `finally`. Otherwise the later tests would run as if on Windows.
    Object.defineProperty(process, 'platform', { ...platform, value: 'win32' });
    try {
      const found = await getAvailablePort({ preferredPort: port, tunnelType: 'minecraft-java' });
      // The occupied port still has to be noticed on this path, so the result lies above it.
      expect(found).toBeGreaterThan(port);
    } finally {
      Object.defineProperty(process, 'platform', platform);
    }
  },
);

it('reserves a separate port range for the players of each Bedrock server', async () => {
  const serverPath = mkdtempSync(join(tmpdir(), 'listen-port-'));
  // All three servers share one folder and differ only in their id, which is what separates their
  // claims.
  const server = (id: string) => ({ id, name: id, serverPath, serverType: 'bedrock' }) as const;
  const file = join(serverPath, 'server.properties');
  try {
    const first = await claimPortForNewServer(server('first'));
    // The first server holds at least 20 ports, its own included. If it got 20000, the second may
    // start at 20020 at the earliest.
    expect(await claimPortForNewServer(server('second'))).toBeGreaterThanOrEqual(first + 20);
    // This range starts on the last of the first server's 20 ports and has only 12 ports for 30
    // players, so it cannot stay.
    const range = `server-udp-ports=${first + 19}-${first + 30}`;
    writeFileSync(file, `max-players=30\nserver-port=${first + 45}\n${range}`);
    await claimListenPort(server('third'));
    const { 'server-port': port, 'server-udp-ports': ports } = parseServerPropertiesRobust(
      readFileSync(file, 'utf8'),
    ).properties;
    expect(port).toBeGreaterThanOrEqual(first + 45);
    // The new range starts at the server port and has one port for each of the 30 players, for
    // example 20045 to 20074.
    expect(ports).toBe(`${port}-${Number(port) + 29}`);
  } finally {
    for (const id of ['first', 'second', 'third']) releaseListenPort(id);
    rmSync(serverPath, { recursive: true });
  }
});

it('keeps a port that another program held only for a moment', async () => {
  const serverPath = mkdtempSync(join(tmpdir(), 'listen-port-'));
  const server = { id: 'kept', name: 'kept', serverPath, serverType: 'vanilla' } as const;
  try {
    const kept = await freePort();
    await updateServerProperties(server, { 'server-port': kept });
    // The listener closes 150 ms after it opens, so the claim begins while the port is taken and
    // has to outwait it. Giving up at the first look would move the server to another port.
    const looking = createServer().listen(kept, () => setTimeout(() => looking.close(), 150));
    await once(looking, 'listening');
    expect(await claimListenPort(server)).toBeUndefined();
  } finally {
    releaseListenPort('kept');
    rmSync(serverPath, { recursive: true });
  }
});

it('a server without a fixed port gets one for its tunnels', async () => {
  const serverPath = mkdtempSync(join(tmpdir(), 'listen-port-'));
  // The tunnel needs a known port to forward to, but 0 lets the system pick a different one at
  // each start.
  const tunnels = [{ tunnelId: 'mine', mainJava: true }];
  const server = { id: 'open', name: 'open', serverPath, serverType: 'vanilla', tunnels } as const;
  try {
    await updateServerProperties(server, { 'server-port': 0 });
    // The result is undefined although the file gets a new port, so it does not tell whether the
    // file has changed.
    expect(await claimListenPort(server)).toBeUndefined();
    // A first digit from 1 to 9 rules out the 0 that was there.
    expect(readFileSync(join(serverPath, 'server.properties'), 'utf8')).toMatch(/server-port=[1-9]/);
  } finally {
    releaseListenPort('open');
    rmSync(serverPath, { recursive: true });
  }
});

it('avoids the ports of stopped servers while other ports are free', async () => {
  const serverPath = mkdtempSync(join(tmpdir(), 'listen-port-'));
  const server = { id: 'new', name: 'new', serverPath, serverType: 'vanilla' } as const;
  try {
    const usual = await claimPortForNewServer(server);
    // Released so that only the file of the stopped server speaks for this port, not a claim from
    // this test.
    releaseListenPort('new');
    await upsertServerInList({ ...server, id: 'stopped' });
    await updateServerProperties({ id: 'stopped', serverPath }, { 'server-port': usual });
    expect(await claimPortForNewServer(server)).not.toBe(usual);
    releaseListenPort('new');
    // The copied files still contain the ports of the original.
    const copy = { ...server, isFreshCopy: true };
    // The file still holds `usual`, which the listed server also has. A fresh copy has to give it
    // up even though nothing listens there.
    expect(await claimListenPort(copy)).toBeUndefined();
    const { properties } = parseServerPropertiesRobust(
      readFileSync(join(serverPath, 'server.properties'), 'utf8'),
    );
    expect(properties['server-port']).not.toBe(usual);
    // The same holds for a companion port: asked for `usual`, the copy gets another one.
    expect(await claimCompanionPort('voiceChat', copy, usual)).not.toBe(usual);
  } finally {
    releaseListenPort('new');
    rmSync(serverPath, { recursive: true });
  }
});

it('a copy of a Bedrock server gets public ports that no other server uses', async () => {
  const place = mkdtempSync(join(tmpdir(), 'listen-port-'));
  const original = {
    id: 'original',
    name: 'one',
    serverPath: join(place, 'one'),
    serverType: 'bedrock',
  } as const;
  const copy = { ...original, id: 'copy', name: 'two', serverPath: join(place, 'two'), isFreshCopy: true };
  const port = await freePort();
  try {
    // Both servers get identical settings, as after copying a folder. Each has its own folder, so
    // the claim changes only the file of the copy.
    for (const server of [original, copy]) {
      mkdirSync(server.serverPath);
      await upsertServerInList(server);
      await updateServerProperties(server, {
        'server-port': port,
        'max-players': 5,
        'server-udp-ports': `203.0.113.7:${port + 2}-${port + 6}:${port + 50}-${port + 54}`,
      });
    }
    await claimListenPort(copy);
    const text = readFileSync(join(copy.serverPath, 'server.properties'), 'utf8');
    const { 'server-port': first, 'server-udp-ports': ports } = parseServerPropertiesRobust(text).properties;
    const range = `${first}-${Number(first) + 4}`;
    // The address stays, while both ranges now start at the new server port. With 20010 as that
    // port, each one is 20010 to 20014.
    expect(ports).toBe(`203.0.113.7:${range}:${range}`);
    // The new port also lies beyond the first range of the original, which ends at `port + 6`.
    expect(first).toBeGreaterThan(port + 6);
  } finally {
    releaseListenPort('copy');
    rmSync(place, { recursive: true });
  }
});

it('reports a port number that is too high', async () => {
  const serverPath = mkdtempSync(join(tmpdir(), 'listen-port-'));
  writeFileSync(join(serverPath, 'server.properties'), 'server-port=99999');
  // Ports end at 65535. The failure carries the number and the server's name, and the file's value
  // is reported instead of being replaced.
  await expect(claimListenPort({ id: 'a', name: 'Cove', serverPath })).rejects.toMatchObject({
    failure: { code: 'portImpossible', values: { port: 99999, server: 'Cove' } },
  });
  rmSync(serverPath, { recursive: true });
});

// 65536 is already one above the highest port, so none of the 100 numbers after it can be used
// either. The search has to end with an error instead of returning one of them.
it('does not search beyond the last port number', async () => {
  await expect(getAvailablePort({ preferredPort: 65_536 })).rejects.toThrow(
    'No available port found between 65536 and 65636',
  );
});
