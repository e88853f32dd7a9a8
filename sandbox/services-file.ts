import { writeFileSync } from 'node:fs';
import { DEFAULT_SERVICES, type ServiceAddresses } from '#shared/settings/services';
import type { StandIn } from './frame';

/** Refuses every connection at once. */
const NOWHERE = 'http://127.0.0.1:1';

/**
 * Leads the processes that get this file as `VEZORIVARIVE_SERVICES` to the started stand-ins. A service without one
 * is out of reach: a trial never talks to the real ones.
 */
export function writeServicesFile(standIns: readonly StandIn[], path: string): void {
  const unreachable: ServiceAddresses = JSON.parse(JSON.stringify(DEFAULT_SERVICES), (_key, value) =>
    typeof value === 'string' && value.includes('://') ? NOWHERE : value,
  );
  const addresses = Object.assign(unreachable, ...standIns.map((standIn) => standIn.addresses));
  writeFileSync(path, JSON.stringify(addresses, null, 2));
}
