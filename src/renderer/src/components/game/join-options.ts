import { loaderAmong } from '#shared/rules/server-kinds';
import type { CloudServerRow } from '#shared/types/backend-rows';
import type { ClientLaunchOptions } from '#shared/types/contract/game/launch';
import type { ServerRecord } from '#shared/types/server-record';
import { parseRequiredMods } from '../online/shared/cloud-servers';

/** Plays on servers without mods as well. */
const USUAL_LOADER = 'fabric';
const USUAL_VERSION = '1.21';

const orNone = (mods: ClientLaunchOptions['requiredMods'] = []) => (mods.length > 0 ? mods : undefined);

/** How to join a server of somebody else. */
export function optionsForCloudServer(
  row: CloudServerRow,
  { ownerName, origin }: { readonly ownerName?: string; readonly origin: 'server_list' | 'friends_tab' },
): ClientLaunchOptions {
  const requiredMods = orNone(parseRequiredMods(row.required_mods));
  return {
    launchOrigin: origin,
    mcVersion: row.version || requiredMods?.find(({ mcVersion }) => mcVersion)?.mcVersion || USUAL_VERSION,
    loader: loaderAmong(row.server_type) ?? USUAL_LOADER,
    worldName: row.server_name || 'world',
    requiredMods,
    serverAddress: row.server_url || undefined,
    serverName: row.server_name,
    serverOwnerUsername: ownerName,
    serverId: row.id,
  };
}

interface OwnServer {
  readonly server: ServerRecord;
  /** The version that runs, where the server has said it. */
  readonly version?: string;
  readonly address?: string;
  readonly ownerName?: string;
  /** The world is played on the computer of another member, who may have another version of it. */
  readonly hosted?: CloudServerRow;
}

/** How to join a server of the user's own list. */
export function optionsForOwnServer(own: OwnServer): ClientLaunchOptions {
  const { server, hosted } = own;
  return {
    launchOrigin: 'own_server',
    mcVersion: hosted?.version || own.version || server.version || USUAL_VERSION,
    loader: loaderAmong(hosted?.server_type || server.serverType) ?? USUAL_LOADER,
    worldName: server.name || 'world',
    requiredMods: orNone(parseRequiredMods(server.required_mods)),
    serverAddress: hosted ? (hosted.server_url ?? undefined) : own.address,
    serverId: server.id,
    supabaseServerId: server.supabaseLocalServerId || undefined,
    serverName: hosted?.server_name || server.name,
    serverOwnerUsername: own.ownerName,
  };
}
