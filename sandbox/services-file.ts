import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { isIP } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { DEFAULT_SERVICES, type ServiceAddresses } from '#shared/settings/services';
import type { Addresses, StandIn } from './stand-in';

/** No program listens there. */
const NOWHERE = '127.0.0.1:1';

/** Replaces an address by an unreachable one of the same kind. Other values stay unchanged. */
function unreachable(value: unknown): unknown {
  if (typeof value !== 'string') return value;
  if (value.includes('://')) return `http://${NOWHERE}`;
  if (value.startsWith('stun:')) return `stun:${NOWHERE}`;
  return isIP(value) ? NOWHERE : value;
}

const isGroup = (value: unknown): value is object =>
  typeof value === 'object' && value !== null && !Array.isArray(value);

/** Merges groups, because several stand-ins may serve addresses of the same group. */
function mergeAddresses(addresses: ServiceAddresses, given: Addresses): ServiceAddresses {
  const groups = Object.entries(given).map(([name, value]) => {
    const before = addresses[name as keyof ServiceAddresses];
    return [name, isGroup(value) && isGroup(before) ? { ...before, ...value } : value];
  });
  return { ...addresses, ...Object.fromEntries(groups) };
}

/**
 * Writes the file for `VEZORIVARIVE_SERVICES` that leads processes to the started stand-ins. Services without a
 * stand-in are unreachable, so that no test contacts a real one.
 */
export function writeServicesFile(standIns: readonly StandIn[], path: string): void {
  const unreachableAddresses: ServiceAddresses = JSON.parse(JSON.stringify(DEFAULT_SERVICES), (_key, value) =>
    unreachable(value),
  );
  // An empty address would make the application search for the real router of this network.
  const start = { ...unreachableAddresses, router: `http://${NOWHERE}` };
  const addresses = standIns.map((standIn) => standIn.addresses).reduce(mergeAddresses, start);
  writeFileSync(path, JSON.stringify(addresses, null, 2));
}

/** Starts the stand-ins, and makes this process and its children use them until the returned function is called. */
export async function startStandIns(...standIns: readonly StandIn[]): Promise<() => Promise<void>> {
  const folder = mkdtempSync(join(tmpdir(), 'vezorivarive-services-'));
  const file = join(folder, 'services.json');
  const before = process.env.VEZORIVARIVE_SERVICES;
  await Promise.all(standIns.map((standIn) => standIn.start()));
  writeServicesFile(standIns, file);
  process.env.VEZORIVARIVE_SERVICES = file;
  return async () => {
    await Promise.all(standIns.map((standIn) => standIn.stop()));
    if (before === undefined) delete process.env.VEZORIVARIVE_SERVICES;
    else process.env.VEZORIVARIVE_SERVICES = before;
    rmSync(folder, { recursive: true, force: true });
  };
}
