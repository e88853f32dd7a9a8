import { readContentRecord } from '#node/content-record';
import { FailureError, withServiceName } from '#node/failure';
import { withoutWaitingForNetwork } from '#node/retry';
import { SingleFlight } from '#node/single-flight';
import { serverKindOf } from '#shared/rules/server-kinds';
import type { ServerRecord } from '#shared/types/server-record';
import { askService, getOrSpawnMcConnectionForServerId } from '../control-service';
import {
  checkFolderTakesChanges,
  getServerRecord,
  isBackupUnderWay,
  updateServerInList,
  withIdleFolderLock,
} from '../list';
import { fetchPaperBuilds } from '../versions';
import { isServerActive, withServerStopped } from './servers';

async function newestBuildOf(version: string): Promise<number> {
  const fetched = withoutWaitingForNetwork(() => fetchPaperBuilds(version));
  const [newest] = await fetched.catch((error) => {
    throw withServiceName('Paper', error);
  });
  if (!newest) throw new Error(`No Paper builds found for version ${version}`);
  return newest.build;
}

/** Whether a build is in the folder. One that was chosen in the settings arrives only at the next start. */
async function hasBuild({ serverPath = '', version }: ServerRecord, build: number): Promise<boolean> {
  const jar = (await readContentRecord(serverPath)).jars.find(({ path }) => path === 'server.jar');
  return !jar || (jar.gameVersion === version?.trim() && jar.versionId === String(build));
}

const updates = new SingleFlight<string, PaperUpdate>();

type PaperUpdate = {
  readonly success: true;
  readonly newBuild: number;
  readonly alreadyLatest: boolean;
};

/**
 * Updates a Paper server to the newest build of its version. An active server is stopped only when the build is
 * downloaded, and starts again by itself. Throws if the jar cannot be replaced, and then keeps both jar and record.
 */
export const updatePaperBuildToLatest = (serverId: string): Promise<PaperUpdate> =>
  updates.run(serverId, () => updatePaper(serverId));

async function updatePaper(serverId: string): Promise<PaperUpdate> {
  const server = await getServerRecord(serverId);
  if (!server) throw new FailureError('serverNotFound', { serverId });
  if (!serverKindOf(server.serverType)?.hasBuilds) throw new Error('Server is not a Paper server');
  const version = server.version?.trim();
  if (!version) throw new Error('Paper version not set for server');
  const newBuild = await newestBuildOf(version);
  if (server.paperBuild === newBuild && (await hasBuild(server, newBuild))) {
    return { success: true, newBuild, alreadyLatest: true };
  }

  await checkFolderTakesChanges(server);
  const build = { version, paperBuild: newBuild };
  await askService(await getOrSpawnMcConnectionForServerId(serverId), 'POST /update/fetch', { body: build });
  if (isBackupUnderWay(serverId)) throw new FailureError('serverBeingBackedUp', { server: server.name });
  await withServerStopped(serverId, () =>
    withIdleFolderLock(server, { isServerActive }, async () => {
      const service = await getOrSpawnMcConnectionForServerId(serverId);
      await askService(service, 'POST /update', { body: { serverType: 'paper', ...build } });
      // The user may have chosen another version during the download.
      await updateServerInList(serverId, (now) =>
        now.version?.trim() === version ? { paperBuild: newBuild } : {},
      );
    }),
  );
  console.log(`[Paper] Server ${serverId} was updated to build ${newBuild}`);
  return { success: true, newBuild, alreadyLatest: false };
}
