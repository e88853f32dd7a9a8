import { abortableSleep } from '#node/cancellation';
import { messageOf } from '#node/errors';
import type { NetherNetTunnel } from '#shared/types/control/geyser';
import type { StoredServer } from '#shared/types/server-record';
import { fetchAgentData, getTunnelInfo, isTunnelOfOriginal } from '../tunnels';

/** The tunnel that brings Bedrock players to Geyser: null when there is none, undefined while nobody knows. */
export function netherNetTunnelOf(server: StoredServer): NetherNetTunnel | null | undefined {
  const link = server.tunnels?.find(({ mainBedrock }) => mainBedrock);
  // With the same key, a copy would draw players away from its original.
  if (!link || isTunnelOfOriginal(server, link.tunnelId)) return null;
  const known = getTunnelInfo(link.tunnelId);
  if (!known) return undefined;
  return known.tunnelType === 'nethernet' ? { token: known.nethernetToken ?? undefined } : null;
}

const PAUSE_MS = 750;

/** The same, with up to so many looks at the service while it has not told everything. It may be slow, or away. */
export async function askForNetherNetTunnel(
  server: StoredServer,
  looks: number,
  limitMs = 5000,
): Promise<NetherNetTunnel | null | undefined> {
  const isKnown = () => {
    const tunnel = netherNetTunnelOf(server);
    return tunnel === null || Boolean(tunnel?.token);
  };
  const look = async () => {
    for (let left = looks; left > 0 && !isKnown(); left--) {
      if (left < looks) await abortableSleep(PAUSE_MS);
      await fetchAgentData().catch((error) => console.warn('[Geyser] Its tunnel:', messageOf(error)));
    }
  };
  if (!isKnown()) await Promise.race([look(), abortableSleep(limitMs)]);
  return netherNetTunnelOf(server);
}
