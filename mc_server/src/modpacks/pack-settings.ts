import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { readGameText, readServerPropertiesIn } from '#node/game-text';
import { exists } from '#node/paths';
import { safeWorldFolderName } from '#node/world-folder-name';
import { isLauncherScript } from '#shared/rules/launch-files';
import { levelNameOf, parseServerPropertiesRobust } from '#shared/rules/server-properties';

/** The fixed text that a line of a script writes to `server.properties`, if any. */
function textWrittenBy(line: string): readonly string[] {
  const target = />[ \t]*["']?server\.properties\b/i.exec(line);
  const command = line.slice(0, target?.index).replace(/>$/, '').trim();
  if (!target || !/^(?:echo|printf)[ \t][^$%`]*$/i.test(command)) return [];
  const text = command.slice(command.search(/[ \t]/)).trim();
  return [text.replace(/^(["'])(.*)\1$/, '$2')];
}

/**
 * The text of the pack's `server.properties`. Some start scripts write this file only if it is missing. A new server
 * already has one, so the text is read from the script.
 */
export async function readPackProperties(pack: string): Promise<string> {
  const own = await readServerPropertiesIn(pack);
  if (own !== '') return own;
  for (const name of (await readdir(pack)).filter(isLauncherScript).sort()) {
    const script = await readGameText(join(pack, name));
    const written = script.split(/[\r\n]+/).flatMap(textWrittenBy);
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
