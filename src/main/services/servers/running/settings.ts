import { isJar } from '#shared/rules/file-names';
import { editionOf, loaderAmong, serverKindOf } from '#shared/rules/server-kinds';
import type { SyncConfigResult } from '#shared/types/control/sync';
import type { ServerChange, StoredServer } from '#shared/types/server-record';
import { analyticsService } from '../../app/analytics';
import { redactText } from '../../app/redaction';
import { resolveEffectiveVezorivariveContentEnabled } from '../content-mod';
import {
  askService,
  getMcConnectionForDir,
  type McServerConnection,
  McServerHttpError,
} from '../control-service';
import { checkServerFolder, getServerRecord } from '../list';

/** The settings from the record that the control service applies to the folder. */
const folderSettings = (server: StoredServer, usesContentMod: boolean) => ({
  serverType: server.serverType,
  version: server.version,
  paperBuild: server.paperBuild,
  loaderType: loaderAmong(server.loaderType, server.serverType),
  selectedPlugins: server.selectedPlugins,
  required_mods: server.required_mods,
  vezorivariveContentEnabled: usesContentMod,
  manageGeyser: true,
  manageGeyserConfig: server.manageGeyserConfig,
  maxPlayers: server.maxPlayers,
  motd: server.motd,
  difficulty: server.difficulty,
  gamemode: server.gamemode,
});

/** The settings and files that could not be updated from the record. */
export type FolderState = Pick<SyncConfigResult, 'failures' | 'missing'>;

/** Reads the failures from an error response, which contains the same fields as a successful one. */
function readFailures(error: unknown): FolderState {
  if (!(error instanceof McServerHttpError) || error.status !== 500) throw error;
  try {
    const { failures, missing = [] }: Partial<SyncConfigResult> = JSON.parse(error.responseBody);
    if (failures) return { failures, missing };
  } catch {
    // The response has no list of failures.
  }
  throw error;
}

/** Updates the folder of a starting server from its record. Returns the parts that could not be updated. */
export async function syncFolder(
  service: McServerConnection,
  server: StoredServer,
  { signal, outsideMs }: { readonly signal: AbortSignal; readonly outsideMs: number },
): Promise<FolderState> {
  const begun = performance.now();
  const body = folderSettings(server, await resolveEffectiveVezorivariveContentEnabled(server, outsideMs));
  const leftMs = Math.max(0, outsideMs - (performance.now() - begun));
  return askService(service, 'POST /sync-config', { body, signal, outsideMs: leftMs }).catch(readFailures);
}

const runsPlugins = ({ serverType }: StoredServer) => serverKindOf(serverType)?.content === 'plugins';

/** The mods or plugins that a server should run. */
const contentOf = (server: StoredServer) =>
  (runsPlugins(server)
    ? server.selectedPlugins
    : server.required_mods?.filter(({ modScope }) => modScope !== 'client')) ?? [];

/** Deletes the jars that only the earlier record lists: the downloads may have brought them back. */
async function deleteRemovedJars(service: McServerConnection, before: StoredServer, now: StoredServer) {
  const listed = contentOf(now).map(({ fileName }) => fileName);
  for (const { fileName = '' } of contentOf(before)) {
    if (listed.includes(fileName) || !isJar(fileName)) continue;
    const body = { fileName };
    const deletion = runsPlugins(now)
      ? askService(service, 'DELETE /plugins', { body })
      : askService(service, 'DELETE /mods', { body });
    await deletion.catch(() => {}); // usually, the jar is already gone
  }
}

/**
 * Like `syncFolder`, for a server that is about to run. The user may change its mods and plugins during the downloads,
 * which follow the list from before. The folder is then updated again.
 */
export async function syncFolderToLatestList(
  service: McServerConnection,
  server: StoredServer,
  { signal, outsideMs }: { readonly signal: AbortSignal; readonly outsideMs: number },
): Promise<FolderState> {
  const begun = performance.now();
  let synced = server;
  for (;;) {
    const leftMs = Math.max(0, outsideMs - (performance.now() - begun));
    const state = await syncFolder(service, synced, { signal, outsideMs: leftMs });
    const listed = await getServerRecord(server.id);
    if (!listed) return state; // a new server is not in the list yet
    const { required_mods, selectedPlugins } = listed;
    const now = { ...server, required_mods, selectedPlugins };
    if (JSON.stringify(contentOf(synced)) === JSON.stringify(contentOf(now))) return state;
    await deleteRemovedJars(service, synced, now);
    synced = now;
  }
}

/** The names of the required mods that the next start could not download. */
export async function findMissingMods(
  service: McServerConnection,
  server: StoredServer,
  signal: AbortSignal,
): Promise<readonly string[]> {
  const body = folderSettings(server, await resolveEffectiveVezorivariveContentEnabled(server));
  const { missing } = await askService(service, 'POST /sync-config/check', { body, signal });
  return missing.map(({ name }) => name);
}

/** Applies changed settings to the folder. Without a control service, the next start applies them. */
export async function syncSettings(server: StoredServer, change: ServerChange): Promise<void> {
  const { serverPath } = server;
  const service = serverPath ? getMcConnectionForDir(serverPath) : null;
  if (!serverPath || !service) return;
  // The service would write into the place where a disconnected drive appears.
  const isThere = await checkServerFolder(server).then(
    () => true,
    () => false,
  );
  if (!isThere) return;
  const isContentChanged = 'vezorivariveContentEnabled' in change;
  const hasContent = isContentChanged && (await resolveEffectiveVezorivariveContentEnabled(server));
  const { vezorivariveContentEnabled, ...settings } = folderSettings(server, hasContent);
  const body = {
    ...settings,
    ...(isContentChanged && { vezorivariveContentEnabled }),
    propsOnly: true,
  };
  await askService(service, 'POST /sync-config', { body });
}

export function trackFailedUpdates(
  { id: serverId, serverType = 'paper' }: StoredServer,
  failures: FolderState['failures'],
): void {
  for (const { step, message } of failures) {
    const error = redactText(message);
    if (step === 'geyser') {
      void analyticsService.track('geyser_update_check_failed', { serverId, serverType, error });
    } else if (step === 'serverJar' && editionOf(serverType) === 'bedrock') {
      void analyticsService.track('bedrock_update_check_failed', { serverId, serverType, error });
    } else if (step === 'serverJar') {
      void analyticsService.track('server_update_check_failed', { serverId, error });
    }
  }
}
