import { expect, it } from 'vitest';
import type { TunnelInfo } from '#shared/types/tunnels';
import { publicJoinAddresses } from './join-addresses';

const tunnel = (change: Partial<TunnelInfo>) => ({ localPort: 1, ...change }) as TunnelInfo;
const PLACE = { ipv4: '203.0.113.2', portStart: 4000 };
const JAVA = tunnel({ tunnelId: 'java', tunnelType: 'minecraft-java', ...PLACE });
const NETHERNET = tunnel({ tunnelId: 'bedrock', tunnelType: 'nethernet', ...PLACE });
const PLAIN = tunnel({ tunnelId: 'bedrock', tunnelType: 'minecraft-bedrock', ...PLACE });
const links = [
  { tunnelId: 'spare' },
  { tunnelId: 'bedrock', mainBedrock: true },
  { tunnelId: 'java', mainJava: true },
];

it.each([
  ['paper', [{ ...JAVA, domain: 'fox.example' }], ['Java fox.example']],
  ['paper', [JAVA], ['Java 203.0.113.2:4000']],
  [
    'paper',
    [JAVA, { ...NETHERNET, domain: 'fox.example' }],
    ['Java 203.0.113.2:4000', 'Bedrock fox.example:19132'],
  ],
  // Geyser is found by its name alone, and no longer through plain ports.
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
