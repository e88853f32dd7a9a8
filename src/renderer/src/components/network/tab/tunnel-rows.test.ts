/*
 * Checks how links, received tunnels and creations become table rows, which tunnels count as
 * unused, and how typed ports are read.
 */
import { expect, it } from 'vitest';
import type { TunnelInfo } from '#shared/types/tunnels';
import { readPort, rowsOf, unusedTunnels } from './tunnel-rows';

/**
 * The default domain gives each tunnel an address. Passing `domain: null` makes one that has none
 * yet.
 */
const tunnel = (tunnelId: string, more: Partial<TunnelInfo> = {}) =>
  ({ tunnelId, tunnelType: 'nethernet', domain: `${tunnelId}.example`, ...more }) as TunnelInfo;

/**
 * No test supplies a tunnel for 'unknown', so it stands for a link that the service has not
 * described yet.
 */
const server = {
  id: 'a',
  name: 'A',
  isModpack: false,
  hasCustomStartScript: false,
  vezorivariveContentEnabled: false,
  tunnels: [{ tunnelId: 'ready' }, { tunnelId: 'young' }, { tunnelId: 'unknown' }],
};

it('shows the tunnels of a server, with or without an address, and then those in creation', () => {
  const creations = [
    { tunnelId: 'pending-1', tunnelType: 'raw-tcp', serverId: 'a' },
    { tunnelId: 'pending-2', tunnelType: 'raw-tcp', serverId: 'b' },
  ] as const;
  // 'pending-2' belongs to server 'b' and must not appear. 'young' was received without an
  // address, so its row is new and carries no tunnel.
  const rows = rowsOf(server, [tunnel('ready'), tunnel('young', { domain: null })], creations);
  const shown = rows.map(({ link, tunnelType, tunnel, isNew }) => [
    link.tunnelId,
    tunnelType,
    tunnel?.domain,
    isNew,
  ]);
  expect(shown).toEqual([
    ['ready', 'nethernet', 'ready.example', false],
    ['young', 'nethernet', undefined, true],
    ['unknown', 'minecraft-java', undefined, false],
    ['pending-1', 'raw-tcp', undefined, true],
  ]);
});

it('offers unused tunnels, but not those in creation', () => {
  const tunnels = [
    tunnel('ready'),
    tunnel('free'),
    tunnel('young', { domain: null }),
    tunnel('new', { tunnelType: 'minecraft-java' }),
  ];
  // The creation hides 'new', which has the same type. 'ready' is linked and 'young' has no
  // address, which leaves 'free'.
  const creations = [{ tunnelId: 'pending-1', tunnelType: 'minecraft-java', serverId: 'a' }] as const;
  expect(unusedTunnels(tunnels, [server], creations)).toEqual([tunnels[1]]);
});

// An empty text needs its own case because `Number('')` is 0, which would otherwise read as
// 'invalid'.
it.each([
  ['25565', 25565],
  [' 1 ', 1],
  ['65535', 65535],
  ['', 'none'],
  ['abc', 'none'],
  ['0', 'invalid'],
  ['65536', 'invalid'],
  ['25565.5', 'invalid'],
])('reads "%s" as %s', (text, port) => {
  expect(readPort(text)).toBe(port);
});
