import { filterSemverMcTags, versionsAllowedBy } from '#shared/rules/content-compatibility';
import { compareNewestFirst } from '#shared/rules/loader-versions';
import type { WizardConfig } from '#shared/types/wizard-config';

/** Mods or plugins of which no version of the game runs all, or not the version of the world that comes along. */
export interface Clash {
  /** That of the world, or else the one that runs most of them, and the newest of several. */
  readonly version: string;
  readonly isOfWorld: boolean;
  /** The names of those that it runs. */
  readonly fitting: readonly string[];
  readonly others: readonly string[];
}

/**
 * The version to which a world binds a new server. No mod may change it: an older game would damage the world. A pack has a
 * version of its own.
 */
export const versionOfWorld = ({
  importedWorld,
  isModpack,
  selectedMinecraftVersion,
}: WizardConfig): string | undefined => (importedWorld && !isModpack ? selectedMinecraftVersion : undefined);

/** What a new server cannot have together; undefined when all goes with one version. */
export function clashIn(config: WizardConfig): Clash | undefined {
  const { additionalMods = [], curseForgeAdditionalMods = [] } = config;
  const alone = { ...config, additionalMods: [], curseForgeAdditionalMods: [] };
  const added = [
    ...additionalMods.map((mod) => ({
      ...mod,
      allows: versionsAllowedBy({ ...alone, additionalMods: [mod] }),
    })),
    ...curseForgeAdditionalMods.map((mod) => ({
      ...mod,
      name: mod.modName,
      allows: versionsAllowedBy({ ...alone, curseForgeAdditionalMods: [mod] }),
    })),
  ];
  const ofWorld = versionOfWorld(config);
  const tags = added.flatMap(({ supportedMcVersions = [], mcVersion }) => [
    ...supportedMcVersions,
    mcVersion,
  ]);
  const versions = ofWorld ? [ofWorld] : filterSemverMcTags(tags).toSorted(compareNewestFirst);
  const [best] = versions
    .map((version) => ({ version, fitting: added.filter(({ allows }) => allows(version)) }))
    .toSorted((one, other) => other.fitting.length - one.fitting.length);
  if (!best || best.fitting.length === added.length) return undefined;
  return {
    version: best.version,
    isOfWorld: ofWorld !== undefined,
    fitting: best.fitting.map(({ name }) => name),
    others: added.filter((mod) => !best.fitting.includes(mod)).map(({ name }) => name),
  };
}
