import { beforeEach, expect, it, vi } from 'vitest';
import { isPrivateAddress } from '#node/private-address';
import { startStandIns } from '../../../../../sandbox/services-file';
import { nameServer } from '../../../../../sandbox/stand-ins/name-server';
import type { Lookup } from './inspect';

let names: ReturnType<typeof nameServer>;
let inspect: (host: string, look: Lookup) => Promise<unknown>;

beforeEach(async () => {
  names = nameServer();
  const stop = await startStandIns(names);
  vi.resetModules();
  const { inspectNetwork } = await import('./inspect');
  inspect = (host, look) => inspectNetwork(host, ['tunnel.example'], look);
  return stop;
});

const failing = (code: string) => Promise.reject(Object.assign(new Error(code), { code }));
const PUBLIC = '203.0.113.7';

it('reports a healthy connection when all names and the internet can be reached', async () => {
  const look = vi.fn(async () => [PUBLIC]);
  expect(await inspect(' api.example ', look)).toMatchObject({
    state: 'online',
    title: 'Connected',
    targetHost: 'api.example',
    resolvedIps: [PUBLIC, PUBLIC],
  });
  // The spaces around the target are gone before the lookup, and the target comes before the other
  // hosts.
  expect(look.mock.calls.flat()).toEqual(['api.example', 'tunnel.example']);
});

it('distinguishes a DNS filter, a name that does not exist and a missing connection', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  expect(await inspect('api.example', async () => ['0.0.0.0'])).toMatchObject({
    state: 'dns_sinkholed',
    message: expect.stringContaining('Domain "api.example" resolved to private/local address (0.0.0.0).'),
    failure: { code: 'namePointsInside' },
    resolvedIps: ['0.0.0.0'],
  });

  const unknown = () => failing('ENOTFOUND');
  expect(await inspect('api.example', unknown)).toMatchObject({ state: 'online' });
  names.names.set('api.example', PUBLIC);
  expect(await inspect('api.example', unknown)).toMatchObject({
    state: 'dns_sinkholed',
    message: expect.stringContaining('Your DNS server is blocking "api.example".'),
  });
  // This also removes the well-known name, so no name can be resolved any more.
  names.names.clear();
  expect(await inspect('api.example', unknown)).toMatchObject({
    state: 'offline',
    details: 'Error code: ENOTFOUND',
  });
  expect(await inspect('api.example', () => failing('ECONNREFUSED'))).toMatchObject({
    state: 'security_blocked',
    details: 'Error code: ECONNREFUSED on api.example',
  });
});

it.each([
  [{ refuse: 503 }, { state: 'poor_connection', details: 'HTTP status: 503' }],
  [{ delayMs: 10_000 }, { state: 'poor_connection', title: 'Poor Internet Connection' }],
  [{ refuse: 'connection' }, { state: 'offline', failure: { code: 'noConnection' } }],
] as const)(
  'diagnoses the internet connection when the test server answers with: %o',
  async (trouble, finding) => {
    // The delay of 10 seconds exceeds the probe's limit of 4 seconds.
    names.behave(trouble);
    // A slow name server proves nothing.
    expect(await inspect('', () => failing('ETIMEOUT'))).toMatchObject(finding);
  },
);

it.each([
  ['172.31.0.1', true],
  ['172.32.0.1', false],
  ['100.64.0.1', true],
  ['169.254.1.1', true],
  ['192.0.0.2', true],
  ['192.0.1.2', false],
  ['240.0.0.1', true],
  ['8.8.8.8', false],
  ['fd12::1', true],
  ['FE80::1', true],
  ['2001:db8::1', false],
  ['::ffff:192.168.1.4', true],
])('%s is a private address: %s', (address, isPrivate) => {
  expect(isPrivateAddress(address)).toBe(isPrivate);
});
