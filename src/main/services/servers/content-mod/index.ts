import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { exists } from '#node/paths';
import { CONTENT_MOD, CONTENT_MOD_NOTE, isVezorivariveContentSupported } from '#shared/rules/content-mod';
import type { StoredServer } from '#shared/types/server-record';
import { fetchModSupportedVersionRows } from '../versions';

/** The possible paths of the content mod, the product's own mod with items and blocks. */
const PLACES = ['mods', 'plugins'].map((folder) => join(folder, CONTENT_MOD.fileName));

export async function hasContentMod(serverPath: string): Promise<boolean> {
  const isPresent = await Promise.all(PLACES.map((path) => exists(join(serverPath, path))));
  return isPresent.includes(true);
}

/** Whether the server's world may contain the mod's blocks, because it was opened with the mod. */
const needsContentMod = async (serverPath: string): Promise<boolean> =>
  (await hasContentMod(serverPath)) || exists(join(serverPath, CONTENT_MOD_NOTE));

/** A slower answer is used at the next start. */
const MAX_WAIT_MS = 1000;

/** The versions that the mod supports. Without an answer in time, the list is empty and a simple rule decides. */
async function knownSupport(msLeft: number) {
  const noAnswer = sleep(Math.min(MAX_WAIT_MS, msLeft), { rows: [], isPublished: true }, { ref: false });
  return Promise.race([fetchModSupportedVersionRows(), noAnswer]);
}

/**
 * Whether a server uses the content mod: the user has enabled it, and it supports the server's type and version. A world
 * that needs the mod keeps it until the user disables it.
 */
export async function resolveEffectiveVezorivariveContentEnabled(
  { vezorivariveContentEnabled, serverType, version, serverPath = '' }: StoredServer,
  msLeft = MAX_WAIT_MS,
): Promise<boolean> {
  if (vezorivariveContentEnabled !== true) return false;
  if (await needsContentMod(serverPath)) return true;
  const { rows, isPublished } = await knownSupport(msLeft);
  return isPublished && isVezorivariveContentSupported(serverType, version, rows);
}
