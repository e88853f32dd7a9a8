import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { RESTORED_CONTENT } from '#node/backup-files';
import { replaceFile } from '#node/safe-file';
import { compareGameVersions } from '#shared/rules/game-versions';
import { editionOf, loaderAmong } from '#shared/rules/server-kinds';
import type { Failure } from '#shared/texts/failures';
import type { RestoredContent } from '#shared/types/control/backups';
import type { ServerChange, StoredServer } from '#shared/types/server-record';
import { hasContentMod } from '../content-mod';
import { markRestored, updateServerInList } from '../list';
import { versionOfWorldIn } from '../worlds';

/** Whether a game version is older than the one that last saved the world. */
const isTooOldFor = (world: string | undefined, version = ''): world is string =>
  world !== undefined && version !== '' && compareGameVersions(version, world) < 0;

/**
 * The version fields of the record after a restore. If the backup does not name its version, the version of the world
 * is used.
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

const isText = (value: unknown): boolean => typeof value === 'string' && /^[\w.+-]+$/.test(value);

/** The loader of the restored mods and its game, which an update of the modpack may have replaced since the backup. */
function loaderAfter({ serverType }: StoredServer, { content = {} }: RestoredContent): ServerChange {
  const { version, loaderVersion } = content;
  const loader = loaderAmong(content.serverType);
  if (!loader || !loaderAmong(serverType) || !isText(version)) return {};
  return {
    serverType: loader,
    loaderType: content.loaderType && loader,
    loaderVersion: isText(loaderVersion) ? loaderVersion : undefined,
    version,
  };
}

/** Drops invalid rows, because the archive may come from another computer. */
const rowsIn = <Row>(list: readonly Row[] | undefined) =>
  Array.isArray(list) ? list.filter((row) => typeof row === 'object' && row !== null) : undefined;

/** The mods and plugins of the record after a restore. Clears the pending changes, because the jars were restored. */
async function contentAfter(server: StoredServer, { content }: RestoredContent): Promise<ServerChange> {
  const { vezorivariveContentEnabled = server.vezorivariveContentEnabled } = content ?? {};
  return {
    removedJars: undefined,
    pendingSwitches: undefined,
    ...(content && {
      required_mods: rowsIn(content.required_mods),
      selectedPlugins: rowsIn(content.selectedPlugins),
    }),
    // The restored world has blocks of a restored content mod, and would lose them without it.
    vezorivariveContentEnabled:
      vezorivariveContentEnabled === true || (await hasContentMod(server.serverPath ?? '')),
  };
}

/**
 * Updates the record to the restored content. Otherwise the next start would install the newer game, mods and plugins
 * of the old record, and the world could lose blocks. Returns a question for the user if the game is older than the
 * world. Without `canAsk`, the question remains for the next caller.
 */
export async function followRestore(
  server: StoredServer,
  restored: RestoredContent,
  { canAsk }: { readonly canAsk: boolean },
): Promise<Failure | undefined> {
  const question =
    editionOf(server.serverType) === 'bedrock' ? undefined : await updateRecord(server, restored);
  if (restored.restoreId) await markRestored(server.id, restored.restoreId);
  const note = join(server.serverPath ?? '', RESTORED_CONTENT);
  if (canAsk || !question) {
    await rm(note, { force: true });
  } else {
    // The record is up to date, and the next caller must not undo the user's later changes.
    const onlyQuestion: RestoredContent = { isWorldAlone: true };
    await replaceFile(note, JSON.stringify(onlyQuestion));
  }
  return question;
}

/** Whether a game version is older than the one that last saved the server's world. */
export async function isTooOldForWorldOf(server: StoredServer, version: string): Promise<boolean> {
  return isTooOldFor(await versionOfWorldIn(server.serverPath ?? '').catch(() => undefined), version);
}

/** Changes the server to the version of its world if the game is older, because it would damage the world. */
export async function followWorldVersion(server: StoredServer): Promise<void> {
  if (editionOf(server.serverType) === 'bedrock') return;
  const playedWith = await versionOfWorldIn(server.serverPath ?? '').catch(() => undefined);
  const change = versionAfter(server, {}, playedWith);
  if (change.version) await updateServerInList(server.id, { ...change, playedVersion: undefined });
}

async function updateRecord(server: StoredServer, restored: RestoredContent): Promise<Failure | undefined> {
  const { id, name, serverPath = '' } = server;
  const playedWith = await versionOfWorldIn(serverPath).catch(() => undefined); // the backup may contain no world
  let { version = '' } = server;
  if (!restored.isWorldAlone) {
    const change = {
      ...versionAfter(server, restored, playedWith),
      ...loaderAfter(server, restored),
      ...(await contentAfter(server, restored)),
      playedVersion: undefined, // the folder may contain another program now
    };
    await updateServerInList(id, change);
    version = change.version ?? version;
  }
  if (!isTooOldFor(playedWith, version)) return undefined;
  return { code: 'restoredWorldIsNewer', values: { server: name, version, playedWith } };
}
