import { join } from 'node:path';
import { abortable } from '#node/cancellation';
import { messageOf } from '#node/errors';
import { FailureError, failureOf } from '#node/failure';
import { checkFolderExists, folderState } from '#node/folders/folder-state';
import { hasOtherLoader } from '#node/installed-loader';
import { exists, makeFolder } from '#node/paths';
import { safeWorldFolderName } from '#node/world-folder-name';
import { keyOf, packVersionOf, serverPackOf } from '#shared/rules/installed-content';
import { editionOf, loaderAmong } from '#shared/rules/server-kinds';
import { levelNameOf, parseServerPropertiesRobust } from '#shared/rules/server-properties';
import { formatStage, type OnStage, type Stage, stageOf } from '#shared/texts/stages';
import type { PrepareRequest } from '#shared/types/prepare-request';
import type { StoredServer } from '#shared/types/server-record';
import { withCurseForgeFiles } from '../../content/curseforge';
import { spawnMcServerForDir } from '../../servers/control-service';
import { runMcCreateWithStream } from '../../servers/creation';
import { checkAndFixJavaPath, javasFor, missingJava } from '../../servers/java';
import { getServerRecord, updateServerInList } from '../../servers/list';
import { readServerProperties } from '../../servers/properties';
import { followWorldVersion } from '../../servers/running';
import { fetchSupabaseWithCache } from '../mirror';
import { fetchSharedSettings, receivedWorldName } from '../shared-settings';
import {
  type CloudWorld,
  findWorldFolder,
  isLevel,
  type LocalWorld,
  listWorld,
  mainLevelsOf,
  markPreparedAgain,
  missingPreparedFiles,
  noteMadeFiles,
} from '../world-files';
import { broadcastMultihostSetupProgress, downloadWorld, fetchCloudWorld } from '../world-transfer';
import type { HostedCopy } from './copy-sync';
import type { Choice } from './version-comparison';

/*
 * The cloud does not store the files of the server program. Each computer creates them with the same preparation as
 * for a new server.
 */

/** Only the modpack is needed here: single mods and plugins are downloaded at each start. */
function packOf({ required_mods }: StoredServer): PrepareRequest {
  const pack = serverPackOf(required_mods);
  const version = pack && packVersionOf(pack);
  if (!version) return {};
  return {
    isModrinth: keyOf(pack).source === 'modrinth',
    modpackProjectId: pack.projectId,
    modpackVersionId: version,
    modpackVersionName: pack.versionNumber,
    modpackName: pack.name,
  };
}

/** Creates the files of the server program. Worlds in the folder are kept. */
async function prepare(server: StoredServer, onStage: OnStage, signal: AbortSignal): Promise<void> {
  const { id, serverPath = '', serverType } = server;
  const isBedrock = editionOf(serverType) === 'bedrock';
  const java = isBedrock
    ? { ok: true, javaPath: 'java' }
    : await checkAndFixJavaPath(server.javaPath ?? 'java', id, {
        onStage,
        signal,
        fitting: await javasFor(server),
      });
  if (!java.ok) throw await missingJava(server.name, java.javaPath);
  const properties = parseServerPropertiesRobust(await readServerProperties(serverPath), serverType);
  const worldName = levelNameOf(properties);
  const worldPath = await findWorldFolder(serverPath, worldName, isBedrock);
  // The service deletes or copies the folder of a world that is named but not in its usual place.
  const isInUsualPlace = worldPath !== undefined && worldName === safeWorldFolderName(worldName);
  const request: PrepareRequest = {
    serverType,
    minecraftVersion: server.version,
    loaderType: loaderAmong(server.loaderType, serverType),
    loaderVersion: server.loaderVersion,
    installerVersion: server.installerVersion,
    selectedPaperBuild: server.paperBuild,
    javaPath: java.javaPath,
    skipServerProperties: true,
    ...(isInUsualPlace && { isImportedWorld: true, worldPath, worldName }),
    ...packOf(server),
  };
  // The service is started last, because it would exit while the user downloads files by hand.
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

/** Reads the rows of a server, because live changes can arrive later than the files of the same update. */
export async function fetchNewestRecord({ serverId, cloudServerId }: HostedCopy): Promise<void> {
  const filters = [{ column: 'id', operator: 'eq', value: cloudServerId }] as const;
  for (const table of ['servers', 'multihost_servers']) {
    await fetchSupabaseWithCache({ query: { table, filters } });
  }
  await fetchSharedSettings(serverId);
}

/**
 * Installs the loader of the server's record if the folder has another one, because a member has updated the modpack. Start
 * scripts need it too: some note in a shared file that they have installed it.
 */
export async function followLoader(copy: HostedCopy, onStage: OnStage, signal: AbortSignal): Promise<void> {
  const { required_mods, ...server } = await recordOf(copy.serverId);
  const loader = loaderAmong(server.serverType);
  if (!loader || !(await hasOtherLoader(copy.folder, loader, server))) return;
  const before = await listWorld(copy.folder, copy.isSharedFile, { signal });
  const cloud = await fetchCloudWorld(copy.cloudServerId);
  await prepare(server, onStage, signal); // without the modpack, whose files the members share
  await markPreparedAgain(before, await listWorld(copy.folder, copy.isSharedFile, { signal }), cloud);
}

/** Creates missing program files after another member has changed the version or the loader. */
export async function completeCopy(copy: HostedCopy, signal: AbortSignal): Promise<void> {
  await followWorldVersion(await recordOf(copy.serverId)); // the last host may have used a newer game
  const before = await listWorld(copy.folder, copy.isSharedFile, { signal });
  const cloud = await fetchCloudWorld(copy.cloudServerId);
  const missing = missingPreparedFiles(before, cloud);
  if (missing.length > 0) await prepareAround(copy, { before, cloud }, () => {}, signal);
}

/**
 * Throws when another member has renamed the world in the settings but has not uploaded it under this name: the game would
 * create an empty one. This computer's user may choose any name, or delete the world for a new one.
 */
export async function checkWorldName(
  { serverId, folder, note }: HostedCopy,
  choice: Choice | undefined,
): Promise<void> {
  const { serverType } = await recordOf(serverId);
  const world = levelNameOf(parseServerPropertiesRobust(await readServerProperties(folder), serverType));
  if ((await receivedWorldName(serverId)) !== world) return;
  const levels = Object.keys((await note.read()).files ?? {}).filter(isLevel);
  const isDeleted = choice === 'local' && mainLevelsOf(world).some((path) => levels.includes(path));
  if (levels.length === 0 || isDeleted) return;
  if (await findWorldFolder(folder, world, editionOf(serverType) === 'bedrock')) return;
  throw new FailureError('sharedWorldRenamed', { world });
}

/** Prepares a folder that already contains the world. */
async function prepareAround(
  { serverId, folder, isSharedFile }: HostedCopy,
  { before, cloud }: { readonly before: LocalWorld; readonly cloud: CloudWorld },
  onStage: OnStage,
  signal: AbortSignal,
): Promise<void> {
  await prepare(await recordOf(serverId), onStage, signal);
  await markPreparedAgain(before, await listWorld(folder, isSharedFile, { signal }), cloud);
}

/** Prepares a folder that has no world yet. The user may have put other files there. */
async function prepareFirst(
  { serverId, folder, isSharedFile, note }: HostedCopy,
  onStage: OnStage,
  signal: AbortSignal,
): Promise<void> {
  const before = await listWorld(folder, isSharedFile, { signal });
  try {
    await prepare(await recordOf(serverId), onStage, signal);
  } finally {
    await noteMadeFiles(note, before, await listWorld(folder, isSharedFile));
  }
}

/**
 * Prepares a server that is no longer shared, and was never started on this computer. Its folder must already contain
 * a world, for example from a restored backup.
 */
export async function prepareAlone(
  server: StoredServer,
  onStage: OnStage,
  signal: AbortSignal,
): Promise<void> {
  const { id, serverPath = '', serverType } = server;
  const isBedrock = editionOf(serverType) === 'bedrock';
  const properties = parseServerPropertiesRobust(await readServerProperties(serverPath), serverType);
  const worldName = levelNameOf(properties);
  if (!(await findWorldFolder(serverPath, worldName, isBedrock)))
    throw new FailureError('sharedNeverFetched');
  onStage(stageOf('preparingShared'));
  await prepare(server, onStage, signal);
  await updateServerInList(id, { multihostSetupPending: false });
}

/** Sets up a shared world that was never on this computer. `onStage` receives the same progress as the window. */
export const setUpCopy =
  (onStage: OnStage = () => {}) =>
  async (copy: HostedCopy, signal: AbortSignal): Promise<void> => {
    const { serverId, cloudServerId, folder, note } = copy;
    const ids = { supabaseServerId: cloudServerId, localServerId: serverId };
    const tell = (stage: Stage) => {
      onStage(stage);
      void broadcastMultihostSetupProgress({ ...ids, stage, statusMessage: formatStage(stage) }).catch(
        () => {},
      );
    };
    try {
      tell(stageOf('loadingCloudSettings'));
      if ((await folderState(folder)) === 'deleted') await makeFolder(folder, { evenReserved: true });
      await checkFolderExists(folder);
      await abortable(fetchSharedSettings(serverId), signal);
      if (!(await exists(join(folder, 'server.properties')))) throw new FailureError('hostSettingsMissing');
      // An interrupted setup or a restored backup may already have downloaded the world.
      const hasNoWorldYet = (await note.read()).version === undefined;
      if (hasNoWorldYet) {
        tell(stageOf('preparingShared'));
        await prepareFirst(copy, tell, signal);
      }
      tell(stageOf('downloadingShared'));
      await downloadWorld(copy, {
        signal,
        ownEvents: 'allButProgress',
        confirm: async () => {}, // the user has not played here yet, and other files in the world are set aside
      });
      await followWorldVersion(await recordOf(serverId));
      if (!hasNoWorldYet) {
        tell(stageOf('preparingShared'));
        const before = await listWorld(folder, copy.isSharedFile, { signal });
        await prepareAround(copy, { before, cloud: await fetchCloudWorld(cloudServerId) }, tell, signal);
      }
      tell(stageOf('finalizingShared'));
      await updateServerInList(serverId, { multihostSetupPending: false });
      await broadcastMultihostSetupProgress({ ...ids, phase: 'complete', statusMessage: 'Setup complete' });
    } catch (error) {
      const end = signal.aborted
        ? ({ phase: 'cancelled', statusMessage: 'Setup cancelled' } as const)
        : ({ phase: 'failed', statusMessage: 'Setup failed', ...problemOf(error) } as const);
      await broadcastMultihostSetupProgress({ ...ids, ...end }).catch(() => {});
      throw error;
    }
  };

const problemOf = (error: unknown) => ({ error: messageOf(error), failure: failureOf(error) });
