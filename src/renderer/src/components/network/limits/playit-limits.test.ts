/*
 * Checks how computePlayitLimits turns a list of tunnels and the account data into quota use,
 * counts and the paid-plan flag. Only tunnel types matter to it, so the tests pass bare objects
 * and need no store.
 */
import { expect, it } from 'vitest';
import type { TunnelType } from '#shared/types/tunnels';
import { computePlayitLimits } from './playit-limits';

const of = (...kinds: readonly (TunnelType | undefined)[]) => kinds.map((tunnelType) => ({ tunnelType }));
const JAVA = 'minecraft-java';

// Each row gives the tunnels, the account data, used/max for TCP and UDP, and the types without
// room. A raw-tcp-udp tunnel draws on both quotas, so one full quota is enough to block it.
it.each([
  ['nothing known', of(), {}, '0/4', '0/4', []],
  [
    'four Java tunnels',
    of(JAVA, JAVA, JAVA, JAVA),
    {},
    '4/4',
    '0/4',
    ['minecraft-java', 'raw-tcp', 'raw-tcp-udp'],
  ],
  [
    'one of both protocols',
    of(JAVA, JAVA, JAVA, 'raw-tcp-udp'),
    {},
    '4/4',
    '1/4',
    ['minecraft-java', 'raw-tcp', 'raw-tcp-udp'],
  ],
  [
    'more claimed than listed',
    of(JAVA, JAVA),
    { tcpAlloc: { allowed: 4, claimed: 4 } },
    '4/4',
    '0/4',
    ['minecraft-java', 'raw-tcp', 'raw-tcp-udp'],
  ],
  [
    'more listed than claimed',
    of('nethernet', 'mc-simple-voice-chat'),
    { udpAlloc: { allowed: 2, claimed: 1 } },
    '0/4',
    '2/2',
    ['raw-tcp-udp', 'nethernet', 'unheard-of'],
  ],
  [
    'nothing allowed',
    of(),
    { udpAlloc: { allowed: 0, claimed: 0 } },
    '0/4',
    '0/0',
    ['raw-tcp-udp', 'nethernet', 'unheard-of'],
  ],
  ['a kind that is unknown', of(undefined), {}, '0/4', '0/4', []],
] as const)('counts the quotas: %s', (_case, tunnels, meta, tcp, udp, full) => {
  const limits = computePlayitLimits(tunnels, meta);
  expect([limits.tcp, limits.udp].map(({ used, max }) => `${used}/${max}`)).toEqual([tcp, udp]);
  // The last name is no tunnel type, so it is blocked exactly when UDP is full.
  const kinds = ['minecraft-java', 'raw-tcp', 'raw-tcp-udp', 'nethernet', 'unheard-of'];
  expect(kinds.filter(limits.isAtLimit)).toEqual(full);
});

it('counts the tunnel types, and recognises a paid plan by its quota', () => {
  // The raw-tcp-udp tunnel counts twice: TCP has 2, and UDP has 3, less 1 for voice chat, which
  // leaves 2 for Bedrock.
  const tunnels = of(JAVA, 'raw-tcp-udp', 'nethernet', 'mc-simple-voice-chat');
  // Five allowed tunnels exceed the free limit of 4, which outweighs the false flag.
  const meta = { hasPremium: false, tcpAlloc: { allowed: 5, claimed: 0 } };
  expect(computePlayitLimits(tunnels, meta)).toMatchObject({
    javaCount: 2,
    bedrockCount: 2,
    voiceChatCount: 1,
    hasPremium: true,
  });
  expect(computePlayitLimits(tunnels).hasPremium).toBe(false);
});
