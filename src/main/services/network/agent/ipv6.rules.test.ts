import { expect, it } from 'vitest';
import { hasUsablePublicIpv6 } from './ipv6';

it.each([
  [false, 'IPv4', false, '192.168.1.2'],
  [false, 'IPv6', true, '::1'],
  [false, 'IPv6', false, 'fe80::123%eth0'],
  [false, 'IPv6', false, 'fd00::123'],
  [false, 'IPv6', true, '2001:db8::1234'],
  [true, 'IPv6', false, '2001:db8::1234'],
])('has a public IPv6 address: %s, for %s (internal: %s) %s', (usable, family, internal, address) => {
  expect(hasUsablePublicIpv6([{ family, internal, address }])).toBe(usable);
});
