import type { HostTransport } from '#shared/types/core/bridge-protocol';
import { createHostBridge } from './host-bridge';

/** The shell defines this in the scope of the script; the page cannot reach it. */
declare const hostTransport: HostTransport;

Object.defineProperty(globalThis, 'hostBridge', { value: createHostBridge(hostTransport), enumerable: true });
