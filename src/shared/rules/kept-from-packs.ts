import { anySpellingOf } from './file-names';
import { isOwnFile } from './own-files';
import { levelNameOf, parseServerPropertiesRobust } from './server-properties';

const SETTINGS = /^(?:config\/.*|server\.properties|eula\.txt|user_jvm_args\.txt|server-icon\.png)$/i;

/** Who may join a server and command it. The game converts the old text files. */
const PLAYER_LISTS =
  /^(?:(?:ops|whitelist|banned-players|banned-ips|usercache|permissions|allowlist)\.json|(?:ops|white-list|banned-players|banned-ips)\.txt)(?:\/|$)/i;

/** Whether a path of a pack is never installed on a server, because the pack's author could take over the server. */
export const isRefusedFromPacks = (path: string): boolean => isOwnFile(path) || PLAYER_LISTS.test(path);

/**
 * Selects the player's own files in a server folder, which packs must not replace: world folders and settings.
 * `properties` is the text of the server's `server.properties`.
 */
export function keptFromPacks(properties: string): (path: string, isFolder: boolean) => boolean {
  const world = anySpellingOf(levelNameOf(parseServerPropertiesRobust(properties)));
  const worlds = [world, `${world}_nether`, `${world}_the_end`];
  return (path, isFolder) => (isFolder ? worlds.includes(anySpellingOf(path)) : SETTINGS.test(path));
}
