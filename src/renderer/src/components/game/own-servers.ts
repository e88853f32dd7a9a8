import { isBedrockServer } from '#shared/rules/crossplay';
import { isNetherNetAddress } from '#shared/rules/tunnel-kinds';
import type { CloudServerRow } from '#shared/types/backend-rows';
import type { ClientLaunchOptions } from '#shared/types/contract/game/launch';
import type { ServerRecord } from '#shared/types/server-record';
import { useLiveStatus } from '../../hooks/server-hooks';
import { useIsHostedElsewhere, useStartObstacle } from '../../hooks/world-hosts';
import { readCloudServer } from '../../lib/cloud-rows';
import { useServerStatusStore } from '../../stores/useServerStatusStore';
import { selectUser, useSupabaseCacheStore } from '../../stores/useSupabaseCacheStore';
import { useTunnelsStore } from '../../stores/useTunnelsStore';
import { publicJoinAddresses } from '../network/reachability/join-addresses';
import { joinServer } from './client-launch';
import { optionsForOwnServer } from './join-options';
import { selectActiveAccount, useMinecraftAccountsStore } from './minecraft-accounts';

type Rows = ReturnType<typeof useSupabaseCacheStore.getState>['snapshot'];

/** The backend's row of a shared world while another member hosts it. */
function hostedElsewhere(server: ServerRecord, { multihost_servers, servers }: Rows) {
  const cloudServerId = server.supabaseLocalServerId;
  const isHosted = multihost_servers.some(({ id, action }) => id === cloudServerId && action === 'hosting');
  return isHosted ? servers.find(({ id }) => id === cloudServerId) : undefined;
}

const hasAddress = ({ server_url }: CloudServerRow): boolean =>
  Boolean(server_url) && !isNetherNetAddress(server_url ?? '');

/** Whether another member hosts this server's world, and whether players can reach that member. */
function useOtherHost(server: ServerRecord): 'reachable' | 'withoutAddress' | undefined {
  const isOffline = useLiveStatus(server.id, ({ status }) => status === 'offline') ?? true;
  const isInUse = useIsHostedElsewhere(server);
  const host = useSupabaseCacheStore(({ snapshot }) => {
    const row = hostedElsewhere(server, snapshot);
    return row && (hasAddress(row) ? 'reachable' : 'withoutAddress');
  });
  return isOffline && isInUse ? host : undefined;
}

/** Whether the user can join a server of their own list, here or at the member who hosts its world. */
export function useCanJoin(server: ServerRecord): boolean {
  const isOnline = useLiveStatus(server.id, ({ status }) => status === 'online');
  const otherHost = useOtherHost(server);
  return !isBedrockServer(server) && (isOnline || otherHost === 'reachable');
}

/** Why the user can neither start nor join a server of their own list now. */
export function useUnavailableReason(server: ServerRecord) {
  const obstacle = useStartObstacle(server);
  return useOtherHost(server) === 'withoutAddress' ? 'joining.hostWithoutAddress' : obstacle;
}

/** The options for joining a server of the user's own list, here or at the member who hosts its world. */
export async function readOwnOptions(server: ServerRecord): Promise<ClientLaunchOptions> {
  const { snapshot } = useSupabaseCacheStore.getState();
  const live = useServerStatusStore.getState().statuses.get(server.id);
  const isHere = live?.status === 'online';
  let hosted: CloudServerRow | undefined = isHere ? undefined : hostedElsewhere(server, snapshot);
  // Rows from lists do not contain the mods.
  if (hosted && hosted.required_mods === undefined) {
    hosted = (await readCloudServer(hosted.id).catch(() => undefined)) ?? hosted;
  }
  const address = publicJoinAddresses(server, useTunnelsStore.getState().tunnels).find(
    ({ label }) => label === 'Java',
  );
  const player = selectActiveAccount(useMinecraftAccountsStore.getState());
  return optionsForOwnServer({
    server,
    hosted,
    version: live?.version,
    address: address && [address.host, address.port].filter(Boolean).join(':'),
    ownerName: selectUser(useSupabaseCacheStore.getState())?.username || player?.name,
  });
}

export const joinOwnServer = async (server: ServerRecord): Promise<boolean> =>
  joinServer(await readOwnOptions(server));
