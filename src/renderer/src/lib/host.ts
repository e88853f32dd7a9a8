import type { HostBridge } from '#shared/types/core/host-bridge';

declare global {
  interface Window {
    readonly hostBridge: HostBridge;
  }
}

/** The host, through the one object that the bridge gives the page. */
export const host = (): HostBridge => window.hostBridge;
