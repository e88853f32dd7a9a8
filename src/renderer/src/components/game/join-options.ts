import { compareGameVersions } from '#shared/rules/game-versions';
import { loaderAmong } from '#shared/rules/server-kinds';
import type { CloudServerRow } from '#shared/types/backend-rows';
import type { ClientLaunchOptions } from '#shared/types/contract/game/launch';
import type { ServerRecord } from '#shared/types/server-record';
import { parseRequiredMods } from '../../lib/cloud-servers';

const DEFAULT_VERSION = '1.21';

/** Fabric supports only the snapshot 18w43b and later versions. */
function isOlderThanFabric(gameVersion: string): boolean {
  const [, year, week] = /^(\d\d)w(\d\d)/.exec(gameVersion) ?? [];
  if (year && week) return Number(year + week) < 1843;
  return compareGameVersions(gameVersion, '1.14') < 0;
}

/**
 * The mod loader of the game. Servers without mods are joined with Fabric too, so that players can use their
 * own mods.
 */
const loaderFor = (gameVersion: string, serverType: string | null | undefined) =>
  loaderAmong(serverType) ?? (isOlderThanFabric(gameVersion) ? 'vanilla' : 'fabric');

const undefinedIfEmpty = (mods: ClientLaunchOptions['requiredMods'] = []) =>
  mods.length > 0 ? mods : undefined;

/** The launch options for joining another user's server. */
export function optionsForCloudServer(
  row: CloudServerRow,
  { ownerName, origin }: { readonly ownerName?: string; readonly origin: 'server_list' | 'friends_tab' },
): ClientLaunchOptions {
  const requiredMods = undefinedIfEmpty(parseRequiredMods(row.required_mods));
  const mcVersion =
    row.version || requiredMods?.find(({ mcVersion }) => mcVersion)?.mcVersion || DEFAULT_VERSION;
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
  /** The running version, if the server has reported it. */
  readonly version?: string;
  readonly address?: string;
  readonly ownerName?: string;
  /** Set while another member hosts the world, possibly with another version and other mods. */
  readonly hosted?: CloudServerRow;
}

/** The launch options for joining a server from the user's own list. */
export function optionsForOwnServer(own: OwnServer): ClientLaunchOptions {
  const { server, hosted } = own;
  const mcVersion = hosted?.version || own.version || server.version || DEFAULT_VERSION;
  return {
    launchOrigin: 'own_server',
    mcVersion,
    loader: loaderFor(mcVersion, hosted?.server_type || server.serverType),
    worldName: server.name || 'world',
    requiredMods: undefinedIfEmpty(parseRequiredMods(hosted?.required_mods ?? server.required_mods)),
    serverAddress: hosted ? (hosted.server_url ?? undefined) : own.address,
    serverId: server.id,
    supabaseServerId: server.supabaseLocalServerId || undefined,
    serverName: hosted?.server_name || server.name,
    serverOwnerUsername: own.ownerName,
  };
}
