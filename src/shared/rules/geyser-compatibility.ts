import type { SelectedModRow, WizardConfig, WizardConfigChange } from '../types/wizard-config';
import { compareGameVersions } from './game-versions';
import { FIXED_GEYSER_PLUGIN_ROWS, isGeyserName } from './paper-plugins';
import { canHaveGeyser } from './server-kinds';

/*
 * Bedrock players join a Java server through Geyser, and Floodgate admits players who do not own the Java Edition.
 * There is no separate setting: both are active when they are among the server's plugins or mods.
 */

/** One entry of a version list: "1.21.4", "1.20.5-1.21.4" or "1.21.2+". */
function isInSpan(version: string, span: string): boolean {
  const [low = '', high] = span.split('-').map((part) => part.trim());
  if (span.endsWith('+')) return compareGameVersions(version, span.slice(0, -1)) >= 0;
  return compareGameVersions(version, low) >= 0 && compareGameVersions(version, high ?? low) <= 0;
}

/** Whether a list such as "1.20.5-1.21.4, 1.21.6+" contains a version. */
export const isVersionInRange = (version: string, range: string): boolean =>
  range
    .split(',')
    .map((span) => span.trim())
    .some((span) => span !== '' && isInSpan(version, span));

/**
 * Whether Bedrock players can join such a server. Without a list of supported versions, all newer versions are
 * accepted.
 */
export const isGeyserCompatible = (serverType: unknown, version: string, supported?: string): boolean =>
  canHaveGeyser(serverType, version) && (!supported || isVersionInRange(version, supported));

interface ContentRow {
  readonly id?: string | number;
  readonly projectId?: string | number;
  readonly slug?: string;
  readonly name?: string;
  readonly modName?: string;
  readonly fileName?: string;
}

const namesOf = ({ id, projectId, slug, name, modName, fileName }: ContentRow) =>
  [id, projectId, slug, name, modName, fileName] as const;

/** Whether a chosen plugin or mod from any catalogue is Geyser or Floodgate. */
export const isGeyserOrFloodgate = (row: ContentRow): boolean =>
  namesOf(row).some((name) => isGeyserName(name));

/** Whether it is Geyser, Floodgate or one of their add-ons. Players need none of them. */
export const belongsToGeyser = (row: ContentRow): boolean => /geyser|floodgate/i.test(namesOf(row).join(' '));

const LISTS = ['selectedPlugins', 'additionalMods', 'curseForgeAdditionalMods'] as const;

/** Whether the new server will accept Bedrock players. */
export const wantsGeyser = (config: WizardConfig): boolean =>
  LISTS.some((list) => config[list]?.some(isGeyserOrFloodgate));

/** Removes Geyser, Floodgate and their add-ons, and keeps all other choices. */
export function withoutGeyser(config: WizardConfig): WizardConfigChange {
  const rest = LISTS.map((list) => {
    const others = (config[list] as readonly ContentRow[] | undefined)?.filter(
      (row) => !belongsToGeyser(row),
    );
    return [list, others?.length ? others : undefined];
  });
  return Object.fromEntries(rest);
}

/** Adds Geyser and Floodgate to a Paper server. */
export const withGeyserPlugins = ({ selectedPlugins = [] }: WizardConfig): WizardConfigChange => ({
  selectedPlugins: [
    ...selectedPlugins.filter((plugin) => !isGeyserOrFloodgate(plugin)),
    ...FIXED_GEYSER_PLUGIN_ROWS,
  ],
});

/** Adds the mods of Geyser and Floodgate to a server with mods. */
export const withGeyserMods = (
  { additionalMods = [] }: WizardConfig,
  mods: readonly SelectedModRow[],
): WizardConfigChange => ({
  additionalMods: [...additionalMods.filter((mod) => !isGeyserOrFloodgate(mod)), ...mods],
});

/** Whether the chosen builds are for another game version, which would prevent the server from starting. */
export const hasGeyserForOtherGame = ({ additionalMods = [] }: WizardConfig, game: string): boolean =>
  additionalMods.some(
    (mod) => isGeyserOrFloodgate(mod) && !(mod.supportedMcVersions ?? [mod.mcVersion]).includes(game),
  );
