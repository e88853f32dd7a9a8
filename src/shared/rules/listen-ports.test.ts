/*
 * Checks which ports a server listens on, which UDP ports its players are assigned, and what
 * happens to both when the server moves. Properties go in as the settings hold them, and port
 * ranges are compared as text.
 */
import { expect, test } from 'vitest';
import { listenPortsOf, playerPorts, portProperties } from './listen-ports';

const written = (type: string, properties: Parameters<typeof listenPortsOf>[1]) =>
  listenPortsOf(type, properties).map(({ protocol, first, last }) => `${protocol} ${first}-${last}`);

// A port of 0 gives an empty list, and the UDP property has no effect for fabric. In the last row
// no player limit is set, so the default of 20 gives 19140 to 19159.
test.each([
  ['paper', {}, ['tcp 25565-25565']],
  ['paper', { 'server-port': 0 }, []],
  ['fabric', { 'server-port': 25570, 'server-udp-ports': '1-2' }, ['tcp 25570-25570']],
  ['bedrock', {}, ['tcp 19132-19132', 'udp 19132-19132']],
  [
    'bedrock',
    { 'server-udp-ports': '203.0.113.7:30000-30004:20000-20004' },
    ['tcp 19132-19132', 'udp 19132-19132', 'udp 20000-20004'],
  ],
  ['bedrock', portProperties('bedrock', 19140), ['tcp 19140-19140', 'udp 19140-19140', 'udp 19140-19159']],
])('a %s server with %j listens on %j', (type, properties, ports) => {
  expect(written(type, properties)).toEqual(ports);
});

// A present range that is long enough is returned unchanged: five ports suffice for 3 players. For
// 10 players it grows from its first port, 20000 + 10 - 1 = 20009. Text that cannot be read, such
// as "any", counts as no range, so the usual port 19132 is the start.
test.each([
  [{ 'server-port': 19132, 'max-players': 3 }, '19132-19134'],
  [{ 'server-udp-ports': '20000-20004', 'max-players': 3 }, '20000-20004'],
  [{ 'server-udp-ports': '20000-20004', 'max-players': 10 }, '20000-20009'],
  [{ 'server-udp-ports': 'any', 'max-players': 1 }, '19132-19132'],
  [{ 'server-port': 0 }, undefined],
  [
    { 'server-udp-ports': '203.0.113.7:30000-30004:20000-20004', 'max-players': 5 },
    '203.0.113.7:30000-30004:20000-20004',
  ],
  [
    { 'server-udp-ports': '203.0.113.7:20000-20004:20000-20004', 'max-players': 7 },
    '203.0.113.7:20000-20006:20000-20006',
  ],
  [
    { 'server-udp-ports': '203.0.113.7:30000-30004:20000-20004', 'max-players': 7 },
    '203.0.113.7:30000-30006:20000-20006',
  ],
])('%j assigns the players the ports %s', (properties, ports) => {
  expect(playerPorts(properties)).toBe(ports);
});

test('a server that moves to another port keeps its public address, and public ports that the user has chosen', () => {
  const moved = (ports: string) =>
    portProperties('bedrock', 19140, { 'server-udp-ports': ports, 'max-players': 5 })['server-udp-ports'];
  // The public ports equal the server's own here, so they move along with it.
  expect(moved('203.0.113.7:20000-20004:20000-20004')).toBe('203.0.113.7:19140-19144:19140-19144');
  // Public ports that differ from the server's own count as chosen by the user, so only the last
  // range moves.
  expect(moved('203.0.113.7:30000-30004:20000-20004')).toBe('203.0.113.7:30000-30004:19140-19144');
});
