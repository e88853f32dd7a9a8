/*
 * Tests which location is chosen for a server's players, and that a running server is measured
 * again when its tunnels arrive. The second test drives the real stores and replaces only the host
 * bridge.
 */
import { expect, it, vi } from 'vitest';
import type { ServerRecord } from '#shared/types/server-record';
import type { TunnelInfo, TunnelType } from '#shared/types/tunnels';
import { useServerListStore } from '../../../stores/useServerListStore';
import { useServerStatusStore } from '../../../stores/useServerStatusStore';
import { useTunnelsStore } from '../../../stores/useTunnelsStore';
import { followRunningServers, getServerPingTargetId } from './running-servers';

const tunnel = (tunnelId: string, tunnelType: TunnelType, region: string) =>
  ({ tunnelId, tunnelType, region }) as TunnelInfo;
const TUNNELS = [
  tunnel('voice', 'mc-simple-voice-chat', 'asia'),
  tunnel('java', 'minecraft-java', 'europe'),
  tunnel('bedrock', 'nethernet', 'south-america'),
  tunnel('plain', 'raw-tcp', 'india'),
];
const VOICE = { tunnelId: 'voice', mainVoiceChat: true };
/**
 * The voice chat link comes first, to show that neither its position nor its own main flag makes
 * it the players' tunnel.
 */
const ALL = [VOICE, { tunnelId: 'java', mainJava: true }, { tunnelId: 'bedrock', mainBedrock: true }];

// In the fourth row the main link points to an unknown tunnel. It still wins over the suitable
// 'plain' one, so the result is the global location and not India.
it.each([
  ['paper', ALL, 'Europe'],
  ['bedrock', ALL, 'SouthAmerica'],
  ['paper', [VOICE, { tunnelId: 'plain' }], 'India'],
  ['paper', [{ tunnelId: 'gone', mainJava: true }, { tunnelId: 'plain' }], 'GlobalAnycast'],
  ['paper', undefined, 'GlobalAnycast'],
] satisfies [ServerRecord['serverType'], ServerRecord['tunnels'], string][])(
  'players of a %s server with %j come through %s',
  (serverType, tunnels, expected) => {
    expect(getServerPingTargetId({ id: 'one', serverType, tunnels }, TUNNELS)).toBe(expected);
  },
);

it('measures a running server again when its tunnel is known', () => {
  const testPlayitTarget = vi.fn(async () => ({ latencyAvg: 20 }));
  vi.stubGlobal('window', { hostBridge: { testPlayitTarget } });
  const end = followRunningServers();
  const server: Partial<ServerRecord> = { id: 'one', name: 'One', tunnels: ALL };
  // Nothing is measured yet, because the server has no running status. Going online asks for the
  // global location, and the tunnels then lead to Europe.
  useServerListStore.getState().setServers([server as ServerRecord]);
  useServerStatusStore.getState().updateStatus('one', { status: 'online' });
  useTunnelsStore.getState().setTunnels(TUNNELS);
  end();
  expect(testPlayitTarget.mock.calls).toEqual([['GlobalAnycast'], ['Europe']]);
});
