/*
 * Checks the memory rules with fixed numbers, and the network address and the handlers against the
 * real machine.
 */
import { cpus, networkInterfaces, totalmem } from 'node:os';
import { expect, it } from 'vitest';
import { receiveFromPage } from '../../../channels';
import { WatchingWindow } from '../../servers/running/testing/window';
import { registerSystemInfoHandler } from '.';
import { getLanIpv4 } from './lan-address';
import { usableMemory } from './usable-memory';

// On Windows with 8192 MB the reserve is 1229, so 1000 free MB would leave less than nothing; 70%
// of the total, 5734, less the reserve gives 4505. The last case works out at 450 and is raised to
// 512.
it.each([
  ['win32', 8192, 1000, 4505],
  ['linux', 8192, 6000, 4362],
  ['linux', 8192, 100, 4096],
  ['darwin', 8192, 100, 5325],
  ['linux', 900, 300, 512],
] as const)('on %s with %i MB, %i of them free, servers may take %i MB', (platform, total, free, usable) => {
  expect(usableMemory(platform, total, free)).toBe(usable);
});

it('finds the local address of the route to the internet, and none without a route', async () => {
  const own = Object.values(networkInterfaces())
    .flatMap((addresses = []) => addresses)
    .filter(({ family, internal }) => family === 'IPv4' && !internal);
  // Traffic to one of the computer's own addresses also leaves from that address.
  for (const { address } of own) expect(await getLanIpv4(address)).toBe(address);
  expect(await getLanIpv4('127.0.0.1')).toBeNull();
  // The system does not allow a route to the broadcast address.
  expect(await getLanIpv4('255.255.255.255')).toBeNull();
});

it('sends the window the memory and processors of this computer', async () => {
  registerSystemInfoHandler();
  const page = new WatchingWindow(receiveFromPage);
  const info = await page.ask('get-system-info');
  const totalRam = Math.round(totalmem() / 1024 / 1024);
  // Free memory changes between two readings, so only its type is compared.
  expect(info).toEqual({ totalRam, availableRam: expect.any(Number), cpuCores: cpus().length });
  expect(await page.ask('get-app-version')).toMatch(/^\d+\.\d+\.\d+/);
});
