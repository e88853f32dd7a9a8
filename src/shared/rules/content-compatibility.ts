import type { WizardConfig } from '../types/wizard-config';
import { normalizeMinecraftVersionIdForModernCompat } from './game-versions';
import { isGeyserOrFloodgate } from './geyser-compatibility';
import { compareNewestFirst } from './loader-versions';

/*
 * Compares the game versions of content and servers. A pack or mod lists its versions among other tags, and omits the
 * last number when it supports a whole line.
 */

/** Whether a game version can be chosen. */
export type VersionFilter = (version: string) => boolean;

/** Whether a tag is a version. Other tags name loaders, sides and snapshots. */
const isMcVersionString = (tag: string): boolean => /^\d+\.\d/.test(tag);

/** The versions among some tags, without duplicates. */
export function filterSemverMcTags(tags: readonly unknown[] | undefined): readonly string[] {
  const texts = (tags ?? []).map((tag) => String(tag ?? '').trim());
  return [...new Set(texts.filter(isMcVersionString))];
}

const partsOf = (version: string): readonly number[] | undefined =>
  /^(\d+)\.(\d+)(?:\.(\d+))?/
    .exec(normalizeMinecraftVersionIdForModernCompat(version))
    ?.slice(1)
    .flatMap((part) => (part === undefined ? [] : Number(part)));

/**
 * Whether content for the version `candidate` runs on a server of the version `locked`: 1.21 accepts 1.21.4, but not
 * the reverse.
 */
export function mcVersionStringsCompatible(locked: string, candidate: string): boolean {
  const [one, other] = [locked.trim(), candidate.trim()];
  if (!one || !other || one === other) return true;
  const [expected, given] = [partsOf(one), partsOf(other)];
  return (
    expected !== undefined && given !== undefined && expected.every((part, index) => part === given[index])
  );
}

/** Whether the tags contain this version or another one of its line. */
const supports = (tags: readonly string[], version: string): boolean =>
  version.trim() !== '' &&
  tags.some((tag) => mcVersionStringsCompatible(version, tag) || mcVersionStringsCompatible(tag, version));

/**
 * The versions that all additional mods of a new server support. Geyser is excluded, because its build is chosen for
 * each version.
 */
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

/** The versions that the pack of a new server supports. */
function packAllows(config: WizardConfig): VersionFilter {
  if (!config.modpackProjectId?.trim() && !config.modpackPath?.trim()) return () => true;
  const named = filterSemverMcTags(config.modpackSupportedMcVersions);
  const tags = named.length > 0 ? named : filterSemverMcTags([config.selectedMinecraftVersion]);
  return (version) => tags.length === 0 || supports(tags, version);
}

/** The versions that all chosen content of a new server supports. */
export function versionsAllowedBy(config: WizardConfig): VersionFilter {
  const filters = [modsAllow(config), packAllows(config)];
  return (version) => filters.every((allows) => allows(version));
}

/** Finds a version in a list: the version itself, or the newest one of its line. */
export const resolveMinecraftIdToProviderVersionList = (
  gameVersion: string,
  listed: readonly string[],
): string | undefined =>
  listed.includes(gameVersion)
    ? gameVersion
    : listed
        .filter((version) => mcVersionStringsCompatible(gameVersion, version))
        .sort(compareNewestFirst)[0];
