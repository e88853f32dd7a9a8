import type { HostTransport } from '#shared/types/core/bridge-protocol';
import { createHostBridge } from './host-bridge';

/** The shell puts this into the scope of the script; the page never sees it. */
declare const hostTransport: HostTransport;

Object.defineProperty(globalThis, 'hostBridge', { value: createHostBridge(hostTransport), enumerable: true });
