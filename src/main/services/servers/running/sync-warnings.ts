import { errorOf, FailureError } from '#node/failure';
import { CONTENT_MOD } from '#shared/rules/content-mod';
import type { Failure, FailureCode } from '#shared/texts/failures';
import type { SyncFailure } from '#shared/types/control/sync';
import type { FolderState } from './settings';

/** The warning for each part that could not be updated. */
const WARNING_BY_STEP = {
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

/** These failures name an unreachable service, but not which part of the server is affected. */
const SERVICE_FAILURES: readonly FailureCode[] = ['serviceSilent', 'serviceRefuses'];

/** These failures say what to do about the disk, where advice about the internet would mislead. */
const DISK_FAILURES: readonly unknown[] = ['diskFull', 'driveFull', 'driveReadOnly'] satisfies FailureCode[];

export const isOfDisk = ({ failure }: SyncFailure): boolean => DISK_FAILURES.includes(failure?.code);

/** The failure of a start for which there is no server program. */
export const programFailureOf = (server: string, { failure }: SyncFailure): FailureError =>
  failure && !SERVICE_FAILURES.includes(failure.code)
    ? errorOf(failure)
    : new FailureError('serverNotDownloaded', { server });

/** Warnings for the user about parts of the folder that could not be updated before a start. */
export function syncWarnings(server: string, { failures, missing }: FolderState): readonly Failure[] {
  const plugins = missing.filter(({ kind }) => kind === 'plugin').map(({ name }) => name);
  const warnings = new Map<FailureCode, Failure>();
  const isContentModMissing = missing.some(({ fileName }) => fileName === CONTENT_MOD.fileName);
  const isDiskToBlame = failures.some(isOfDisk);
  for (const { step, failure } of failures) {
    // Missing mods are handled by a question before the game starts.
    if (step === 'requiredMods' && missing.some(({ kind }) => kind === 'mod')) continue;
    if (step === 'contentMod' && isContentModMissing) continue;
    if (step === 'selectedPlugins' && plugins.length > 0 && !isDiskToBlame) {
      warnings.set('pluginsMissing', {
        code: 'pluginsMissing',
        values: { server, plugins: plugins.join(', ') },
      });
    } else if (failure && !SERVICE_FAILURES.includes(failure.code)) warnings.set(failure.code, failure);
    else warnings.set(WARNING_BY_STEP[step], { code: WARNING_BY_STEP[step], values: { server } });
  }
  return [...warnings.values()];
}
