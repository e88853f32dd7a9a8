import { toast } from 'sonner';
import type { CloudServerRow } from '#shared/types/backend-rows';
import type { ClientLaunchOptions } from '#shared/types/contract/game/launch';
import { readCloudServer } from '../../lib/cloud-rows';
import { t } from '../../locales/i18n';
import { useServerListStore } from '../../stores/useServerListStore';
import { optionsForCloudServer } from './join-options';
import { launchObstacle } from './launch-obstacle';
import { readOwnOptions } from './own-servers';

/** A server may be reachable although the backend is not. */
const MAX_WAIT_MS = 5000;

/**
 * Reads a server again before a join, because its owner may have changed the version or the mods. Undefined if it is
 * gone.
 */
export async function readCurrentServer(server: CloudServerRow): Promise<CloudServerRow | undefined> {
  const reading = readCloudServer(server.id);
  if (server.required_mods === undefined) return reading; // rows from lists do not contain the mods
  const limit = new Promise<CloudServerRow>((resolve) => setTimeout(resolve, MAX_WAIT_MS, server));
  return Promise.race([reading.catch(() => server), limit]);
}

/** The options for joining another user's server. Undefined if it cannot be joined now, which the user is told. */
export function cloudOptions(
  server: CloudServerRow | undefined,
  about: Parameters<typeof optionsForCloudServer>[1],
): ClientLaunchOptions | undefined {
  const obstacle = launchObstacle(server, true);
  if (server && !obstacle) return optionsForCloudServer(server, about);
  toast.error(t('serverControl.launchFailed'), { description: t(obstacle ?? 'joining.notAvailable') });
  return undefined;
}

/**
 * The options for joining the same server once more: its version, address and mods may have changed since. Undefined
 * if it cannot be joined now, which the user is told.
 */
export async function currentOptions(before: ClientLaunchOptions): Promise<ClientLaunchOptions | undefined> {
  const { serverId = '', launchOrigin, serverOwnerUsername: ownerName } = before;
  if (launchOrigin === 'own_server') {
    const server = useServerListStore.getState().servers.find(({ id }) => id === serverId);
    return server ? { ...before, ...(await readOwnOptions(server)) } : before;
  }
  if (launchOrigin !== 'server_list' && launchOrigin !== 'friends_tab') return before;
  try {
    const options = cloudOptions(await readCloudServer(serverId), { ownerName, origin: launchOrigin });
    return options && { ...before, ...options };
  } catch {
    return before; // the server may be reachable although the backend is not
  }
}
