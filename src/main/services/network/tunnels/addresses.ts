/*
 * Gives the server list its lookup for tunnels, then refreshes the servers' URLs when a snapshot
 * differs in the id, type, domain or port of a tunnel.
 */
import { messageOf } from '#node/errors';
import type { TunnelsSnapshot } from '#shared/types/tunnels';
import { followTunnels, refreshServerUrls } from '../../servers/list';
import { getTunnelInfo, onTunnelsChange } from './cache';

const addressesIn = ({ tunnels }: TunnelsSnapshot) =>
  JSON.stringify(
    tunnels.map(({ tunnelId, tunnelType, domain, portStart }) => [tunnelId, tunnelType, domain, portStart]),
  );

/** Keeps the address of each server in the list equal to that of its main tunnel. */
export function updateServerAddresses(): void {
  followTunnels(getTunnelInfo);
  // Equals the text for no tunnels, so a first snapshot without tunnels refreshes nothing.
  let sentAddresses = '[]';
  onTunnelsChange((snapshot) => {
    const addresses = addressesIn(snapshot);
    if (addresses === sentAddresses) return;
    sentAddresses = addresses;
    refreshServerUrls().catch((error) =>
      console.error('[Tunnels] Could not update the addresses of servers:', messageOf(error)),
    );
  });
}
