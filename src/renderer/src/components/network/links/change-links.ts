import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import type { ServerTunnelLink } from '#shared/types/server-record';
import { host } from '../../../lib/host';
import { useServerListStore } from '../../../stores/useServerListStore';

type Links = readonly ServerTunnelLink[];

let lastChange: Promise<unknown> = Promise.resolve();

/**
 * Changes the tunnels of a server. The host takes whole lists, so each change waits for the previous one and
 * starts from its result.
 */
export function changeLinks(serverId: string, change: (links: Links) => Links): Promise<void> {
  const run = async () => {
    const server = useServerListStore.getState().servers.find(({ id }) => id === serverId);
    if (!server) return;
    const { tunnels = [] } = server;
    const next = change(tunnels);
    if (next === tunnels) return;
    await host().ipc.invoke(IPC_CHANNELS.UPDATE_SERVER, { serverId, updates: { tunnels: next } });
  };
  const result = lastChange.then(run);
  lastChange = result.catch(() => {});
  return result;
}
