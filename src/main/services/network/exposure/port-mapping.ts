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
  const router = await Router.find(limit);
  const host = await router.publicAddress(limit);
  if (!host) throw new Error('The router has no public address');

  let renewal: NodeJS.Timeout | undefined;
  const close = async () => {
    clearInterval(renewal);
    await router.close(port, AbortSignal.timeout(CLOSING_MS));
  };
  try {
    await router.open(port, lanAddress, LEASE_SECONDS, limit);
  } catch (error) {
    // It may have opened the port all the same, and only its answer was late.
    if (limit.aborted) await close().catch(() => {});
    throw error;
  }
  renewal = setInterval(
    () => {
      router
        .open(port, lanAddress, LEASE_SECONDS, AbortSignal.timeout(DISCOVERY_MS))
        .catch((error) => console.warn('[P2P] The port of the router was not renewed:', error));
    },
    (LEASE_SECONDS * 1000) / 2,
  );
  renewal.unref();
  return { host, port, close };
}
