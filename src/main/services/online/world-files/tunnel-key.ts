import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { replaceFile } from '#node/safe-file';
import { lookAt } from './local-world';
import type { WorldNoteFile } from './note';
import { stamp } from './stamp';

/*
 * The settings of Geyser travel with a world, and the key of the tunnel in them stays on its computer: a member who had the
 * key of another one would draw their Bedrock players away.
 */

const PLACES = ['plugins/Geyser-Spigot', 'config/Geyser-Fabric', 'config/Geyser-NeoForge'].map(
  (folder) => `${folder}/config.yml`,
);
export const holdsTunnelKey = (path: string): boolean => PLACES.includes(path);

const KEY = /(\btoken["']?[ \t]*:[ \t]*)("[^"\n]*"|'[^'\n]*'|[^\s,}#]+)/;

/** Every other byte stays as it is. */
export const withoutTunnelKey = (settings: Buffer): Buffer =>
  Buffer.from(settings.toString('latin1').replace(new RegExp(KEY, 'g'), "$1''"), 'latin1');

/** Gives settings that come from others the key of this computer, if there is one, in the place of theirs. */
export async function keepOwnKey(own: string, incoming: string): Promise<void> {
  const key = KEY.exec(await readFile(own, 'latin1').catch(() => ''))?.[2] ?? "''";
  const settings = withoutTunnelKey(await readFile(incoming)).toString('latin1');
  await writeFile(
    incoming,
    settings.replace(KEY, (_line, name: string) => name + key),
    'latin1',
  );
}

/** Takes keys out of a copy, once, that have come from the owner of the world while they still travelled. */
export async function dropForeignKeys(folder: string, note: WorldNoteFile): Promise<void> {
  if ((await note.read()).hasOwnKeys) return;
  for (const path of PLACES) {
    const found = await lookAt(folder, path);
    if (!found) continue;
    const place = join(folder, path);
    const settings = await readFile(place);
    const cleaned = withoutTunnelKey(settings);
    if (cleaned.equals(settings)) continue;
    await replaceFile(place, cleaned);
    await stamp(place, found.ms);
  }
  await note.update((stored) => ({ ...stored, hasOwnKeys: true }));
}
