import { DEFAULT_SERVICES, type PageAddresses } from '#shared/settings/services';

declare global {
  interface Window {
    readonly serviceAddresses?: PageAddresses;
  }
}

/** The addresses of outside services as configured in the host; the defaults where there is no host. */
export const services: PageAddresses = globalThis.window?.serviceAddresses ?? DEFAULT_SERVICES;
