import { once } from 'node:events';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:net';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { parse } from 'yaml';
import type { SelectedPlugin } from '#shared/types/server-record';
import type { WizardConfig } from '#shared/types/wizard-config';
import { freePort } from '../../../../../sandbox/free-port';
import { connectivity } from '../../../../../sandbox/stand-ins/connectivity';
import type { SandboxAccount } from '../../../../../sandbox/stand-ins/tunnel-accounts';
import { tunnelService } from '../../../../../sandbox/stand-ins/tunnel-service';
import { setUpServers } from '../running/testing/setup';

vi.setConfig({ testTimeout: 120_000, hookTimeout: 120_000 });

const service = tunnelService();
const probes = connectivity();
let setup: Awaited<ReturnType<typeof setUpServers>>;
let account: SandboxAccount;

beforeAll(async () => {
  setup = await setUpServers(service, probes);
  const key = service.issueKey('premium');
  account = service.account(key);
  account.hasConnected = true;
  // Imported here so that this test file does not itself load the network modules before
  // `setUpServers` has finished.
  const { playitApiService } = await import('../../network/tunnel-service');
  const { setAgentId } = await import('../../network/tunnels');
  playitApiService.setAgentKey(key);
  setAgentId(account.agentId);
});
afterAll(() => setup.leave());

const plugin = (slug: string, fileName: string): SelectedPlugin => ({
  pluginSource: 'custom',
  projectId: slug,
  slug,
  name: slug,
  versionId: '',
  fileName,
});

it('restarts a server after its tunnels are created, so that Geyser and voice chat use them', async () => {
  const port = await freePort();
  const server = {
    serverType: 'paper',
    vezorivariveContentEnabled: false,
    selectedPlugins: [
      plugin('geyser', 'Geyser-Spigot.jar'),
      plugin('floodgate', 'Floodgate-Spigot.jar'),
      plugin('simple-voice-chat', 'voicechat.jar'),
    ],
  } as const;
  // The port is fixed, so that the test knows which one to take away later.
  const folder = await setup.addServer('new', server, { properties: { 'server-port': port } });
  const geyser = join(folder, 'plugins/Geyser-Spigot');
  mkdirSync(geyser, { recursive: true });
  // Geyser's settings exist before the first start and hold no token, so the token read from this
  // file below was added to existing settings.
  writeFileSync(join(geyser, 'config.yml'), 'bedrock: { port: 29160 }\n');
  for (const jar of ['Geyser-Spigot', 'Floodgate-Spigot', 'voicechat']) {
    writeFileSync(join(folder, 'plugins', `${jar}.jar`), '');
  }
  expect(await setup.runtime.startExistingServer('new')).toMatchObject({ success: true });

  // Another program takes the server's port as soon as it is free.
  const other = createServer();
  // `once` rejects when `listen` emits an error, and `waitFor` then tries again after 5 ms. The
  // result is not awaited yet, because the port becomes free only while the server restarts.
  const isTaken = vi.waitFor(() => once(other.listen(port), 'listening'), { interval: 5, timeout: 60_000 });
  const { retryTunnels } = await import('./tunnels');
  expect(await retryTunnels({ serverId: 'new', config: {} as WizardConfig })).toEqual({ success: true });
  // One `online` belongs to the first start and one to the restart.
  expect(setup.page.statuses('new').filter((status) => status === 'online')).toHaveLength(2);
  // Fails if the other program never got the port, so the check of the new port cannot pass by
  // luck.
  await isTaken;
  other.close();

  const tunnelOf = (wanted: string) => account.tunnels.find(({ kind }) => kind === wanted);
  const { bedrock } = parse(readFileSync(join(geyser, 'config.yml'), 'utf8'));
  expect(bedrock.signaling.nxs.token).toBe(tunnelOf('nethernet')?.netherNetToken);
  const voice = readFileSync(join(folder, 'plugins/voicechat/voicechat-server.properties'), 'utf8');
  // `port` is where players reach the tunnel, whereas `localPort`, checked below, is where it
  // leads on this computer.
  expect(voice).toContain(`voice_host=127.0.0.1:${tunnelOf('mc-simple-voice-chat')?.port}\n`);
  // The tunnels lead to the new ports of Geyser and the voice chat.
  const ports = () => [tunnelOf('nethernet')?.localPort, tunnelOf('mc-simple-voice-chat')?.localPort];
  const listens = [bedrock.port, Number(/^port=(\d+)$/m.exec(voice)?.[1])];
  // `ports` is a function so that each poll looks at the account again: the local ports may change
  // after the restart.
  await expect.poll(ports, { timeout: 20_000 }).toEqual(listens);
  expect(account.tunnels).toHaveLength(3);
  const settings = readFileSync(join(folder, 'server.properties'), 'utf8');
  const newPort = Number(/^server-port=(\d+)$/m.exec(settings)?.[1]);
  expect(newPort).not.toBe(port);
  expect(tunnelOf('minecraft-java')).toMatchObject({ enabled: true, localPort: newPort });
});

it('tells the owner when a restart is missing, and why a server has ended that did not restart', async () => {
  (await import('../../network/tunnels')).registerTunnelHandlers();
  const { fetchAgentData } = await import('../../network/tunnels');
  const { getCachedServerStatus, onPlayerListUpdate } = setup.runtime;
  const reason = (id: string) => getCachedServerStatus(id)?.outside?.code;
  const voiceTunnel = account.tunnels.find(({ kind }) => kind === 'mc-simple-voice-chat');
  if (!voiceTunnel) throw new Error('The first server has no voice chat');
  expect(reason('new')).toBeUndefined();
  voiceTunnel.port += 1; // as after a move to another region
  await fetchAgentData();
  expect(reason('new')).toBe('voiceChatNeedsRestart');
  expect(setup.runtime.getLogCacheForServer('new').join()).toContain('until the server has restarted');
  voiceTunnel.port -= 1;
  await fetchAgentData();
  expect(reason('new')).toBeUndefined();
  const { tunnels = [] } = (await setup.list.getServerRecord('new')) ?? {};
  // Stores the links without the flag: `keep('mainVoiceChat')` takes away the link of the voice
  // chat. Each call filters the original list, so the second call brings that link back and
  // removes only Geyser's.
  const keep = (flag: 'mainBedrock' | 'mainVoiceChat') =>
    setup.list.updateServerInList('new', { tunnels: tunnels.filter((link) => !link[flag]) });
  await keep('mainVoiceChat');
  expect(reason('new')).toBe('voiceChatTunnelGone');
  await keep('mainBedrock');
  expect(reason('new')).toBe('bedrockTunnelGone');
  await setup.list.updateServerInList('new', { tunnels });
  expect(reason('new')).toBeUndefined();

  const plugins = [plugin('geyser', 'Geyser-Spigot.jar')];
  const folder = await setup.addServer('played', { serverType: 'paper', selectedPlugins: plugins });
  mkdirSync(join(folder, 'plugins'), { recursive: true });
  writeFileSync(join(folder, 'plugins/Geyser-Spigot.jar'), '');
  expect(await setup.runtime.startExistingServer('played')).toMatchObject({ success: true });
  // With one player online, `connectCompanions` returns before the restart, so the server stays
  // online and its status says what is missing.
  onPlayerListUpdate('played', ['Ana']);
  const { retryTunnels } = await import('./tunnels');
  const retry = () => retryTunnels({ serverId: 'played', config: {} as WizardConfig });
  expect(await retry()).toEqual({ success: true });
  expect([reason('played'), getCachedServerStatus('played')?.status]).toEqual([
    'bedrockNeedsRestart',
    'online',
  ]);

  // Without players the next retry does restart the server, and the file written below makes that
  // start fail.
  onPlayerListUpdate('played', []);
  writeFileSync(join(folder, 'stand-in.properties'), 'crash=true\n');
  // Still a success: `connectCompanions` only logs a failed restart, and the server's status
  // carries the reason.
  expect(await retry()).toEqual({ success: true });
  expect(getCachedServerStatus('played')).toMatchObject({
    status: 'offline',
    lastEnd: { how: 'failed', failure: { code: expect.any(String) } },
  });
});
