import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { exists } from '#node/places';
import { isVezorivariveContentSupported } from '#shared/rules/companion-content';
import type { StoredServer } from '#shared/types/server-record';
import { fetchModSupportedVersionRows } from '../versions';

/** Where the control service puts the mod. */
const PLACES = ['mods', 'plugins'].map((folder) => join(folder, 'vezorivarive-content-mod.jar'));

async function hasContentMod(serverPath: string): Promise<boolean> {
  const found = await Promise.all(PLACES.map((path) => exists(join(serverPath, path))));
  return found.includes(true);
}

/** The rest of a slow answer is there for the next start. */
const MOST_MS = 1000;

async function knownSupport(msLeft: number) {
  const late = sleep(Math.min(MOST_MS, msLeft), { rows: [], isPublished: true }, { ref: false });
  return Promise.race([fetchModSupportedVersionRows(), late]);
}

/**
 * Whether a server runs the companion content: its user wants it, and there is some for its type and version. Where it
 * is installed already it stays until the user switches it off: a world that is loaded without it loses its blocks.
 */
export async function resolveEffectiveVezorivariveContentEnabled(
  { vezorivariveContentEnabled, serverType, version, serverPath = '' }: StoredServer,
  msLeft = MOST_MS,
): Promise<boolean> {
  if (vezorivariveContentEnabled !== true) return false;
  if (await hasContentMod(serverPath)) return true;
  const { rows, isPublished } = await knownSupport(msLeft);
  return isPublished && isVezorivariveContentSupported(serverType, version, rows);
}
