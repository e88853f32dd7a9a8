import { writeFileSync } from 'node:fs';
import { isIP } from 'node:net';
import { DEFAULT_SERVICES, type ServiceAddresses } from '#shared/settings/services';
import type { Addresses, StandIn } from './frame';

/** Refuses every connection at once. */
const NOWHERE = '127.0.0.1:1';

/** The same kind of address, leading nowhere. What is no address stays as it is. */
function unreachable(value: unknown): unknown {
  if (typeof value !== 'string') return value;
  if (value.includes('://')) return `http://${NOWHERE}`;
  if (value.startsWith('stun:')) return `stun:${NOWHERE}`;
  return isIP(value) ? NOWHERE : value;
}

const isGroup = (value: unknown): value is object =>
  typeof value === 'object' && value !== null && !Array.isArray(value);

/** Several stand-ins may each answer for some addresses of one group. */
function lead(addresses: ServiceAddresses, given: Addresses): ServiceAddresses {
  const groups = Object.entries(given).map(([name, value]) => {
    const before = addresses[name as keyof ServiceAddresses];
    return [name, isGroup(value) && isGroup(before) ? { ...before, ...value } : value];
  });
  return { ...addresses, ...Object.fromEntries(groups) };
}

/**
 * Leads the processes that get this file as `VEZORIVARIVE_SERVICES` to the started stand-ins. A service without one
 * is out of reach: a trial never talks to the real ones.
 */
export function writeServicesFile(standIns: readonly StandIn[], path: string): void {
  const nowhere: ServiceAddresses = JSON.parse(JSON.stringify(DEFAULT_SERVICES), (_key, value) =>
    unreachable(value),
  );
  // Without an address, the application would look for the real router of this network.
  const start = { ...nowhere, router: `http://${NOWHERE}` };
  const addresses = standIns.map((standIn) => standIn.addresses).reduce(lead, start);
  writeFileSync(path, JSON.stringify(addresses, null, 2));
}
