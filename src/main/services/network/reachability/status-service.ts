import { requestJson } from '#node/http';
import { services } from '#node/services';
import type { GameProtocol } from '#shared/types/contract/servers/live';
import type { PublicAddress } from './targets';

/** How long an answer is valid when the service does not say. Clients that ask more often are blocked. */
const DEFAULT_VALID_MS = 65_000;
const AFTER_EXPIRY_MS = 1000;
/** Limits for the service's own value, which a wrong clock on this computer could distort. */
const MIN_VALID_MS = 10_000;
const MAX_VALID_MS = 5 * 60_000;

interface Answer {
  /** Undefined when the service did not answer. */
  readonly online?: boolean;
  readonly until: number;
}

const answers = new Map<string, Answer>();

const keyOf = (protocol: GameProtocol, { host, port }: PublicAddress) => `${protocol}/${host}:${port}`;

/** How long the last answer about an address stays valid. */
export function remainingMs(protocol: GameProtocol, address: PublicAddress): number {
  return Math.max(0, (answers.get(keyOf(protocol, address))?.until ?? 0) - Date.now());
}

async function ask(protocol: GameProtocol, address: PublicAddress, signal: AbortSignal): Promise<Answer> {
  const url = `${services().serverStatus}/status/${keyOf(protocol, address)}`;
  const { online, expires_at } = ((await requestJson(url, { signal })) ?? {}) as Record<string, unknown>;
  const now = Date.now();
  const validMs = typeof expires_at === 'number' ? expires_at + AFTER_EXPIRY_MS - now : DEFAULT_VALID_MS;
  return {
    online: typeof online === 'boolean' ? online : undefined,
    until: now + Math.min(MAX_VALID_MS, Math.max(MIN_VALID_MS, validMs)),
  };
}

/**
 * Whether an outside service can reach a server; undefined when it does not know. Returns the last answer
 * while that is valid. Throws only when cancelled.
 */
export async function isReachableFromOutside(
  protocol: GameProtocol,
  address: PublicAddress,
  signal: AbortSignal,
): Promise<boolean | undefined> {
  const key = keyOf(protocol, address);
  if (remainingMs(protocol, address) === 0) {
    const answer = await ask(protocol, address, signal).catch((error) => {
      if (signal.aborted) throw error;
      return { until: Date.now() + DEFAULT_VALID_MS };
    });
    answers.set(key, answer);
  }
  return answers.get(key)?.online;
}
