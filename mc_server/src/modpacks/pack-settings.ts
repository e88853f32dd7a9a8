import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { readGameText, readServerPropertiesIn } from '#node/game-text';
import { exists } from '#node/paths';
import { safeWorldFolderName } from '#node/world-folder-name';
import { levelNameOf, parseServerPropertiesRobust } from '#shared/rules/server-properties';
import { isLauncherScript } from '../loaders';

/** Matches a script's command that writes fixed text to `server.properties`. */
const WRITES_PROPERTIES =
  /^[ \t]*(?:echo|printf)[ \t]+(["']?)([^$%`\r\n]*?)\1[ \t]*>{1,2}[ \t]*["']?server\.properties\b/gim;

/**
 * The text of the pack's `server.properties`. Some start scripts write this file only if it is missing. A new server
 * already has one, so the text is read from the script.
 */
export async function readPackProperties(pack: string): Promise<string> {
  const own = await readServerPropertiesIn(pack);
  if (own !== '') return own;
  for (const name of (await readdir(pack)).filter(isLauncherScript).sort()) {
    const script = await readGameText(join(pack, name));
    const written = [...script.matchAll(WRITES_PROPERTIES)].map(([, , text = '']) => text);
    if (written.length > 0) return written.join('\n').replaceAll('\\n', '\n');
  }
  return '';
}

/** The folder of the world that the pack contains and names in its properties. */
export async function findPackWorld(pack: string, properties: string): Promise<string | undefined> {
  const name = levelNameOf(parseServerPropertiesRobust(properties));
  const isWorld = name === safeWorldFolderName(name) && (await exists(join(pack, name, 'level.dat')));
  return isWorld ? name : undefined;
}
