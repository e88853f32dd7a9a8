/*
 * Fixes the exact text of the network report, including what stands in for absent values.
 */
import { expect, it } from 'vitest';
import { networkReport } from './network-report';

it('lists the results for support, always in the same eight lines', () => {
  const found = {
    state: 'dns_sinkholed',
    title: 'Connection Blocked by DNS Filter',
    message: 'Blocked.',
    targetHost: '',
    testedAt: 0,
  } as const;
  // An empty list of addresses leaves the line blank, since only a missing list is reported as
  // "None".
  const lines = networkReport({ ...found, resolvedIps: [] }).split('\n');
  // An empty host and absent details both become "N/A".
  expect(lines).toEqual([
    'VezorIvarive Network Diagnostic:',
    'State: dns_sinkholed',
    'Title: Connection Blocked by DNS Filter',
    'Message: Blocked.',
    'Target Host: N/A',
    'Details: N/A',
    'Resolved IPs: ',
    'Timestamp: 1970-01-01T00:00:00.000Z',
  ]);
  expect(networkReport(found)).toContain('\nResolved IPs: None\n');
});
