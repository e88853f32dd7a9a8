/*
 * Tests what a start does about the version of a game: an old Java game without log protection is
 * stopped, and a Bedrock server is updated. Both tests run on Linux alone and share one
 * environment with simulated download services, which they tell to refuse or delay. The order
 * inside a test matters, because each start builds on the files left by the one before.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeEach, expect, it, vi } from 'vitest';
import { bedrock } from '../../../sandbox/stand-ins/bedrock';
import { connectivity } from '../../../sandbox/stand-ins/connectivity';
import { minecraft } from '../../../sandbox/stand-ins/minecraft';
import { setUpServers } from '../services/servers/running/testing/setup';

vi.setConfig({ testTimeout: 120_000 });

const [vendor, bedrockVendor] = [minecraft(), bedrock()];
const setup = await setUpServers(vendor, bedrockVendor, connectivity());
afterAll(() => setup.leave());
beforeEach(() => {
  vi.spyOn(Math, 'random').mockReturnValue(0); // no pauses between tries
});

const { startExistingServer, stopExistingServer } = setup.runtime;
const record = async (id: string) => (await setup.list.getServerRecord(id)) ?? {};

const onLinux = it.runIf(process.platform === 'linux');

onLinux('protects each start from attacks through the log', async () => {
  const settings = 'log4j2_112-116.xml';
  const argument = `-Dlog4j.configurationFile=${settings}`;
  const start = 'fabric-server-launch.jar';
  const folder = await setup.addServer(
    'old',
    // The record names the fix for another version, and the game is older than both.
    { serverType: 'fabric', version: '1.21.4', jvmArgs: ['-Xss4M', '-Dlog4j2.formatMsgNoLookups=true'] },
    { version: '1.16.5', start, startMs: 1000 },
  );
  // The version in the failure is 1.16.5, that of the installed game, and not the 1.21.4 of the
  // record.
  expect(await startExistingServer('old')).toMatchObject({
    success: false,
    failure: { code: 'gameUnprotected', values: { server: 'old', version: '1.16.5' } },
  });
  expect(setup.page.statuses('old')).not.toContain('online');

  // The settings file cannot be fetched now, so the start fails for another reason than before.
  // Once the service answers, the same start works.
  vendor.behave({ refuse: 'connection' });
  expect(await startExistingServer('old')).toMatchObject({ failure: { code: 'logProtectionMissing' } });
  vendor.behave();
  expect(await startExistingServer('old')).toMatchObject({ success: true });
  const { pid } = await vi.waitFor(async () => {
    const server = await record('old');
    expect(server).toMatchObject({ version: '1.16.5', pid: expect.any(Number) });
    return server as { readonly pid: number };
  });
  // Linux separates the arguments in this file with zero characters.
  const command = readFileSync(`/proc/${pid}/cmdline`, 'utf8').split('\0');
  // The memory argument of the record stays, while its log argument gives way to the one with the
  // settings file.
  expect(command.filter((word) => /^-(?:Dlog4j|Xss)/.test(word))).toEqual(['-Xss4M', argument]);
  expect(readFileSync(join(folder, settings), 'utf8')).toContain('<Configuration');
  await stopExistingServer('old');
});

onLinux('updates a Bedrock server before each start, but does not wait for a silent service', async () => {
  await setup.addServer('rock', { serverType: 'bedrock' }, { edition: 'bedrock' });
  const starts = async (version: string) => {
    const begunAt = performance.now();
    expect(await startExistingServer('rock')).toMatchObject({ success: true });
    const tookMs = performance.now() - begunAt;
    // The version may reach the record after the start has returned, so it is polled.
    await vi.waitFor(async () => expect(await record('rock')).toMatchObject({ version }), 20_000);
    await stopExistingServer('rock', { waitForFullState: true });
    return tookMs;
  };
  await starts('1.26.60.2');
  bedrockVendor.current.version = '1.26.61.1';
  for (const route of [
    'GET /api/v1.0/download/links',
    'GET /bedrockdedicatedserver/bin-:system/bedrock-server-:version.zip',
  ]) {
    // The first route gives the download links and the second the archive itself. With either
    // delayed by 60 s, the start has to go on within 12 s with the version already there.
    bedrockVendor.behave({ delayMs: 60_000, route });
    expect(await starts('1.26.60.2')).toBeLessThan(12_000);
  }
  bedrockVendor.behave();
  await starts('1.26.61.1');
});
