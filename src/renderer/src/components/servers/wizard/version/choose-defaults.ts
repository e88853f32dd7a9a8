import {
  resolveMinecraftIdToProviderVersionList,
  type VersionFilter,
} from '#shared/rules/content-compatibility';
import { isGeyserCompatible } from '#shared/rules/geyser-compatibility';
import type { VersionChoice } from '#shared/rules/loader-versions';
import { choosingGameVersion } from '#shared/rules/wizard-config';
import type { ServerType } from '#shared/types/server-record';
import type { WizardConfig, WizardConfigChange } from '#shared/types/wizard-config';
import { proposedGameVersion } from '../content/wizard-content';
import { type ProgramSource, VERSION_SOURCES } from './sources';
import type { VersionLists } from './useVersionLists';
import type { VersionConflict } from './version-conflict';

/**
 * The default game version: the newest stable one that supports the chosen content. Undefined if there is
 * none.
 */
function defaultGame(games: readonly VersionChoice[], allows: VersionFilter): string | undefined {
  const allowed = games.filter(({ version }) => allows(version));
  return (allowed.find(({ stable }) => stable) ?? allowed[0])?.version;
}

/** The change that selects a game version. Loaders that support every version are kept. */
export function choosingGame(
  config: WizardConfig,
  version: string,
  programs: readonly ProgramSource[],
): WizardConfigChange {
  const kept = programs.filter(({ perGame }) => !perGame).map(({ field }) => [field, config[field]]);
  return { ...choosingGameVersion(config, version), ...Object.fromEntries(kept) };
}

function gameFor(config: WizardConfig, { games }: VersionLists, allows: VersionFilter): string | undefined {
  const { selectedMinecraftVersion: chosen } = config;
  if (!games.entries) return chosen;
  if (!chosen || !allows(chosen)) {
    // Also proposed if no server program supports it, so that the user sees which version the content needs.
    const needed = proposedGameVersion(config);
    return defaultGame(games.entries, allows) ?? needed ?? chosen;
  }
  if (games.entries.some(({ version }) => version === chosen)) return chosen;
  // A world or a modpack may name its version without the last number.
  const finished = games.entries.filter(({ stable, version }) => stable && allows(version));
  return (
    resolveMinecraftIdToProviderVersionList(
      chosen,
      finished.map(({ version }) => version),
    ) ?? chosen
  );
}

/**
 * The configuration changes for all open choices. Choices that fit are kept, and so are those that cannot be
 * checked now.
 */
export function chooseDefaults(
  config: WizardConfig,
  lists: VersionLists,
  allows: VersionFilter,
): WizardConfigChange | undefined {
  const game = gameFor(config, lists, allows);
  if (game === undefined) return undefined;
  if (game !== config.selectedMinecraftVersion) return choosingGame(config, game, lists.programs);
  const changes = lists.programs.flatMap(({ field, list: { entries } }) => {
    if (!entries || entries.some(({ value }) => value === config[field])) return [];
    const best = (entries.find(({ stable }) => stable) ?? entries[0])?.value;
    return best === config[field] ? [] : [[field, best]];
  });
  return changes.length > 0 ? Object.fromEntries(changes) : undefined;
}

/** Whether at least one of the available versions supports Geyser. */
export const offersGeyser = (
  serverType: ServerType,
  { games }: VersionLists,
  allows: VersionFilter,
  supported: string | undefined,
): boolean =>
  games.entries?.some(
    ({ version }) => allows(version) && isGeyserCompatible(serverType, version, supported),
  ) === true;

export type ListProblem =
  | { readonly kind: 'unanswered'; readonly reason: unknown }
  | { readonly kind: 'missing' }
  | ({ readonly kind: 'conflict' } & VersionConflict);

/** Why there is nothing to choose: the list could not be loaded, or there is no program for this version. */
export function problemIn(
  { games, programs }: VersionLists,
  game: string | undefined,
): ListProblem | undefined {
  const unanswered = [games, ...programs.map(({ list }) => list)].find(
    ({ entries, problem }) => !entries && problem !== undefined,
  );
  if (unanswered) return { kind: 'unanswered', reason: unanswered.problem };
  if (!game) return undefined;
  const isMissing =
    games.entries?.every(({ version }) => version !== game) ||
    programs.some(({ list }) => list.entries?.length === 0);
  return isMissing ? { kind: 'missing' } : undefined;
}

/**
 * Whether a server program for this version exists, as far as known. False while the list is loading, because
 * the version of a world or a modpack may have none.
 */
export function hasServerFor(serverType: ServerType, lists: VersionLists, game: string | undefined): boolean {
  if (!VERSION_SOURCES[serverType]) return true;
  const all = [lists.games, ...lists.programs.map(({ list }) => list)];
  const isAwaited = all.some(({ entries, problem }) => !entries && problem === undefined);
  return !isAwaited && problemIn(lists, game)?.kind !== 'missing';
}
