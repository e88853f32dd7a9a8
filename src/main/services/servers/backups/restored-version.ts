import { compareGameVersions } from '#shared/rules/game-versions';
import type { Failure } from '#shared/texts/failures';
import type { RestoredContent } from '#shared/types/control/backups';
import type { ServerChange, StoredServer } from '#shared/types/server-record';
import { updateServerInList } from '../list';
import { versionOfWorldIn } from '../worlds';

/** Whether a version is older than the one that played a world last. */
const isTooOldFor = (world: string | undefined, version = ''): world is string =>
  world !== undefined && version !== '' && compareGameVersions(version, world) < 0;

/**
 * What a record says of its game once a backup has brought that back. A program that nobody has noted down is as new as
 * its world, at least.
 */
function changeFor(
  { serverType, version, paperBuild }: StoredServer,
  { program }: RestoredContent,
  playedWith: string | undefined,
): ServerChange {
  if (program && program.serverType === serverType) {
    if (program.version === version) return {};
    return { version: program.version, paperBuild: paperBuild === undefined ? undefined : program.build };
  }
  return isTooOldFor(playedWith, version) ? { version: playedWith, paperBuild: undefined } : {};
}

/**
 * Lets the record follow the version that a restore has brought back: the next start puts the game of the record into the
 * folder, and an older one destroys the world. Returns what the player has to decide where only the world came back.
 */
export async function followRestoredVersion(
  server: StoredServer,
  restored: RestoredContent,
): Promise<Failure | undefined> {
  const { id, name, serverPath = '', serverType, version = '' } = server;
  if (serverType === 'bedrock') return undefined;
  const playedWith = await versionOfWorldIn(serverPath).catch(() => undefined); // there may be no world yet
  const change = restored.isWorldAlone ? {} : changeFor(server, restored, playedWith);
  if (Object.keys(change).length > 0) {
    try {
      await updateServerInList(id, change);
      return undefined;
    } catch (error) {
      console.error(`[RESTORE_BACKUP] The version of ${name} is not stored:`, error); // the content is there all the same
    }
  }
  if (!isTooOldFor(playedWith, version)) return undefined;
  return { code: 'restoredWorldIsNewer', values: { server: name, version, playedWith } };
}
