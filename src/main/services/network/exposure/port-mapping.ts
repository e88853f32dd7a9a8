import { timeLimit } from '#node/cancellation';
import { reliableRetry } from '#node/retry';
import { getLanIpv4 } from '../../app/system-info';
import { Router } from './router';

/** Limits how long the port stays open if the application crashes. */
const LEASE_SECONDS = 3600;
const DISCOVERY_MS = 8000;
const CLOSING_MS = 4000;

/** A port of the router that friends can connect to. */
export interface PortMapping {
  readonly host: string;
  readonly port: number;
  /** Extends the mapping. Returns the current public address, if there still is one. */
  renew(): Promise<string | undefined>;
  close(): Promise<void>;
}

/**
 * Makes the router forward a port to this computer until the mapping is closed. Throws when no router
 * offers this, or when the router has no public address.
 */
export async function exposePort(port: number, signal: AbortSignal): Promise<PortMapping> {
  const limit = timeLimit(DISCOVERY_MS, signal);
  const lanAddress = await getLanIpv4();
  if (!lanAddress) throw new Error('This computer is in no network');
  let router = await Router.find(limit);
  const host = await router.publicAddress(limit);
  if (!host) throw new Error('The router has no public address');

  const close = () => {
    const limit = timeLimit(CLOSING_MS);
    return reliableRetry(() => router.close(port, limit), {
      maxRetries: 1,
      disableDefaultHealthCheck: true,
      signal: limit,
    });
  };
  try {
    await router.open(port, lanAddress, LEASE_SECONDS, limit);
  } catch (error) {
    // The router may have opened the port although its answer came too late.
    if (limit.aborted) await close().catch(() => {});
    throw error;
  }
  const renew = async () => {
    const timeout = timeLimit(DISCOVERY_MS);
    router = await Router.find(timeout); // after a restart, the router may listen on another address
    await router.open(port, lanAddress, LEASE_SECONDS, timeout);
    return router.publicAddress(timeout);
  };
  return { host, port, renew, close };
}

/** Closes a port that was left open. Throws when the router does not answer. */
export async function closePort(port: number): Promise<void> {
  const limit = timeLimit(CLOSING_MS);
  const router = await Router.find(limit);
  // Another computer of this network may use the port now.
  if ((await router.clientOf(port, limit)) === (await getLanIpv4())) await router.close(port, limit);
}
