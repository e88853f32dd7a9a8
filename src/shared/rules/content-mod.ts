import type { ModSupportedVersions } from '../types/contract/servers/versions';
import { compareGameVersions } from './game-versions';

export const CONTENT_MOD = { name: 'Quorl Content', fileName: 'vezorivarive-content-mod.jar' } as const;

/**
 * Exists in a server folder once its world was opened with the mod. It is shared with the other members of the world,
 * unlike the mod itself.
 */
export const CONTENT_MOD_NOTE = 'vezorivarive/content-mod.json';

/**
 * Server types with a build of the content mod, the product's own mod with items and blocks, unless the catalogue of
 * versions says otherwise.
 */
const USUAL_TYPES = ['paper', 'fabric', 'forge', 'vanilla'];
const OLDEST = '1.20';

/** Previews of the game have other version names. */
const isRelease = (version: string): boolean => /^\d+\.\d+(?:\.\d+)?$/.test(version.trim());

function isBetween(version: string, { min, max }: Omit<ModSupportedVersions, 'loader'>): boolean {
  if (![version, min, max].every(isRelease)) return false;
  return compareGameVersions(min, version) <= 0 && compareGameVersions(version, max) <= 0;
}

/** Whether a server can run the content mod. Without `ranges`, a simple rule decides. */
export function isVezorivariveContentSupported(
  serverType: string | undefined,
  version: string | undefined,
  ranges: readonly ModSupportedVersions[] = [],
): boolean {
  const type = (serverType ?? '').trim().toLowerCase();
  if (!type || !version || type === 'bedrock' || type === 'neoforge') return false; // not supported, even if listed
  const rangeOf = (loader: string) => ranges.find((range) => range.loader.trim().toLowerCase() === loader);
  // On a vanilla server, the mod runs with Fabric.
  const range = rangeOf(type) ?? (type === 'vanilla' ? rangeOf('fabric') : undefined);
  if (range) return isBetween(version, range);
  return USUAL_TYPES.includes(type) && isRelease(version) && compareGameVersions(version, OLDEST) >= 0;
}
