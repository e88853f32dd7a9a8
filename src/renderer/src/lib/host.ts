import type { HostBridge } from '#shared/types/core/host-bridge';

declare global {
  interface Window {
    readonly hostBridge: HostBridge;
  }
}

/** The object through which the page talks to the host. */
export const host = (): HostBridge => window.hostBridge;
