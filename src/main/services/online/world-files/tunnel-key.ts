import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { replaceFile } from '#node/safe-file';
import { stamp } from './file-times';
import { statLocalFile } from './local-world';
import type { WorldNoteFile } from './world-note';

/*
 * Members share the Geyser settings of a world, but not the tunnel key in them: with the same key, one member's computer
 * would receive the Bedrock players of another.
 */

const CONFIG_PATHS = ['plugins/Geyser-Spigot', 'config/Geyser-Fabric', 'config/Geyser-NeoForge'].map(
  (folder) => `${folder}/config.yml`,
);
export const holdsTunnelKey = (path: string): boolean => CONFIG_PATHS.includes(path);

const TOKEN_PATTERN = /(\btoken["']?[ \t]*:[ \t]*)("[^"\n]*"|'[^'\n]*'|[^\s,}#]+)/;

/** All other bytes stay unchanged, whatever the encoding. */
export const withoutTunnelKey = (settings: Buffer): Buffer =>
  Buffer.from(settings.toString('latin1').replace(new RegExp(TOKEN_PATTERN, 'g'), "$1''"), 'latin1');

/** Replaces the tunnel key in downloaded settings with the key of this computer, if there is one. */
export async function insertOwnTunnelKey(own: string, incoming: string): Promise<void> {
  const key = TOKEN_PATTERN.exec(await readFile(own, 'latin1').catch(() => ''))?.[2] ?? "''";
  const settings = withoutTunnelKey(await readFile(incoming)).toString('latin1');
  await writeFile(
    incoming,
    settings.replace(TOKEN_PATTERN, (_line, name: string) => name + key),
    'latin1',
  );
}

/** Removes tunnel keys that older versions of the application downloaded with the world. Runs once for each copy. */
export async function removeForeignTunnelKeys(folder: string, note: WorldNoteFile): Promise<void> {
  if ((await note.read()).hasOwnKeys) return;
  for (const path of CONFIG_PATHS) {
    const localFile = await statLocalFile(folder, path);
    if (!localFile) continue;
    const place = join(folder, path);
    const settings = await readFile(place);
    const cleaned = withoutTunnelKey(settings);
    if (cleaned.equals(settings)) continue;
    await replaceFile(place, cleaned);
    await stamp(place, localFile.ms);
  }
  await note.update((stored) => ({ ...stored, hasOwnKeys: true }));
}
