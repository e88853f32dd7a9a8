import type { ServerRecord } from '#shared/types/server-record';
import { useServerListStore } from '../../../stores/useServerListStore';
import { useTunnelsStore } from '../../../stores/useTunnelsStore';
import { waitForStore } from '../../../stores/wait-for-store';
import { serverOfTunnel } from './tunnel-use';

/** The tunnel service usually answers within this time. */
const TIMEOUT_MS = 2000;

/** Whether another server, such as the original of a copy, uses the tunnels of the removed server. */
export const hasSharedTunnels = ({ id, tunnels = [] }: Pick<ServerRecord, 'id' | 'tunnels'>): boolean => {
  const others = useServerListStore.getState().servers.filter((server) => server.id !== id);
  return tunnels.some(({ tunnelId }) => serverOfTunnel(others, tunnelId));
};

/** Whether the removed server's tunnels were deleted too. Tunnels that another server uses are kept. */
export function wereTunnelsDeleted({ tunnels = [] }: Pick<ServerRecord, 'tunnels'>): Promise<boolean> {
  const areGone = () => {
    const { servers } = useServerListStore.getState();
    const present = useTunnelsStore.getState().tunnels;
    return !tunnels.some(
      ({ tunnelId }) =>
        present.some((tunnel) => tunnel.tunnelId === tunnelId) && !serverOfTunnel(servers, tunnelId),
    );
  };
  return waitForStore(useTunnelsStore, areGone, TIMEOUT_MS);
}
