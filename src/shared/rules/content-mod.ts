import type { ModSupportedVersions } from '../types/contract/servers/versions';
import { compareGameVersions } from './game-versions';
import { needsFabricForContentMod, serverKindOf } from './server-kinds';

export const CONTENT_MOD = { name: 'Quorl Content', fileName: 'vezorivarive-content-mod.jar' } as const;

/**
 * Exists in a server folder once its world was opened with the mod. It is shared with the other members of the world,
 * unlike the mod itself.
 */
export const CONTENT_MOD_NOTE = 'vezorivarive/content-mod.json';

/** The oldest game version with a build of the content mod, the product's own mod with items and blocks. */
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
  const build = serverKindOf(type)?.contentMod;
  if (!build || !version) return false; // not supported, even if listed
  const rangeOf = (loader: string) => ranges.find((range) => range.loader.trim().toLowerCase() === loader);
  const isForItsBuild = type === build || needsFabricForContentMod(type);
  const range = rangeOf(type) ?? (isForItsBuild ? rangeOf(build) : undefined);
  if (range) return isBetween(version, range);
  // Quilt only loads some of Fabric's builds, so the catalogue has to name it.
  return isForItsBuild && isRelease(version) && compareGameVersions(version, OLDEST) >= 0;
}
