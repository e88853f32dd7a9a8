import { readFileSync } from 'node:fs';
import { DEFAULT_SERVICES, type ServiceAddresses } from '#shared/settings/services';
import { messageOf } from './errors';

function load(file: string | undefined): ServiceAddresses {
  if (!file) return DEFAULT_SERVICES;
  try {
    return { ...DEFAULT_SERVICES, ...(JSON.parse(readFileSync(file, 'utf8')) as Partial<ServiceAddresses>) };
  } catch (error) {
    // Using the real services instead would send test data to them.
    throw new Error(`VEZORIVARIVE_SERVICES names ${file}, which cannot be read: ${messageOf(error)}`);
  }
}

let loaded: ServiceAddresses | undefined;

/** The service addresses of this process. */
export function services(): ServiceAddresses {
  loaded ??= load(process.env.VEZORIVARIVE_SERVICES);
  return loaded;
}
