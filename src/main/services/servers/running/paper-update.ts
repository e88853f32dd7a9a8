import { FailureError, withServiceName } from '#node/failure';
import { withoutWaitingForNetwork } from '#node/retry';
import { askService, getOrSpawnMcConnectionForServerId } from '../control-service';
import { checkFolderTakesChanges, getServerRecord, updateServerInList, withIdleFolderLock } from '../list';
import { fetchPaperBuilds } from '../versions';
import { isServerActive } from './servers';

async function newestBuildOf(version: string): Promise<number> {
  const fetched = withoutWaitingForNetwork(() => fetchPaperBuilds(version));
  const [newest] = await fetched.catch((error) => {
    throw withServiceName('Paper', error);
  });
  if (!newest) throw new Error(`No Paper builds found for version ${version}`);
  return newest.build;
}

/**
 * Updates a Paper server to the newest build of its version. Throws if the jar cannot be replaced, and then keeps both
 * jar and record.
 */
export async function updatePaperBuildToLatest(serverId: string) {
  const server = await getServerRecord(serverId);
  if (!server) throw new FailureError('serverNotFound', { serverId });
  if (server.serverType !== 'paper') throw new Error('Server is not a Paper server');
  const version = server.version?.trim();
  if (!version) throw new Error('Paper version not set for server');
  const newBuild = await newestBuildOf(version);
  if (server.paperBuild === newBuild) return { success: true, newBuild, alreadyLatest: true } as const;

  await checkFolderTakesChanges(server);
  await withIdleFolderLock(server, { isServerActive }, async () => {
    const service = await getOrSpawnMcConnectionForServerId(serverId);
    const program = { serverType: 'paper', version, paperBuild: newBuild };
    await askService(service, 'POST /update', { body: program });
    await updateServerInList(serverId, { paperBuild: newBuild });
  });
  console.log(`[Paper] Server ${serverId} was updated to build ${newBuild}`);
  return { success: true, newBuild, alreadyLatest: false } as const;
}
