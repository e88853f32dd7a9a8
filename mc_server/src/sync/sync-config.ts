import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { withoutBudget } from '#node/connection';
import { messageOf } from '#node/errors';
import { knownFailureOf } from '#node/failure';
import { isGeyserPlugin, normalizeGeyserPluginSelection } from '#shared/rules/paper-plugins';
import type { Stage } from '#shared/texts/stages';
import type { MissingJar } from '#shared/types/content-record';
import type { SyncConfigRequest, SyncConfigResult, SyncFailure } from '#shared/types/control/sync';
import type { PluginRow } from '#shared/types/prepare-request';
import { alignTransport } from '../bedrock';
import { config } from '../configuration';
import { addStage, setContentComplete } from '../console';
import { MissingJars, syncRequiredMods, syncSelectedPlugins } from '../content';
import { convertsToFabric, hasContentMod, syncContentMod, syncGeyserAssets } from '../content-mod';
import { readServerPort } from '../files';
import { isServerRunning } from '../game';
import {
  configPathOf,
  detectInstalledGeyser,
  ensureModdedGeyserConfig,
  installPaperGeyserAndFloodgate,
  letBedrockPlayersChat,
  patchGeyserAuthType,
  updateInstalledGeyser,
} from '../geyser';
import { updateServerJar } from '../jars';
import { logError } from '../log';
import { applyPropertyFields } from './properties';

/** Shows the stages of the synchronisation in the console, but not their progress. */
const showStage = (stage: Stage) => {
  if (!stage.progress) addStage(stage);
};

const isOff = (row: PluginRow) => row.enabled === false;

/**
 * Geyser and Floodgate have a download service of their own, whatever catalogue the record names. Disabled rows stay
 * disabled.
 */
function effectiveSelectedPlugins(serverType: string, plugins: unknown): readonly PluginRow[] | undefined {
  if (!Array.isArray(plugins)) return undefined;
  const rows: readonly PluginRow[] = plugins.filter((row) => typeof row === 'object' && row !== null);
  if (serverType !== 'paper') return rows;
  const disabledNames = rows
    .filter((row) => isOff(row) && isGeyserPlugin(row))
    .map(({ slug, projectId, fileName }) => `${slug} ${projectId} ${fileName}`);
  const isDisabled = ({ slug = '' }: PluginRow) =>
    disabledNames.some((names) => names.toLowerCase().includes(slug));
  return normalizeGeyserPluginSelection(rows).map((row) =>
    isGeyserPlugin(row) && isDisabled(row) ? { ...row, enabled: false } : row,
  );
}

/** Whether the request changes programs. Settings alone can be changed during a start or while the game runs. */
export const changesPrograms = (request: SyncConfigRequest): boolean =>
  request.propsOnly !== true || typeof request.vezorivariveContentEnabled === 'boolean';

/**
 * Synchronises the folder with the server's record, step by step. A failed step does not stop the others. While the
 * game runs, only settings are changed, which the game reads at its next start.
 */
export async function syncConfig(request: SyncConfigRequest): Promise<SyncConfigResult> {
  const { loaderType, required_mods, vezorivariveContentEnabled } = request;
  const version = String(request.version ?? '').trim();
  const serverType = String(request.serverType ?? '')
    .trim()
    .toLowerCase();
  const selectedPlugins = effectiveSelectedPlugins(serverType, request.selectedPlugins);
  const isStopped = !isServerRunning();
  const isFull = isStopped && request.propsOnly !== true;
  const managesGeyser = request.manageGeyser !== false;
  const wantsContent = vezorivariveContentEnabled !== false;
  const handlesContent =
    isStopped && changesPrograms(request) && process.env.QUORL_DISABLE_CONTENT_SYNC !== '1';

  const failures: SyncFailure[] = [];
  const missing: MissingJar[] = [];
  const run = async <Value>(
    step: SyncFailure['step'],
    isDue: boolean,
    otherwise: Value,
    work: () => Promise<Value>,
  ): Promise<Value> => {
    if (!isDue) return otherwise;
    try {
      return await work();
    } catch (error) {
      logError(`[sync-config] ${step} failed: ${messageOf(error)}`);
      failures.push({ step, message: messageOf(error), failure: knownFailureOf(error) });
      if (error instanceof MissingJars) missing.push(...error.jars);
      return otherwise;
    }
  };

  const propertiesChanged = await run('properties', true, [], () =>
    applyPropertyFields(request, { serverType, version }),
  );
  await run('properties', serverType === 'bedrock', undefined, () => alignTransport(config().serverDir));

  // A vanilla server with the content mod runs on Fabric: the vendor's jar would load its world without the mod.
  const runsOnFabric = serverType === 'vanilla' && wantsContent && hasContentMod(serverType);
  const hasServerJar = ['paper', 'vanilla'].includes(serverType) && version !== '' && !runsOnFabric;
  const jarUpdated = await run('serverJar', isFull && hasServerJar, false, async () => {
    const update = { serverType, version, paperBuild: request.paperBuild };
    return (await updateServerJar(update, { onStage: showStage })).updated;
  });
  const geyserUpdated = await run('geyser', isFull && managesGeyser, false, async () => {
    const chosen = selectedPlugins?.find(({ slug }) => slug === 'geyser');
    const isNew = !existsSync(join(config().serverDir, configPathOf('paper')));
    if (serverType !== 'paper' || !chosen || isOff(chosen) || !isNew)
      return updateInstalledGeyser(serverType, version);
    const port = request.port || (await readServerPort());
    await withoutBudget(() => installPaperGeyserAndFloodgate(port, version, showStage));
    return true;
  });
  const requiredJarModsSynced = await run('requiredMods', isFull, false, async () => {
    const willRunOnFabric = runsOnFabric || (handlesContent && wantsContent && convertsToFabric(serverType));
    const loader = willRunOnFabric ? 'fabric' : loaderType;
    const mods = { serverType, loaderType: loader, minecraftVersion: version, required_mods };
    return (await syncRequiredMods({ ...mods, rowsFrom: 'record', onProgress: showStage })).changed;
  });
  const selectedJarPluginsSynced = await run('selectedPlugins', isFull, false, async () => {
    return (await syncSelectedPlugins({ selectedPlugins, rowsFrom: 'record', onProgress: showStage }))
      .changed;
  });

  const geyser = await detectInstalledGeyser(serverType);
  await run('contentMod', handlesContent, undefined, () => {
    // Geyser does not support the mod on Fabric, but a world with the mod would lose its blocks.
    const isPossible = geyser === undefined || geyser === 'paper' || hasContentMod(serverType);
    const isEnabled = wantsContent && isPossible;
    return syncContentMod({ serverType, mcVersion: version, isEnabled });
  });
  if (geyser && managesGeyser) {
    await run('geyserConfig', true, undefined, letBedrockPlayersChat);
    await run('geyserConfig', handlesContent, undefined, () => ensureModdedGeyserConfig(serverType));
    await run('geyserAssets', handlesContent, undefined, () =>
      syncGeyserAssets(geyser, wantsContent && geyser === 'paper'),
    );
  }
  await run('geyserAuthType', managesGeyser && request.manageGeyserConfig !== false, undefined, () =>
    patchGeyserAuthType(serverType, { selectedPlugins, required_mods }),
  );

  if (isFull) {
    const isMissing = ({ step }: SyncFailure) => step === 'requiredMods' || step === 'contentMod';
    setContentComplete(!failures.some(isMissing));
  }
  return {
    jarUpdated,
    geyserUpdated,
    requiredJarModsSynced,
    selectedJarPluginsSynced,
    propertiesChanged,
    failures,
    missing,
  };
}
