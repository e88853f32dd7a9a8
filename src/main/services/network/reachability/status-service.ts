import { requestJson } from '#node/http';
import { services } from '#node/services';
import type { GameProtocol } from '#shared/types/contract/servers/live';
import type { PublicAddress } from './targets';

/** How long its answers hold when it does not say so itself. Whoever asks more often is shut out. */
const USUAL_REST_MS = 65_000;
const AFTER_EXPIRY_MS = 1000;
/** Whatever it says, and however wrong the clock of this computer is. */
const SHORTEST_REST_MS = 10_000;
const LONGEST_REST_MS = 5 * 60_000;

interface Seen {
  /** Undefined when the service has not answered. */
  readonly online?: boolean;
  readonly until: number;
}

const seen = new Map<string, Seen>();

const keyOf = (protocol: GameProtocol, { host, port }: PublicAddress) => `${protocol}/${host}:${port}`;

/** How long the service has nothing new to say about an address. */
export function remainingMs(protocol: GameProtocol, address: PublicAddress): number {
  return Math.max(0, (seen.get(keyOf(protocol, address))?.until ?? 0) - Date.now());
}

async function ask(protocol: GameProtocol, address: PublicAddress, signal: AbortSignal): Promise<Seen> {
  const url = `${services().serverStatus}/status/${keyOf(protocol, address)}`;
  const { online, expires_at } = ((await requestJson(url, { signal })) ?? {}) as Record<string, unknown>;
  const now = Date.now();
  const restMs = typeof expires_at === 'number' ? expires_at + AFTER_EXPIRY_MS - now : USUAL_REST_MS;
  return {
    online: typeof online === 'boolean' ? online : undefined,
    until: now + Math.min(LONGEST_REST_MS, Math.max(SHORTEST_REST_MS, restMs)),
  };
}

/**
 * Whether an outside service finds a server at an address; undefined when it does not say. Its last answer is repeated
 * while it holds. Fails only when it is cancelled.
 */
export async function isSeenFromOutside(
  protocol: GameProtocol,
  address: PublicAddress,
  signal: AbortSignal,
): Promise<boolean | undefined> {
  const key = keyOf(protocol, address);
  if (remainingMs(protocol, address) === 0) {
    const answer = await ask(protocol, address, signal).catch((error) => {
      if (signal.aborted) throw error;
      return { until: Date.now() + USUAL_REST_MS };
    });
    seen.set(key, answer);
  }
  return seen.get(key)?.online;
}
