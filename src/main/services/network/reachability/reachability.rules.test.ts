/*
 * Checks two pure functions with tables of cases: how a tunnel's state becomes an access for
 * players, and how the text of ping becomes numbers. No case touches the network or changes shared
 * data, so their order does not matter.
 */
import { expect, it } from 'vitest';
import type { TunnelInfo } from '#shared/types/tunnels';
import { parsePingOutput } from './ping-output';
import { getTunnelAccess } from './targets';

/**
 * Counts as open for Java players of a server on port 25565. The cases override only the fields
 * they are about.
 */
const open: TunnelInfo = {
  tunnelId: 'tunnel',
  name: null,
  tunnelType: 'minecraft-java',
  localPort: 25565,
  status: 'enabled',
  region: null,
  pendingRegion: null,
  regionChangeError: null,
  ipv4: '203.0.113.7',
  portStart: 31_000,
  domain: null,
  disabledReason: null,
  expireNotice: null,
};

it.each([
  ['without a tunnel', undefined, { is: 'not known' }],
  ['with an unknown state', { status: 'unknown' }, { is: 'not known' }],
  ['switched off', { status: 'disabled' }, { is: 'closed' }],
  ['to another port', { localPort: 25566 }, { is: 'closed' }],
  ['without an address yet', { ipv4: null }, { is: 'not known' }],
  ['through a signalling service', { tunnelType: 'nethernet' }, { is: 'not known' }],
  ['open', {}, { is: 'open', address: { host: '203.0.113.7', port: 31_000 } }],
  [
    'with a name',
    { domain: 'cove.example' },
    { is: 'open', address: { host: 'cove.example', port: 31_000 } },
  ],
] as const)('determines the access for Java players, %s', (_case, change, way) => {
  // An undefined change is passed on as undefined and so means a missing tunnel, while an empty
  // object leaves `open` as it is.
  expect(getTunnelAccess(change && { ...open, ...change }, 'java', 25_565)).toEqual(way);
});

it("accepts another local port for Bedrock players than the server's", () => {
  expect(getTunnelAccess({ ...open, tunnelType: 'minecraft-bedrock' }, 'bedrock', 19_132).is).toBe('open');
});

const LINUX = `--- 1.1.1.1 ping statistics ---
12 packets transmitted, 11 received, 8.33333% packet loss, time 11016ms
rtt min/avg/max/mdev = 9.113/11.500/14.020/1.100 ms`;
/**
 * Differs from Linux in the word `packets` before `received` and in the label of the last line,
 * which the patterns must both accept.
 */
const MACOS = `12 packets transmitted, 12 packets received, 0.0% packet loss
round-trip min/avg/max/stddev = 10.1/12.25/15.0/1.2 ms`;
const WINDOWS = `    Packets: Sent = 12, Received = 9, Lost = 3 (25% loss),
    Minimum = 9ms, Maximum = 14ms, Average = 11ms`;

// The average is the second value after the equals sign, so 11.500 on Linux is read as 11.5. In
// the last case `avgMs` is undefined, which `toEqual` treats like a missing property.
it.each([
  ['Linux', LINUX, false, { sent: 12, received: 11, lossPercent: 8.33333, avgMs: 11.5 }],
  ['macOS', MACOS, false, { sent: 12, received: 12, lossPercent: 0, avgMs: 12.25 }],
  ['Windows', WINDOWS, true, { sent: 12, received: 9, lossPercent: 25, avgMs: 11 }],
  ['another language', 'Pakete: Gesendet = 12', true, { sent: 0, received: 0, lossPercent: 100 }],
])('parses the output of ping on %s', (_system, output, isWindows, summary) => {
  expect(parsePingOutput(output, isWindows)).toEqual(summary);
});
