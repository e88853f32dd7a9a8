import { exists } from '#node/paths';
import { loaderAmong } from '#shared/rules/server-kinds';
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

/** Applies changed settings to the folder. Without a control service, the next start applies them. */
export async function syncSettings(server: StoredServer, change: ServerChange): Promise<void> {
  const { serverPath } = server;
  const service = serverPath ? getMcConnectionForDir(serverPath) : null;
  if (!service || !(await exists(serverPath ?? ''))) return; // the service would create a deleted folder again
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
    } else if (step === 'serverJar' && serverType === 'bedrock') {
      void analyticsService.track('bedrock_update_check_failed', { serverId, serverType, error });
    } else if (step === 'serverJar') {
      void analyticsService.track('server_update_check_failed', { serverId, error });
    }
  }
}
