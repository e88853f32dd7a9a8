/*
 * Checks the rules for picking addresses and credentials, without a real network. Interfaces,
 * candidates and descriptions are written by hand, and the last test drives the gathering through
 * a fake peer connection whose candidates arrive one by one.
 */
import type { NetworkInterfaceInfo } from 'node:os';
import { expect, it } from 'vitest';
import { getGlobalIPv6 } from './ipv6-relay';
import { chooseCandidate, gatherDescription, parseSdpIceInfo } from './peer-offer';

const interfaces = (...addresses: readonly string[]) => ({
  eth0: addresses.map(
    (address) =>
      ({ address, family: address.includes(':') ? 'IPv6' : 'IPv4', internal: false }) as NetworkInterfaceInfo,
  ),
});

it.each([
  [['192.168.1.4', 'fe80::1', 'fd00::1'], undefined],
  [['fe80::1', '2001:db8::1', '3fff::1'], '2001:db8::1'],
])('finds the public address in %j: %s', (addresses, reached) => {
  // Link-local addresses (fe80) and unique local ones (fd00) cannot be reached from the internet,
  // so the first list yields nothing.
  expect(getGlobalIPv6(interfaces(...addresses))).toBe(reached);
});

const HOST6 = 'a=candidate:2 1 UDP 2116026111 2001:db8::2 57679 typ host';
const HOST = 'a=candidate:1 1 UDP 2114977791 192.0.2.2 57679 typ host';
/**
 * This candidate has the lowest priority number of the three and is still the one to choose,
 * because it carries the address seen from outside.
 */
const OUTSIDE = 'a=candidate:3 1 UDP 1678769919 198.51.100.4 40001 typ srflx raddr 0.0.0.0 rport 0';

it.each([
  ['the public address', [HOST6, HOST, OUTSIDE], { ip: '198.51.100.4', port: 40001 }],
  ['the local address without a public one', [HOST6, HOST], { ip: '192.0.2.2', port: 57679 }],
  ['no address with IPv6 only', [HOST6, 'a=candidate:4 1 UDP'], undefined],
])('chooses %s', (_how, candidates, chosen) => {
  expect(chooseCandidate(candidates.join('\r\n'))).toEqual(chosen);
});

it('reads the last credentials in a description', () => {
  const sdp = 'a=ice-ufrag:old\r\na=ice-pwd:secret more\r\na=ice-ufrag:new\r\n';
  // The later ufrag replaces the earlier one, and the password ends at the space.
  expect(parseSdpIceInfo(sdp)).toEqual({ ufrag: 'new', pwd: 'secret' });
});

it('finds the public IPv4 address without waiting for an answer over IPv6', async () => {
  const found: string[] = [];
  let report = (_candidate: string) => {};
  const description = gatherDescription({
    localDescription: () => ({ type: 'offer', sdp: found.join('\n') }) as never,
    onLocalCandidate: (listener) => {
      report = (candidate) => listener(candidate, '0');
    },
    // The description must therefore resolve because of the candidates themselves.
    onGatheringStateChange: () => {}, // never complete
  });
  for (const candidate of [HOST6, HOST, OUTSIDE]) {
    // Stored before it is reported, so a listener that reads the description at once already finds
    // it.
    found.push(candidate);
    report(candidate);
  }
  expect(chooseCandidate(await description)).toEqual({ ip: '198.51.100.4', port: 40001 });
});
