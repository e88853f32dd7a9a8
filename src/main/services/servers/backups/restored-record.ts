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
function versionAfter(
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

/** An archive may come from elsewhere. */
const rowsIn = <Row>(list: readonly Row[] | undefined) =>
  Array.isArray(list) ? list.filter((row) => typeof row === 'object' && row !== null) : undefined;

/** The mods and plugins that a record lists after a restore. Jars that were about to be deleted have come back. */
const contentAfter = ({ content }: RestoredContent): ServerChange => ({
  removedJars: undefined,
  ...(content && {
    required_mods: rowsIn(content.required_mods),
    selectedPlugins: rowsIn(content.selectedPlugins),
  }),
});

/**
 * Lets the record follow what a restore has brought back: the next start puts the game, the mods and the plugins of the
 * record into the folder, and a world loses what they no longer know. Returns what the player has to decide where the game
 * is older than the world.
 */
export async function followRestore(
  server: StoredServer,
  restored: RestoredContent,
): Promise<Failure | undefined> {
  const { id, name, serverPath = '', serverType } = server;
  if (serverType === 'bedrock') return undefined;
  const playedWith = await versionOfWorldIn(serverPath).catch(() => undefined); // there may be no world yet
  let { version = '' } = server;
  if (!restored.isWorldAlone) {
    const change = { ...versionAfter(server, restored, playedWith), ...contentAfter(restored) };
    try {
      await updateServerInList(id, change);
      version = change.version ?? version;
    } catch (error) {
      console.error(`[RESTORE_BACKUP] The record of ${name} is not stored:`, error); // the content is there all the same
    }
  }
  if (!isTooOldFor(playedWith, version)) return undefined;
  return { code: 'restoredWorldIsNewer', values: { server: name, version, playedWith } };
}
