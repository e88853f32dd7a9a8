import type { WizardConfig } from '../types/wizard-config';
import { normalizeMinecraftVersionIdForModernCompat } from './game-versions';
import { isGeyserOrFloodgate } from './geyser-compatibility';
import { compareNewestFirst } from './loader-versions';

/*
 * Which versions of the game go with which content. A pack or mod names the versions that it is made for among other
 * tags, and leaves out the last number where it is made for all of a line.
 */

/** Whether a version of the game can be chosen. */
export type VersionFilter = (version: string) => boolean;

/** Whether a tag names a version: others name loaders, sides and snapshots. */
const isMcVersionString = (tag: string): boolean => /^\d+\.\d/.test(tag);

/** The versions among some tags, each once. */
export function filterSemverMcTags(tags: readonly unknown[] | undefined): readonly string[] {
  const texts = (tags ?? []).map((tag) => String(tag ?? '').trim());
  return [...new Set(texts.filter(isMcVersionString))];
}

const partsOf = (version: string): readonly number[] | undefined =>
  /^(\d+)\.(\d+)(?:\.(\d+))?/
    .exec(normalizeMinecraftVersionIdForModernCompat(version))
    ?.slice(1)
    .flatMap((part) => (part === undefined ? [] : Number(part)));

/** Whether what is made for a version runs on a server of the locked one: 1.21 takes 1.21.4, but not the reverse. */
export function mcVersionStringsCompatible(locked: string, candidate: string): boolean {
  const [one, other] = [locked.trim(), candidate.trim()];
  if (!one || !other || one === other) return true;
  const [wanted, given] = [partsOf(one), partsOf(other)];
  return wanted !== undefined && given !== undefined && wanted.every((part, index) => part === given[index]);
}

/** Whether one of the versions that some content is made for is this one, or of its line. */
const supports = (tags: readonly string[], version: string): boolean =>
  version.trim() !== '' &&
  tags.some((tag) => mcVersionStringsCompatible(version, tag) || mcVersionStringsCompatible(tag, version));

/** The versions for which all extra mods of a new server are made. Geyser is found anew for each version. */
function modsAllow({ additionalMods = [], curseForgeAdditionalMods = [] }: WizardConfig): VersionFilter {
  const tagsOfMods = [...additionalMods, ...curseForgeAdditionalMods]
    .filter((mod) => !isGeyserOrFloodgate(mod))
    .map(({ supportedMcVersions, mcVersion }) => {
      const tags = filterSemverMcTags(supportedMcVersions);
      return tags.length > 0 ? tags : filterSemverMcTags([mcVersion]);
    })
    .filter((tags) => tags.length > 0);
  return (version) => tagsOfMods.every((tags) => supports(tags, version));
}

/** The versions for which the pack of a new server is made. */
function packAllows(config: WizardConfig): VersionFilter {
  if (!config.modpackProjectId?.trim() && !config.modpackPath?.trim()) return () => true;
  const named = filterSemverMcTags(config.modpackSupportedMcVersions);
  const tags = named.length > 0 ? named : filterSemverMcTags([config.selectedMinecraftVersion]);
  return (version) => tags.length === 0 || supports(tags, version);
}

/** The versions that run with everything that was chosen for a new server. */
export function versionsAllowedBy(config: WizardConfig): VersionFilter {
  const filters = [modsAllow(config), packAllows(config)];
  return (version) => filters.every((allows) => allows(version));
}

/** What a list has for a version: the version itself, or the newest of its line. */
export const resolveMinecraftIdToProviderVersionList = (
  wanted: string,
  listed: readonly string[],
): string | undefined =>
  listed.includes(wanted)
    ? wanted
    : listed.filter((version) => mcVersionStringsCompatible(wanted, version)).sort(compareNewestFirst)[0];
