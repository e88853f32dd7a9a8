import { join } from 'node:path';
import { abortable } from '#node/cancellation';
import { messageOf } from '#node/errors';
import { FailureError, failureOf } from '#node/failure';
import { exists } from '#node/paths';
import { loaderAmong } from '#shared/rules/server-kinds';
import { levelNameOf, parseServerPropertiesRobust } from '#shared/rules/server-properties';
import { formatStage, type OnStage, type Stage, stageOf } from '#shared/texts/stages';
import type { PrepareRequest } from '#shared/types/prepare-request';
import type { StoredServer } from '#shared/types/server-record';
import { withCurseForgeFiles } from '../../content/curseforge';
import { spawnMcServerForDir } from '../../servers/control-service';
import { runMcCreateWithStream } from '../../servers/creation';
import { checkAndFixJavaPath, javasFor } from '../../servers/java';
import { getServerRecord, updateServerInList } from '../../servers/list';
import { readServerProperties } from '../../servers/properties';
import { fetchSharedSettings } from '../shared-settings';
import { findWorldFolder, type LocalWorld, listWorld, markRepaired, missingPrepared } from '../world-files';
import { broadcastMultihostSetupProgress, downloadWorld, fetchCloudWorld } from '../world-transfer';
import type { HostedCopy } from './copy-sync';

/*
 * What belongs to the program of a server is not in the cloud: every computer makes it itself, with the same preparation
 * as for a new server.
 */

/** Other mods and plugins come with each start. */
function packOf({ required_mods = [] }: StoredServer): PrepareRequest {
  const pack = required_mods.find(({ type }) => type === 'modpack');
  const version = pack?.versionId ?? pack?.fileID;
  if (!pack || !version) return {};
  return {
    isModrinth: pack.source === 'modrinth',
    modpackProjectId: pack.projectId,
    modpackVersionId: version,
    modpackVersionName: pack.versionNumber,
    modpackName: pack.name,
  };
}

/** Makes the files of the server's program. A world that is there stays. */
async function prepare(server: StoredServer, onStage: OnStage, signal: AbortSignal): Promise<void> {
  const { id, serverPath = '', serverType } = server;
  const isBedrock = serverType === 'bedrock';
  const java = isBedrock
    ? { ok: true, javaPath: 'java' }
    : await checkAndFixJavaPath(server.javaPath ?? 'java', id, {
        onStage,
        signal,
        fitting: await javasFor(server),
      });
  if (!java.ok) throw new FailureError('javaNotFound', { path: java.javaPath });
  const worldName = levelNameOf(parseServerPropertiesRobust(await readServerProperties(serverPath)));
  const worldPath = await findWorldFolder(serverPath, worldName, isBedrock);
  const request: PrepareRequest = {
    serverType,
    minecraftVersion: server.version,
    loaderType: loaderAmong(server.loaderType, serverType),
    loaderVersion: server.loaderVersion,
    installerVersion: server.installerVersion,
    selectedPaperBuild: server.paperBuild,
    javaPath: java.javaPath,
    skipServerProperties: true,
    worldName,
    ...(worldPath && { isImportedWorld: true, worldPath }),
    ...packOf(server),
  };
  // A service that waits while the user fetches files would end itself.
  const fill = async (ready: PrepareRequest) => {
    const service = await spawnMcServerForDir(serverPath, java.javaPath);
    await runMcCreateWithStream({ ...service, serverPath }, ready, onStage, signal);
  };
  await withCurseForgeFiles(request, fill, onStage, signal);
}

async function recordOf(serverId: string): Promise<StoredServer> {
  const server = await getServerRecord(serverId);
  if (!server) throw new FailureError('serverNotFound', { serverId });
  return server;
}

/** Another version, or another loader, that somebody has chosen since: its files are missing here. */
export async function completeCopy(copy: HostedCopy, signal: AbortSignal): Promise<void> {
  const before = await listWorld(copy.folder, copy.isShared, { signal });
  const missing = missingPrepared(before, await fetchCloudWorld(copy.cloudServerId));
  if (missing.length > 0) await prepareAround(copy, before, () => {}, signal);
}

/** For a folder that holds a version of the world already. */
async function prepareAround(
  { serverId, folder, isShared }: HostedCopy,
  before: LocalWorld,
  onStage: OnStage,
  signal: AbortSignal,
): Promise<void> {
  await prepare(await recordOf(serverId), onStage, signal);
  await markRepaired(before, await listWorld(folder, isShared, { signal }));
}

/**
 * Its group was left, or has ended, before the server was started here for the first time. What came to this computer all
 * the same, such as a restored backup, can be played.
 */
export async function prepareAlone(
  server: StoredServer,
  onStage: OnStage,
  signal: AbortSignal,
): Promise<void> {
  const { id, serverPath = '', serverType } = server;
  const isBedrock = serverType === 'bedrock';
  const worldName = levelNameOf(parseServerPropertiesRobust(await readServerProperties(serverPath)));
  if (!(await findWorldFolder(serverPath, worldName, isBedrock)))
    throw new FailureError('sharedNeverFetched');
  onStage(stageOf('preparingShared'));
  await prepare(server, onStage, signal);
  await updateServerInList(id, { multihostSetupPending: false });
}

/** Brings a world to this computer that was never here. `onStage` hears what is being done, as the window does. */
export const setUpCopy =
  (onStage: OnStage = () => {}) =>
  async (copy: HostedCopy, signal: AbortSignal): Promise<void> => {
    const { serverId, cloudServerId, folder, note } = copy;
    const of = { supabaseServerId: cloudServerId, localServerId: serverId };
    const tell = (stage: Stage) => {
      onStage(stage);
      void broadcastMultihostSetupProgress({ ...of, stage, statusMessage: formatStage(stage) }).catch(
        () => {},
      );
    };
    try {
      tell(stageOf('loadingCloudSettings'));
      await abortable(fetchSharedSettings(serverId), signal);
      if (!(await exists(join(folder, 'server.properties')))) throw new FailureError('hostSettingsMissing');
      // A set-up that was cut short, or a restored backup, may have brought a version of the world already.
      const isFirst = (await note.read()).version === undefined;
      if (isFirst) {
        tell(stageOf('preparingShared'));
        await prepare(await recordOf(serverId), tell, signal);
      }
      tell(stageOf('downloadingShared'));
      await downloadWorld(copy, {
        signal,
        isFirst,
        ownEvents: 'allButProgress',
        confirm: async () => {},
      });
      if (!isFirst) {
        tell(stageOf('preparingShared'));
        await prepareAround(copy, await listWorld(folder, copy.isShared, { signal }), tell, signal);
      }
      tell(stageOf('finalizingShared'));
      await updateServerInList(serverId, { multihostSetupPending: false });
      await broadcastMultihostSetupProgress({ ...of, phase: 'complete', statusMessage: 'Setup complete' });
    } catch (error) {
      const end = signal.aborted
        ? ({ phase: 'cancelled', statusMessage: 'Setup cancelled' } as const)
        : ({ phase: 'failed', statusMessage: 'Setup failed', ...problemOf(error) } as const);
      await broadcastMultihostSetupProgress({ ...of, ...end }).catch(() => {});
      throw error;
    }
  };

const problemOf = (error: unknown) => ({ error: messageOf(error), failure: failureOf(error) });
