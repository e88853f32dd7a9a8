import { filterSemverMcTags, versionsAllowedBy } from '#shared/rules/content-compatibility';
import { compareNewestFirst } from '#shared/rules/loader-versions';
import type { WizardConfig } from '#shared/types/wizard-config';

/** The added mods or plugins have no common game version, or do not support that of the imported world. */
export interface VersionConflict {
  /** The world's version, or else the newest of those that support most of the content. */
  readonly version: string;
  readonly isOfWorld: boolean;
  /** The names of the content that supports this version. */
  readonly fitting: readonly string[];
  readonly others: readonly string[];
}

/**
 * The version that an imported world requires. Mods must not change it, because an older game would damage
 * the world. A modpack has its own version.
 */
export const versionOfWorld = ({
  importedWorld,
  isModpack,
  selectedMinecraftVersion,
}: WizardConfig): string | undefined => (importedWorld && !isModpack ? selectedMinecraftVersion : undefined);

/** The conflict in the chosen content; undefined when one version supports all of it. */
export function findVersionConflict(config: WizardConfig): VersionConflict | undefined {
  const { additionalMods = [], curseForgeAdditionalMods = [] } = config;
  const withoutContent = { ...config, additionalMods: [], curseForgeAdditionalMods: [] };
  const added = [
    ...additionalMods.map((mod) => ({
      ...mod,
      allows: versionsAllowedBy({ ...withoutContent, additionalMods: [mod] }),
    })),
    ...curseForgeAdditionalMods.map((mod) => ({
      ...mod,
      name: mod.modName,
      allows: versionsAllowedBy({ ...withoutContent, curseForgeAdditionalMods: [mod] }),
    })),
  ];
  const worldVersion = versionOfWorld(config);
  const tags = added.flatMap(({ supportedMcVersions = [], mcVersion }) => [
    ...supportedMcVersions,
    mcVersion,
  ]);
  const versions = worldVersion ? [worldVersion] : filterSemverMcTags(tags).toSorted(compareNewestFirst);
  const [best] = versions
    .map((version) => ({ version, fitting: added.filter(({ allows }) => allows(version)) }))
    .toSorted((one, other) => other.fitting.length - one.fitting.length);
  if (!best || best.fitting.length === added.length) return undefined;
  return {
    version: best.version,
    isOfWorld: worldVersion !== undefined,
    fitting: best.fitting.map(({ name }) => name),
    others: added.filter((mod) => !best.fitting.includes(mod)).map(({ name }) => name),
  };
}
