import { getLanIpv4 } from '../../app/system-info';
import { Router } from './router';

/** In case that nobody is left to close it. */
const LEASE_SECONDS = 3600;
const DISCOVERY_MS = 8000;
const CLOSING_MS = 4000;

/** A way in that friends can take. */
export interface PortMapping {
  readonly host: string;
  readonly port: number;
  /** Has the router go on with it. Returns the public address of this moment, if there is still one. */
  renew(): Promise<string | undefined>;
  close(): Promise<void>;
}

/**
 * Lets the router lead a port to this computer until the mapping is closed. Fails when there is no router that does
 * so, or when the router itself cannot be reached from the internet.
 */
export async function exposePort(port: number, signal: AbortSignal): Promise<PortMapping> {
  const limit = AbortSignal.any([signal, AbortSignal.timeout(DISCOVERY_MS)]);
  const lanAddress = await getLanIpv4();
  if (!lanAddress) throw new Error('This computer is in no network');
  let router = await Router.find(limit);
  const host = await router.publicAddress(limit);
  if (!host) throw new Error('The router has no public address');

  const close = () => router.close(port, AbortSignal.timeout(CLOSING_MS));
  try {
    await router.open(port, lanAddress, LEASE_SECONDS, limit);
  } catch (error) {
    // It may have opened the port all the same, and only its answer was late.
    if (limit.aborted) await close().catch(() => {});
    throw error;
  }
  const renew = async () => {
    const patience = AbortSignal.timeout(DISCOVERY_MS);
    router = await Router.find(patience); // one that was switched off may listen elsewhere
    await router.open(port, lanAddress, LEASE_SECONDS, patience);
    return router.publicAddress(patience);
  };
  return { host, port, renew, close };
}

/** Closes a port that an earlier run of the application has opened. */
export async function closePort(port: number): Promise<void> {
  const limit = AbortSignal.timeout(CLOSING_MS);
  const router = await Router.find(limit);
  // Another computer of this network may have it by now.
  if ((await router.clientOf(port, limit)) === (await getLanIpv4())) await router.close(port, limit);
}
