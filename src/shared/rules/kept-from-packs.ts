import { normalSpellingOf } from './file-names';
import { isOwnFile } from './own-files';
import { levelNameOf, parseServerPropertiesRobust } from './server-properties';

const SETTINGS = /^(?:config\/.*|server\.properties|eula\.txt|user_jvm_args\.txt|server-icon\.png)$/i;

/** Whether a path contains settings, which the user may have changed. */
export const isSettingOfServer = (path: string): boolean => SETTINGS.test(path);

/** Who may join a server and command it. The game converts the old text files. */
const PLAYER_LISTS =
  /^(?:(?:ops|whitelist|banned-players|banned-ips|usercache|permissions|allowlist)\.json|(?:ops|white-list|banned-players|banned-ips)\.txt)(?:\/|$)/i;

/** Whether a path of a pack is never installed on a server, because the pack's author could take over the server. */
export const isRefusedFromPacks = (path: string): boolean => isOwnFile(path) || PLAYER_LISTS.test(path);

/** Returns whether a folder contains a `level.dat`. */
type HasLevel = (folder: string) => boolean;

/** Whether a folder is a world, or the nether or end beside one. */
export const isWorldFolder = (folder: string, hasLevel: HasLevel): boolean =>
  hasLevel(folder) || hasLevel(folder.replace(/_(?:nether|the_end)$/i, ''));

/**
 * Selects the player's own files in a server folder, which packs must not replace: world folders and settings.
 * `properties` is the text of the server's `server.properties`.
 */
export function keptFromPacks(
  properties: string,
  hasLevel: HasLevel,
): (path: string, isFolder: boolean) => boolean {
  const played = normalSpellingOf(levelNameOf(parseServerPropertiesRobust(properties)));
  const isWorld = (folder: string) => normalSpellingOf(folder) === played || hasLevel(folder);
  return (path, isFolder) => (isFolder ? isWorldFolder(path, isWorld) : isSettingOfServer(path));
}
