import { abortableSleep } from '#node/cancellation';
import { messageOf } from '#node/errors';
import type { NetherNetTunnel } from '#shared/types/control/geyser';
import type { StoredServer } from '#shared/types/server-record';
import { companionTunnelOf, fetchAgentData } from '../tunnels';

/**
 * The tunnel through which Bedrock players reach Geyser: null if there is none, undefined while it is unknown.
 * NetherNet is the peer-to-peer protocol of current Bedrock games.
 */
export function netherNetTunnelOf(server: StoredServer): NetherNetTunnel | null | undefined {
  const tunnel = companionTunnelOf(server, 'mainBedrock');
  if (!tunnel) return tunnel;
  return tunnel.tunnelType === 'nethernet' ? { token: tunnel.nethernetToken ?? undefined } : null;
}

const PAUSE_MS = 750;

/** Like `netherNetTunnelOf`, but asks the service up to `attempts` times while the tunnel is not fully known. */
export async function askForNetherNetTunnel(
  server: StoredServer,
  attempts: number,
  limitMs = 5000,
): Promise<NetherNetTunnel | null | undefined> {
  const isKnown = () => {
    const tunnel = netherNetTunnelOf(server);
    return tunnel === null || Boolean(tunnel?.token);
  };
  const poll = async () => {
    for (let left = attempts; left > 0 && !isKnown(); left--) {
      if (left < attempts) await abortableSleep(PAUSE_MS);
      await fetchAgentData().catch((error) =>
        console.warn('[Geyser] Could not read the tunnel:', messageOf(error)),
      );
    }
  };
  if (!isKnown()) await Promise.race([poll(), abortableSleep(limitMs)]);
  return netherNetTunnelOf(server);
}
