import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { parse } from 'yaml';
import type { StoredServer } from '#shared/types/server-record';
import { connectivity } from '../../../../../sandbox/stand-ins/connectivity';
import { geyser } from '../../../../../sandbox/stand-ins/geyser';
import { modrinth } from '../../../../../sandbox/stand-ins/modrinth';
import { setUpServers } from '../../servers/running/testing/setup';

vi.setConfig({ testTimeout: 120_000, hookTimeout: 120_000 });

const standIns = [geyser(), connectivity(), modrinth()];
const HOST = { ipv4: '203.0.113.7', portStart: 28454 };
const TOKEN = 'secret of the tunnel';
const CONFIG = 'plugins/Geyser-Spigot/config.yml';
const VOICE = 'plugins/voicechat/voicechat-server.properties';

let setup: Awaited<ReturnType<typeof setUpServers>>;
let tunnels: typeof import('../tunnels');

beforeAll(async () => {
  setup = await setUpServers(...standIns);
  tunnels = await import('../tunnels');
  (await import('.')).registerGeyserHandlers();
  (await import('../voice-chat')).registerVoiceChatHandlers();
  tunnels.upsertTunnel({ tunnelId: 'bedrock', tunnelType: 'nethernet', nethernetToken: TOKEN });
  tunnels.upsertTunnel({ tunnelId: 'voice', tunnelType: 'mc-simple-voice-chat', ...HOST });
});
afterAll(() => setup.leave());

const read = (id: string, path: string) => readFileSync(join(setup.folder, id, path), 'utf8');

async function addServer(id: string, fields: Partial<StoredServer>, files: Record<string, string> = {}) {
  const folder = await setup.addServer(id, {
    serverType: 'paper',
    version: '1.21.4',
    vezorivariveContentEnabled: false,
    ...fields,
  });
  for (const [path, text] of Object.entries(files)) {
    mkdirSync(dirname(join(folder, path)), { recursive: true });
    writeFileSync(join(folder, path), text);
  }
}

const GEYSER = {
  selectedPlugins: [{ slug: 'geyser', fileName: 'Geyser-Spigot.jar' }],
} as unknown as StoredServer;
const LINKS = [
  { tunnelId: 'bedrock', mainBedrock: true },
  { tunnelId: 'voice', mainVoiceChat: true },
];

it('configures Geyser and voice chat for their tunnels at the start, and repairs the settings on request', async () => {
  await addServer(
    'both',
    { ...GEYSER, tunnels: LINKS },
    { 'plugins/Geyser-Spigot.jar': '', [CONFIG]: '# mine\nbedrock:\n  transport: raknet\n' },
  );
  const check = () => setup.page.ask('check-geyser-config-health', { serverId: 'both' });
  expect(await check()).toMatchObject({ isGeyserServer: true, health: { healthy: false } });

  expect(await setup.runtime.startExistingServer('both')).toMatchObject({ success: true });
  expect(read('both', CONFIG)).toContain('# mine');
  expect(await setup.page.ask('setup-paper-geyser', { serverId: 'both' })).toMatchObject({
    success: false,
    failure: { code: 'serverMustStop' },
  });
  const { port, signaling } = parse(read('both', CONFIG)).bedrock;
  expect(signaling).toMatchObject({ mode: 'nxs', nxs: { token: TOKEN } });
  expect(await setup.list.getServerRecord('both')).toMatchObject({ bedrockPort: port });
  expect(read('both', VOICE)).toMatch(/\nport=28454\n[\s\S]*\nvoice_host=203\.0\.113\.7:28454\n/);
  expect(await check()).toMatchObject({ health: { healthy: true } });

  writeFileSync(join(setup.folder, 'both', CONFIG), 'bedrock: { port: 1 }\n');
  const repaired = await setup.page.ask('repatch-geyser-config', { serverId: 'both' });
  expect(repaired).toMatchObject({
    success: true,
    needsRestart: true,
    bedrockPort: port,
    health: { healthy: true },
  });
  expect(JSON.stringify([repaired, await check()])).not.toContain(TOKEN);
  expect(parse(read('both', CONFIG))).toMatchObject({
    bedrock: { port },
    java: { 'auth-type': 'floodgate' },
  });
  expect(await check()).toMatchObject({ promptDismissed: true });
});

it('asks for a restart if a server has started before its new tunnels were known', async () => {
  tunnels.registerTunnelHandlers();
  const links = LINKS.map((link) => ({ ...link, tunnelId: `late ${link.tunnelId}` }));
  const files = { 'plugins/Geyser-Spigot.jar': '', 'plugins/voicechat-bukkit.jar': '' };
  await addServer('early', { ...GEYSER, tunnels: links }, files);
  const reason = () => setup.runtime.getCachedServerStatus('early')?.outside?.code;
  const readTunnels = (port: number) => {
    const place = { ...HOST, portStart: port };
    tunnels.upsertTunnel({ tunnelId: 'late voice', tunnelType: 'mc-simple-voice-chat', ...place });
    tunnels.upsertTunnel({
      tunnelId: 'late bedrock',
      tunnelType: 'nethernet',
      nethernetToken: `key ${port}`,
    });
  };
  expect(await setup.runtime.startExistingServer('early')).toMatchObject({ success: true });
  expect(reason()).toBeUndefined();
  readTunnels(28460);
  expect(reason()).toBe('bedrockNeedsRestart');
  expect(await setup.runtime.restartExistingServer('early')).toMatchObject({ success: true });
  expect(reason()).toBeUndefined();

  // The next run of the application does not know the tunnels yet, but their settings are right.
  for (const { tunnelId } of links) tunnels.removeTunnel(tunnelId);
  expect(await setup.runtime.restartExistingServer('early')).toMatchObject({ success: true });
  readTunnels(28460);
  expect(reason()).toBeUndefined();
  readTunnels(28461);
  expect(reason()).toBe('bedrockNeedsRestart');
});

it('does not change settings that the user manages', async () => {
  const config = '# mine\nbedrock: { port: 29140, transport: raknet }\njava: { auth-type: offline }\n';
  await addServer(
    'own',
    { ...GEYSER, tunnels: LINKS.slice(0, 1), manageGeyserConfig: false },
    { 'plugins/Geyser-Spigot.jar': '', [CONFIG]: config },
  );
  expect(await setup.runtime.startExistingServer('own')).toMatchObject({ success: true });
  expect(read('own', CONFIG)).toBe(config);
  expect(await setup.list.getServerRecord('own')).toMatchObject({ bedrockPort: 29140 });
});

it('reports settings that cannot be repaired, and writes nothing', async () => {
  await addServer('forge', { serverType: 'forge' });
  await addServer('plain', {});
  const answers = [];
  for (const serverId of ['forge', 'plain', 'nobody']) {
    answers.push(await setup.page.ask('repatch-geyser-config', { serverId }));
  }
  expect(answers).toMatchObject([
    { success: false, error: 'Unsupported server type for Geyser config patch: forge' },
    { success: false, failure: { code: 'geyserMissing' } },
    { success: false, failure: { code: 'serverNotFound' } },
  ]);
  expect(existsSync(join(setup.folder, 'plain', CONFIG))).toBe(false);
  expect(await setup.page.ask('check-geyser-config-health', { serverId: 'forge' })).toMatchObject({
    success: true,
    isGeyserServer: false,
    health: null,
  });
});

it('adds Geyser and Floodgate together, and connects the voice chat with its mod for players', async () => {
  await addServer('press', { tunnels: LINKS.slice(1) });
  expect(await setup.page.ask('setup-paper-geyser', { serverId: 'press' })).toEqual({
    success: true,
    warnings: [],
  });
  expect(parse(read('press', CONFIG))).toMatchObject({ java: { 'auth-type': 'floodgate' } });
  const slugs = async () =>
    (await setup.list.getServerRecord('press'))?.selectedPlugins?.map(({ slug }) => slug);
  expect(await slugs()).toEqual(['geyser', 'floodgate']);

  const filePath = join(setup.folder, 'press', VOICE);
  const connect = (address = {}) =>
    setup.page.ask('write-svc-voicechat-server-properties', { serverId: 'press', ...address });
  expect(await connect({ localPort: 0, voiceHost: '203.0.113.7:28454' })).toMatchObject({
    success: false,
    failure: { values: { detail: 'Invalid local UDP port' } },
  });
  expect(await connect()).toEqual({ success: true, filePath });
  expect(read('press', VOICE)).toContain('voice_host=203.0.113.7:28454');
  await expect
    .poll(async () => (await setup.list.getServerRecord('press'))?.required_mods, { timeout: 20_000 })
    .toMatchObject([
      { slug: 'simple-voice-chat', modScope: 'client', fileName: 'voicechat-fabric-1.21.4-2.6.16.jar' },
    ]);
});

it('downloads the newest jars only into server folders', async () => {
  await addServer('jars', {}, { 'plugins/Geyser-Spigot.jar': 'older' });
  const fetchTo = (channel: 'download-geyser-jar' | 'download-floodgate-jar', targetPath: string) =>
    setup.page.ask(channel, { targetPath });
  const jarPath = join(setup.folder, 'jars/plugins/Geyser-Spigot.jar');
  expect(await fetchTo('download-geyser-jar', jarPath)).toMatchObject({ success: true, jarPath });
  expect(read('jars', 'plugins/Geyser-Spigot.jar')).toContain('plugin.yml');
  const outside = join(setup.folder, 'jars/../floodgate.jar');
  expect(await fetchTo('download-floodgate-jar', outside)).toMatchObject({ success: false });
  expect(existsSync(outside)).toBe(false);
  expect(await fetchTo('download-geyser-jar', '')).toMatchObject({ error: 'No target path was provided' });
});

it('repairs the settings only while the tunnel is known, and asks again until then', async () => {
  const config = 'bedrock:\n  transport: raknet\n';
  tunnels.upsertTunnel({ tunnelId: 'without-token', tunnelType: 'nethernet' });
  for (const tunnelId of ['unknown', 'without-token']) {
    await addServer(
      tunnelId,
      { ...GEYSER, tunnels: [{ tunnelId, mainBedrock: true }] },
      { 'plugins/Geyser-Spigot.jar': '', [CONFIG]: config },
    );
    expect(await setup.page.ask('repatch-geyser-config', { serverId: tunnelId })).toMatchObject({
      success: false,
      failure: { code: 'geyserTunnelUnknown' },
    });
    expect(await setup.page.ask('check-geyser-config-health', { serverId: tunnelId })).toMatchObject({
      promptDismissed: false,
      health: tunnelId === 'unknown' ? null : { issues: ['missing_token'] },
    });
  }
});
