import { messageOf } from '#node/errors';
import type { TunnelsSnapshot } from '#shared/types/tunnels';
import { followTunnels, refreshServerUrls } from '../../servers/list';
import { getTunnelInfo, onTunnelsChange } from './cache';

const addressesIn = ({ tunnels }: TunnelsSnapshot) =>
  JSON.stringify(
    tunnels.map(({ tunnelId, tunnelType, domain, portStart }) => [tunnelId, tunnelType, domain, portStart]),
  );

/** From now on each server on the list has the address at which its main tunnel is reached. */
export function followAddresses(): void {
  followTunnels(getTunnelInfo);
  let known = '[]';
  onTunnelsChange((snapshot) => {
    const addresses = addressesIn(snapshot);
    if (addresses === known) return;
    known = addresses;
    refreshServerUrls().catch((error) => console.error('[Tunnels] Addresses of servers:', messageOf(error)));
  });
}
