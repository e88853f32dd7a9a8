/*
 * Tests which kinds of tunnel can be created, which kind is suggested, which tunnels can make room
 * for a new one, and how a companion tunnel is found. Quotas are written as short texts such as
 * '4/4' and go through the real `computePlayitLimits`, so its results are part of what is tested.
 */
import { expect, it } from 'vitest';
import type { ServerRecord } from '#shared/types/server-record';
import type { TunnelInfo, TunnelType } from '#shared/types/tunnels';
import { findCompanionTunnelForSameServer } from '../limits/companion';
import { computePlayitLimits } from '../limits/playit-limits';
import { ADVANCED_KINDS, kindObstacle, MAIN_KINDS, replaceableTunnels, suggestedKind } from './kind-choices';

/**
 * The order gives each position in the expected strings its meaning, so a change to either list
 * shifts the letters.
 */
const KINDS = [...MAIN_KINDS, ...ADVANCED_KINDS];
const limitsOf = (tcp: string, udp: string, hasPremium = false) => {
  // '4/4' becomes { claimed: 4, allowed: 4 }. A missing part counts as 0.
  const read = (text: string) => {
    const [claimed = 0, allowed = 0] = text.split('/').map(Number);
    return { claimed, allowed };
  };
  return computePlayitLimits([], { hasPremium, tcpAlloc: read(tcp), udpAlloc: read(udp) });
};

// A letter for each of KINDS: the first one of its obstacle, or "-" for none.
it.each([
  ['room for everything', limitsOf('0/4', '0/4', true), false, '------', 'minecraft-java'],
  ['no paid plan', limitsOf('0/4', '0/4'), false, '-p--pp', 'minecraft-java'],
  ['no paid plan, TCP full', limitsOf('4/4', '0/4'), false, 'fp--pp', 'mc-simple-voice-chat'],
  ['a Bedrock server', limitsOf('0/4', '0/4', true), true, '-b----', 'minecraft-bedrock'],
  ['a Bedrock server, UDP full', limitsOf('0/4', '4/4'), true, '-bffpp', 'minecraft-java'],
  ['TCP full', limitsOf('4/4', '0/4', true), false, 'f---ff', 'nethernet'],
  ['UDP full', limitsOf('0/4', '4/4', true), false, '-fff-f', 'minecraft-java'],
  ['both full', limitsOf('4/4', '4/4', true), false, 'ffffff', 'nethernet'],
] as const)('offers kinds of tunnel: %s', (_case, limits, isBedrock, expected, suggested) => {
  // One letter is enough, since the obstacles start with b, p and f. In '-bffpp' the last kind
  // shows p although UDP is full, because the paid plan is checked before the room.
  const obstacles = KINDS.map((kind) => kindObstacle(kind, limits, isBedrock)?.[0] ?? '-');
  expect(obstacles.join('')).toBe(expected);
  expect(suggestedKind(limits, isBedrock)).toBe(suggested);
});

/**
 * Holds just the id and the type; the cast covers the other fields.
 */
const tunnel = (tunnelId: string, tunnelType: TunnelType) => ({ tunnelId, tunnelType }) as TunnelInfo;
const TUNNELS = [
  tunnel('java', 'minecraft-java'),
  tunnel('voice', 'mc-simple-voice-chat'),
  tunnel('plain', 'raw-tcp-udp'),
  tunnel('bedrock', 'nethernet'),
];

it.each([
  ['raw-tcp-udp', '4/4', '4/4', ['plain']],
  ['raw-tcp-udp', '4/4', '0/4', ['java', 'plain']],
  ['nethernet', '4/4', '4/4', ['voice', 'plain', 'bedrock']],
  ['nethernet', '4/4', '0/4', []],
] as const)('a new %s tunnel, with %s and %s in use, can replace %o', (kind, tcp, udp, expected) => {
  // A candidate must free a place in every full quota. With both full, only 'plain' makes room for
  // raw-tcp-udp; with TCP alone full, 'java' does too. If no quota of the kind is full, the list
  // is empty.
  const { candidates } = replaceableTunnels(kind, TUNNELS, limitsOf(tcp, udp));
  expect(candidates.map(({ tunnelId }) => tunnelId)).toEqual(expected);
});

it('finds the tunnel of the same server for players of the other edition', () => {
  const server = (id: string, ...ids: readonly string[]) =>
    ({ id, tunnels: ids.map((tunnelId) => ({ tunnelId })) }) as unknown as ServerRecord;
  // The id 'gone' matches no tunnel and must be passed over. 'plain' belongs to neither server, so
  // it has no companion.
  const servers = [server('a'), server('b', 'gone', 'java', 'voice', 'bedrock')];
  const find = (id: string, wanted: 'java' | 'bedrock') =>
    findCompanionTunnelForSameServer(id, wanted, servers, TUNNELS)?.tunnelId;
  expect([find('java', 'bedrock'), find('bedrock', 'java'), find('plain', 'java')]).toEqual([
    'bedrock',
    'java',
    undefined,
  ]);
});
