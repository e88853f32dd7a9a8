/*
 * Tests the rules that tie tunnels to servers: which main flag a tunnel can take, how links are
 * added and changed, which server a shared tunnel belongs to, which main tunnels are outdated, and
 * how addresses and ports are read. The functions under test take plain data, so no store is set
 * up.
 */
import { expect, it } from 'vitest';
import { mainFlagOf, withLink, withMain } from '#shared/rules/tunnel-links';
import type { ServerRecord, ServerTunnelLink } from '#shared/types/server-record';
import type { TunnelInfo } from '#shared/types/tunnels';
import { legacyLinks } from './link-rules';
import { addressText, publicAddressOf, tunnelHasPublicAddress } from './tunnel-address';
import { currentServerOfTunnel, doPortsMatch } from './tunnel-use';

/**
 * A complete Java tunnel without an address. Each test overrides only the fields it is about, so a
 * case that names no type is a Java one.
 */
const tunnel = (more: Partial<TunnelInfo>): TunnelInfo => ({
  tunnelId: 't',
  name: null,
  tunnelType: 'minecraft-java',
  localPort: 25565,
  status: 'enabled',
  region: null,
  pendingRegion: null,
  regionChangeError: null,
  ipv4: null,
  portStart: null,
  domain: null,
  disabledReason: null,
  expireNotice: null,
  ...more,
});

const JAVA = { id: 'a', serverType: 'paper' } as const;
const BEDROCK = { id: 'b', serverType: 'bedrock' } as const;

// Undefined means that the tunnel cannot be a main one there. The two Bedrock types swap roles:
// nethernet suits the Java server, minecraft-bedrock the Bedrock server.
it.each([
  ['minecraft-java', JAVA, 'mainJava'],
  ['nethernet', JAVA, 'mainBedrock'],
  ['nethernet', BEDROCK, undefined],
  ['minecraft-bedrock', JAVA, undefined],
  ['minecraft-bedrock', BEDROCK, 'mainBedrock'],
  ['mc-simple-voice-chat', BEDROCK, 'mainVoiceChat'],
  ['raw-tcp', JAVA, undefined],
] as const)('a %s tunnel can be the main one of %o for %s', (kind, server, flag) => {
  expect(mainFlagOf(kind, server)).toBe(flag);
});

// The second Java tunnel stays secondary because the flag is taken, while the voice chat flag is
// still free. Linking the same tunnel again changes nothing.
it('makes only the first tunnel of its type the main one', () => {
  const first = withLink([], 'one', 'mainJava');
  expect(first).toEqual([{ tunnelId: 'one', mainJava: true, mainBedrock: false, mainVoiceChat: false }]);
  expect(withLink(first, 'two', 'mainJava')[1]).toMatchObject({ tunnelId: 'two', mainJava: false });
  expect(withLink(first, 'two', 'mainVoiceChat')[1]).toMatchObject({ mainVoiceChat: true });
  expect(withLink(first, 'one', 'mainJava')).toEqual(first);
});

it('a server has at most one main tunnel of each kind, and a change leaves the other kinds alone', () => {
  const links: ServerTunnelLink[] = [
    { tunnelId: 'one', mainJava: true, mainVoiceChat: true },
    { tunnelId: 'two', mainBedrock: true },
  ];
  // The Java flag moves from the first link to the second; the voice chat and Bedrock flags stay
  // where they were.
  expect(withMain(links, 'two', 'mainJava', true)).toEqual([
    { tunnelId: 'one', mainJava: false, mainVoiceChat: true },
    { tunnelId: 'two', mainBedrock: true, mainJava: true },
  ]);
  expect(withMain(links, 'one', 'mainJava', false)[0]).toMatchObject({ mainJava: false });
});

it('finds the server that receives the players of a shared tunnel', () => {
  const servers = ['original', 'copy'].map(
    (id) => ({ id, tunnels: [{ tunnelId: 't' }] }) as unknown as ServerRecord,
  );
  // Both servers link the tunnel. The id it is open for wins over list order, and without that id
  // the first server is taken.
  expect(currentServerOfTunnel(servers, 't', 'copy')?.id).toBe('copy');
  expect(currentServerOfTunnel(servers, 't', undefined)?.id).toBe('original');
});

it('finds main Bedrock tunnels that Geyser no longer supports', () => {
  // Only the first link meets both conditions. The second has a supported type, the third is not a
  // main tunnel, and the last is missing from the tunnel list, so its type cannot be checked.
  const links = [
    { tunnelId: 'plain', mainBedrock: true },
    { tunnelId: 'new', mainBedrock: true },
    { tunnelId: 'resting' },
    { tunnelId: 'unknown', mainBedrock: true },
  ];
  const tunnels = [
    tunnel({ tunnelId: 'plain', tunnelType: 'minecraft-bedrock' }),
    tunnel({ tunnelId: 'resting', tunnelType: 'minecraft-bedrock' }),
    tunnel({ tunnelId: 'new', tunnelType: 'nethernet' }),
  ];
  expect(legacyLinks({ ...JAVA, tunnels: links }, tunnels)).toEqual([links[0]]);
  // The same links on a Bedrock server give nothing, since plain UDP tunnels still work there.
  expect(legacyLinks({ ...BEDROCK, tunnels: links }, tunnels)).toEqual([]);
});

// The columns are the place, the full text, the separate port, and whether an address is assigned.
// A nethernet domain goes with port 19132 and ignores the 4000, whereas a numeric address keeps
// 4000. A raw tunnel with only a domain has a text to show but does not count as assigned, and an
// IPv4 address without a port gives no address at all.
it.each([
  [{ domain: 'fox.example', ipv4: '203.0.113.2', portStart: 4000 }, 'fox.example', undefined, true],
  [{ tunnelType: 'nethernet', domain: 'fox.example', portStart: 4000 }, 'fox.example:19132', 19132, true],
  [{ tunnelType: 'nethernet', ipv4: '203.0.113.2', portStart: 4000 }, '203.0.113.2:4000', undefined, true],
  [{ tunnelType: 'raw-tcp', ipv4: '203.0.113.2', portStart: 4000 }, '203.0.113.2:4000', 4000, true],
  [
    { tunnelType: 'mc-simple-voice-chat', domain: 'fox.example', ipv4: '203.0.113.2', portStart: 4000 },
    '203.0.113.2:4000',
    undefined,
    true,
  ],
  [{ tunnelType: 'raw-tcp', domain: 'fox.example' }, 'fox.example', undefined, false],
  [{ ipv4: '203.0.113.2' }, undefined, undefined, false],
] as const)('%o is reached at %s', (place, text, port, isPublic) => {
  const described = tunnel(place);
  expect(addressText(described)).toBe(text);
  expect(publicAddressOf(described)?.port).toBe(port);
  expect(tunnelHasPublicAddress(described)).toBe(isPublic);
});

// The server's port may arrive as text, so 25565 and '25565' must match. An unknown server port
// counts as a match.
it.each([
  ['minecraft-java', 25565, 25565, true],
  ['minecraft-java', 25565, '25565', true],
  ['minecraft-java', 25566, 25565, false],
  ['minecraft-java', 25566, undefined, true],
  // These tunnels use their own port, so the server's port does not matter.
  ['nethernet', 19132, 25565, true],
  ['mc-simple-voice-chat', 24454, 25565, true],
] as const)('a %s tunnel to port %s serves a server at %s: %s', (tunnelType, localPort, port, matches) => {
  expect(doPortsMatch({ tunnelType, localPort }, port)).toBe(matches);
});
