import { withFolderTimeout } from '#node/folders/folder-timeout';
import { gameRunningIn } from '#node/game-process';
import { serverKindOf } from '#shared/rules/server-kinds';
import type { DiagnosedServer } from '#shared/types/contract/app/diagnostics';
import type { ServerRecord } from '#shared/types/server-record';
import { getCachedServerStatus } from '../../servers/live';

export const isRunning = ({ status }: Pick<DiagnosedServer, 'status'>): boolean =>
  status === 'online' || status === 'starting';

/** Less than the time that the whole report has for the servers. */
const FOLDER_MS = 3000;

/**
 * Also checks the folder for a running game, because a server may run without being watched. For a folder that does not
 * respond, the last known status counts.
 */
async function statusOf({ id, serverPath }: ServerRecord): Promise<string> {
  const status = getCachedServerStatus(id)?.status ?? 'offline';
  if (isRunning({ status }) || !serverPath) return status;
  const game = withFolderTimeout(serverPath, () => gameRunningIn(serverPath), FOLDER_MS);
  return (await game.catch(() => undefined)) ? 'online' : status;
}

function engineVersionOf({ paperBuild, loaderVersion }: ServerRecord): string | undefined {
  if (paperBuild) return `Build #${paperBuild}`;
  return loaderVersion ? `v${loaderVersion}` : undefined;
}

export async function describeServer(server: ServerRecord): Promise<DiagnosedServer> {
  const serverType = server.serverType || 'vanilla';
  const engineVersion = engineVersionOf(server);
  const onlinePlayers = getCachedServerStatus(server.id)?.onlinePlayers ?? [];
  return {
    id: server.id,
    name: server.name || 'Unnamed Server',
    status: await statusOf(server),
    serverType,
    engineName: serverKindOf(serverType)?.label ?? serverType,
    ...(engineVersion && { engineVersion }),
    gameVersion: server.version || 'Unknown',
    onlinePlayers,
    playerCount: onlinePlayers.length,
    ...(server.ram !== undefined && { ramMb: server.ram }),
    isModpack: Boolean(server.isModpack),
  };
}
