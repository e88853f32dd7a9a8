import type { Failure, FailureCode } from '#shared/texts/failures';
import type { SyncFailure } from '#shared/types/control/sync';
import type { FolderState } from './settings';

/** What the player reads of a part that was left as it was. */
const BY_STEP = {
  properties: 'settingsNotInLine',
  serverJar: 'serverNotUpdated',
  geyser: 'serverNotUpdated',
  geyserConfig: 'geyserNotSetUp',
  geyserAssets: 'serverNotUpdated',
  geyserAuthType: 'geyserNotSetUp',
  requiredMods: 'contentNotInLine',
  selectedPlugins: 'contentNotInLine',
  contentMod: 'serverNotUpdated',
} as const satisfies Readonly<Record<SyncFailure['step'], FailureCode>>;

/** They name a service, and not what is missing without it. */
const OF_SERVICES: readonly FailureCode[] = ['serviceSilent', 'serviceRefuses'];

/** What the player is told when a server starts although not everything in its folder is as its record says. */
export function whatIsNotInLine(server: string, { failures, missing }: FolderState): readonly Failure[] {
  const plugins = missing.filter(({ kind }) => kind === 'plugin').map(({ name }) => name);
  const told = new Map<FailureCode, Failure>();
  for (const { step, failure } of failures) {
    // The player is asked about missing mods before the game starts.
    if (step === 'requiredMods' && missing.some(({ kind }) => kind === 'mod')) continue;
    if (step === 'selectedPlugins' && plugins.length > 0) {
      told.set('pluginsMissing', { code: 'pluginsMissing', values: { server, plugins: plugins.join(', ') } });
    } else if (failure && !OF_SERVICES.includes(failure.code)) told.set(failure.code, failure);
    else told.set(BY_STEP[step], { code: BY_STEP[step], values: { server } });
  }
  return [...told.values()];
}
