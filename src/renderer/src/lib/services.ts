import { DEFAULT_SERVICES, type PageAddresses } from '#shared/settings/services';

declare global {
  interface Window {
    readonly serviceAddresses?: PageAddresses;
  }
}

/** The addresses in force, as the host has them; the usual ones where there is no host. */
export const services: PageAddresses = globalThis.window?.serviceAddresses ?? DEFAULT_SERVICES;
