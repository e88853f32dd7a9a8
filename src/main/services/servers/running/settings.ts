import type { ServerChange, StoredServer } from '#shared/types/server-record';
import { getMcConnectionForDir, type McServerConnection, mcPost } from '../control-service';

const LOADERS: readonly unknown[] = ['fabric', 'quilt', 'forge', 'neoforge'];

/** What the service needs of the record to bring the folder in line with it. */
const folderSettings = (server: StoredServer) => ({
  serverType: server.serverType,
  version: server.version,
  paperBuild: server.paperBuild,
  loaderType: [server.loaderType, server.serverType]
    .map((type) => type?.trim().toLowerCase())
    .find((type) => LOADERS.includes(type)),
  selectedPlugins: server.selectedPlugins,
  required_mods: server.required_mods,
  vezorivariveContentEnabled: server.vezorivariveContentEnabled === true,
  manageGeyser: true,
  maxPlayers: server.maxPlayers,
  motd: server.motd,
  difficulty: server.difficulty,
  gamemode: server.gamemode,
});

/** Brings the folder of a server that is about to start in line with its record. */
export const syncFolder = (
  { url, token }: McServerConnection,
  server: StoredServer,
  signal: AbortSignal,
): Promise<unknown> => mcPost(url, token, '/sync-config', folderSettings(server), { signal });

/** The same for what was just changed in a record. Without a service the next start sees to it. */
export async function syncSettings(server: StoredServer, change: ServerChange): Promise<void> {
  const service = server.serverPath ? getMcConnectionForDir(server.serverPath) : null;
  if (!service) return;
  const { vezorivariveContentEnabled, ...settings } = folderSettings(server);
  await mcPost(service.url, service.token, '/sync-config', {
    ...settings,
    ...('vezorivariveContentEnabled' in change && { vezorivariveContentEnabled }),
    propsOnly: true,
  });
}
