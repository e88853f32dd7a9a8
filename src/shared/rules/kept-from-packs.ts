import { anySpellingOf } from './file-names';
import { levelNameOf, parseServerPropertiesRobust } from './server-properties';

const SETTINGS =
  /^(?:config\/.*|server\.properties|eula\.txt|user_jvm_args\.txt|server-icon\.png|(?:whitelist|ops|banned-players|banned-ips|usercache)\.json)$/i;

/**
 * Selects the player's own files in a server folder, which packs must not replace: world folders and settings.
 * `properties` is the text of the server's `server.properties`.
 */
export function keptFromPacks(properties: string): (path: string, isFolder: boolean) => boolean {
  const world = anySpellingOf(levelNameOf(parseServerPropertiesRobust(properties)));
  const worlds = [world, `${world}_nether`, `${world}_the_end`];
  return (path, isFolder) => (isFolder ? worlds.includes(anySpellingOf(path)) : SETTINGS.test(path));
}
