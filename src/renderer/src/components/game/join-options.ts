import { compareGameVersions } from '#shared/rules/game-versions';
import { loaderAmong } from '#shared/rules/server-kinds';
import type { CloudServerRow } from '#shared/types/backend-rows';
import type { ClientLaunchOptions } from '#shared/types/contract/game/launch';
import type { ServerRecord } from '#shared/types/server-record';
import { parseRequiredMods } from '../online/shared/cloud-servers';

const USUAL_VERSION = '1.21';

/** Fabric exists since the snapshot 18w43b, and for no older version. */
function isOlderThanFabric(gameVersion: string): boolean {
  const [, year, week] = /^(\d\d)w(\d\d)/.exec(gameVersion) ?? [];
  if (year && week) return Number(year + week) < 1843;
  return compareGameVersions(gameVersion, '1.14') < 0;
}

/** With what a server is played. On one without mods, Fabric plays as well, and lets players have mods of their own. */
const loaderFor = (gameVersion: string, serverType: string | null | undefined) =>
  loaderAmong(serverType) ?? (isOlderThanFabric(gameVersion) ? 'vanilla' : 'fabric');

const orNone = (mods: ClientLaunchOptions['requiredMods'] = []) => (mods.length > 0 ? mods : undefined);

/** How to join a server of somebody else. */
export function optionsForCloudServer(
  row: CloudServerRow,
  { ownerName, origin }: { readonly ownerName?: string; readonly origin: 'server_list' | 'friends_tab' },
): ClientLaunchOptions {
  const requiredMods = orNone(parseRequiredMods(row.required_mods));
  const mcVersion =
    row.version || requiredMods?.find(({ mcVersion }) => mcVersion)?.mcVersion || USUAL_VERSION;
  return {
    launchOrigin: origin,
    mcVersion,
    loader: loaderFor(mcVersion, row.server_type),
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
  const mcVersion = hosted?.version || own.version || server.version || USUAL_VERSION;
  return {
    launchOrigin: 'own_server',
    mcVersion,
    loader: loaderFor(mcVersion, hosted?.server_type || server.serverType),
    worldName: server.name || 'world',
    requiredMods: orNone(parseRequiredMods(server.required_mods)),
    serverAddress: hosted ? (hosted.server_url ?? undefined) : own.address,
    serverId: server.id,
    supabaseServerId: server.supabaseLocalServerId || undefined,
    serverName: hosted?.server_name || server.name,
    serverOwnerUsername: own.ownerName,
  };
}
