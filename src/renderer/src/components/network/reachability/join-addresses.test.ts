/*
 * Checks the pure functions behind the join addresses with made-up tunnels, without React or
 * stores. The servers share one set of links, and the cases vary the tunnels: with or without a
 * domain, still without an address, or in use by another server. The last test covers the local
 * address of Geyser, which depends on the public addresses found first.
 */
import { expect, it } from 'vitest';
import type { TunnelInfo } from '#shared/types/tunnels';
import {
  awaitedJoinAddresses,
  bedrockLanAddress,
  publicJoinAddresses,
  serverUsingTunnels,
} from './join-addresses';

/**
 * The cast allows incomplete tunnels, so each case names just the fields that matter to it.
 */
const tunnel = (change: Partial<TunnelInfo>) => ({ localPort: 1, ...change }) as TunnelInfo;
const PLACE = { ipv4: '203.0.113.2', portStart: 4000 };
const JAVA = tunnel({ tunnelId: 'java', tunnelType: 'minecraft-java', ...PLACE });
const NETHERNET = tunnel({ tunnelId: 'bedrock', tunnelType: 'nethernet', ...PLACE });
const PLAIN = tunnel({ tunnelId: 'bedrock', tunnelType: 'minecraft-bedrock', ...PLACE });
/**
 * The main tunnels are found by their flags and not by position: the spare link comes first and
 * the Java link last, yet Java is expected first.
 */
const links = [
  { tunnelId: 'spare' },
  { tunnelId: 'bedrock', mainBedrock: true },
  { tunnelId: 'java', mainJava: true },
];

// Each row has the server type, the tunnels and the expected addresses. A domain replaces the IP
// address; the Java one then has no port, while the Bedrock one gets 19132. A tunnel with neither
// gives no address.
it.each([
  ['paper', [{ ...JAVA, domain: 'fox.example' }], ['Java fox.example']],
  ['paper', [JAVA], ['Java 203.0.113.2:4000']],
  [
    'paper',
    [JAVA, { ...NETHERNET, domain: 'fox.example' }],
    ['Java 203.0.113.2:4000', 'Bedrock fox.example:19132'],
  ],
  // Geyser is reachable only by its domain, and no longer through plain ports.
  ['paper', [NETHERNET], []],
  ['paper', [PLAIN], []],
  ['bedrock', [PLAIN], ['Bedrock 203.0.113.2:4000']],
  ['paper', [tunnel({ tunnelId: 'java', tunnelType: 'minecraft-java' })], []],
] as const)('players join a %s server with %j at %j', (serverType, tunnels, expected) => {
  const addresses = publicJoinAddresses({ id: 'one', serverType, tunnels: links }, tunnels);
  expect(
    addresses.map(({ label, host, port }) => `${label} ${[host, port].filter(Boolean).join(':')}`),
  ).toEqual(expected);
});

// A tunnel is awaited if it is linked, has no address yet and is not in use by another server.
// With no tunnels at all, the links lead nowhere, so nothing is awaited.
it.each([
  [[], []],
  [[JAVA, NETHERNET], []],
  [[JAVA, tunnel({ tunnelId: 'bedrock', tunnelType: 'nethernet' })], ['Bedrock']],
  [[tunnel({ tunnelId: 'java', tunnelType: 'minecraft-java' })], ['Java']],
  [[tunnel({ tunnelId: 'java', tunnelType: 'minecraft-java', openFor: 'other' })], []],
])('with %j, the addresses of %j are pending', (tunnels, awaited) => {
  expect(awaitedJoinAddresses({ id: 'one', serverType: 'paper', tunnels: links }, tunnels)).toEqual(awaited);
});

it('only the server that receives a shared tunnel’s players has its address', () => {
  // The field openFor names the running server that receives the players.
  const shared = [{ ...JAVA, domain: 'fox.example', openFor: 'original' }];
  const [original, copy] = ['original', 'copy'].map(
    (id) => ({ id, serverType: 'paper', tunnels: links }) as const,
  );
  if (!original || !copy) throw new Error('Both are there');
  expect(publicJoinAddresses(original, shared)).toMatchObject([{ host: 'fox.example' }]);
  expect(publicJoinAddresses(copy, shared)).toEqual([]);
  // The original gets undefined, because a tunnel open for the server itself does not count as
  // taken.
  expect([serverUsingTunnels(original, shared), serverUsingTunnels(copy, shared)]).toEqual([
    undefined,
    'original',
  ]);
  // While neither server runs, both show the address.
  expect(publicJoinAddresses(copy, [{ ...JAVA, domain: 'fox.example' }])).toHaveLength(1);
});

it('shows the local address of Geyser unless the server has a Bedrock tunnel', () => {
  const geyser = {
    type: 'mod',
    source: 'modrinth',
    id: 'g',
    name: 'Geyser',
    fileName: 'geyser.jar',
  } as const;
  const server = { id: 'one', serverType: 'fabric', required_mods: [geyser], tunnels: links } as const;
  const ip = '192.168.1.5';
  const [java] = publicJoinAddresses(server, [JAVA]);
  // A Java address does not rule out the local Bedrock address; only one with the label "Bedrock"
  // does.
  expect(bedrockLanAddress(server, java ? [java] : [], ip)).toEqual({ host: ip, port: 19132 });
  // The server's own Bedrock port replaces the default of 19132.
  expect(bedrockLanAddress({ ...server, bedrockPort: 19140 }, [], ip)?.port).toBe(19140);
  const both = publicJoinAddresses(server, [JAVA, { ...NETHERNET, domain: 'fox.example' }]);
  expect(bedrockLanAddress(server, both, ip)).toBeUndefined();
  const floodgate = { ...geyser, id: 'f', name: 'Floodgate', fileName: 'floodgate.jar' };
  // Floodgate alone is not enough, and a Geyser that is switched off counts as absent.
  for (const required_mods of [[], [floodgate], [{ ...geyser, enabled: false }, floodgate]]) {
    expect(bedrockLanAddress({ ...server, required_mods }, [], ip)).toBeUndefined();
  }
});
