/*
 * Translates a prepare request into a call of the general mod sync, with the list of required mods
 * computed from the game version and the request.
 */
import { requiredModsOf } from '#shared/rules/required-mods';
import type { PrepareRequest } from '#shared/types/prepare-request';
import { syncRequiredMods } from '../content';
import type { OnStage } from '../jars';

/** Installs the chosen mods and the loader's API library on a new server. */
export async function syncPrepareRequiredMods(
  request: PrepareRequest,
  onProgress: OnStage,
  signal: AbortSignal,
  options: { readonly skipStaleJarRemoval?: boolean } = {},
): Promise<void> {
  // A missing version becomes an empty string, for both the rules and the sync.
  const { serverType, loaderType, minecraftVersion = '' } = request;
  await syncRequiredMods({
    ...options,
    rowsFrom: 'request',
    serverType,
    loaderType,
    minecraftVersion,
    required_mods: requiredModsOf(minecraftVersion, request),
    onProgress,
    signal,
  });
}
