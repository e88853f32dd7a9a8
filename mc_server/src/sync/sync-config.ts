import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { withoutBudget } from '#node/connection';
import { messageOf } from '#node/errors';
import { knownFailureOf } from '#node/failure';
import { geyserPluginOf } from '#shared/rules/paper-plugins';
import { editionOf, needsFabricForContentMod, serverKindOf } from '#shared/rules/server-kinds';
import type { Stage } from '#shared/texts/stages';
import type { MissingJar } from '#shared/types/content-record';
import type { SyncConfigRequest, SyncConfigResult, SyncFailure } from '#shared/types/control/sync';
import { alignTransport, updateBedrockServer } from '../bedrock';
import { config } from '../configuration';
import { addStage, setContentComplete } from '../console';
import { MissingJars, syncRequiredMods, syncSelectedPlugins } from '../content';
import {
  checkContentMod,
  convertsToFabric,
  needsContentMod,
  syncContentMod,
  syncGeyserAssets,
} from '../content-mod';
import { readServerPort } from '../files';
import { isServerRunning } from '../game';
import {
  configPathOf,
  detectInstalledGeyser,
  ensureModdedGeyserConfig,
  installMissingPlugins,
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

/**
 * Which of Geyser and Floodgate a Paper server should run. Geyser needs Floodgate, but Floodgate alone may belong to the
 * Geyser of a proxy.
 */
function bedrockPluginsOf({ selectedPlugins }: SyncConfigRequest) {
  const rows = Array.isArray(selectedPlugins) ? selectedPlugins.filter(Boolean) : [];
  const listed = new Set(rows.map(geyserPluginOf));
  const disabled = new Set(rows.filter(({ enabled }) => enabled === false).map(geyserPluginOf));
  if (listed.has('geyser') && !disabled.has('geyser')) listed.add('floodgate');
  return (['geyser', 'floodgate'] as const).filter((plugin) => listed.has(plugin) && !disabled.has(plugin));
}

/** Whether the request changes programs. Settings alone can be changed during a start or while the game runs. */
export const changesPrograms = (request: SyncConfigRequest): boolean =>
  request.propsOnly !== true || typeof request.vezorivariveContentEnabled === 'boolean';

const syncsContent = () => process.env.QUORL_DISABLE_CONTENT_SYNC !== '1';

/** The kind of server without differences in writing. */
const kindOf = ({ serverType, version }: SyncConfigRequest) => ({
  serverType: String(serverType ?? '')
    .trim()
    .toLowerCase(),
  version: String(version ?? '').trim(),
});

/** A vanilla server with the content mod runs on Fabric: the vendor's jar would load its world without the mod. */
const runsOnFabric = (serverType: string, { vezorivariveContentEnabled }: SyncConfigRequest) =>
  needsFabricForContentMod(serverType) && vezorivariveContentEnabled !== false && needsContentMod(serverType);

/** The server's list of mods and the loader that will run them. */
function requiredModsOf(request: SyncConfigRequest) {
  const { loaderType, required_mods, vezorivariveContentEnabled } = request;
  const { serverType, version } = kindOf(request);
  const willConvert = syncsContent() && vezorivariveContentEnabled !== false && convertsToFabric(serverType);
  return {
    serverType,
    loaderType: runsOnFabric(serverType, request) || willConvert ? 'fabric' : loaderType,
    minecraftVersion: version,
    required_mods,
    rowsFrom: 'record',
  } as const;
}

/** The required mods that the next start could not download. Changes nothing, so the game may run. */
export async function findMissingMods(request: SyncConfigRequest): Promise<readonly MissingJar[]> {
  const { serverType, version } = kindOf(request);
  const usesContent = syncsContent() && request.vezorivariveContentEnabled !== false;
  const missing: MissingJar[] = [];
  for (const check of [
    () => syncRequiredMods({ ...requiredModsOf(request), isTrial: true }),
    () => usesContent && checkContentMod(serverType, version),
  ]) {
    try {
      await check();
    } catch (error) {
      if (!(error instanceof MissingJars)) throw error;
      missing.push(...error.jars);
    }
  }
  return missing;
}

/**
 * Synchronises the folder with the server's record, step by step. A failed step does not stop the others. While the
 * game runs, only settings are changed, which the game reads at its next start.
 */
export async function syncConfig(request: SyncConfigRequest): Promise<SyncConfigResult> {
  const { selectedPlugins, vezorivariveContentEnabled } = request;
  const { serverType, version } = kindOf(request);
  const isStopped = !isServerRunning();
  const isFull = isStopped && request.propsOnly !== true;
  const managesGeyser = request.manageGeyser !== false;
  const wantsContent = vezorivariveContentEnabled !== false;
  const handlesContent = isStopped && changesPrograms(request) && syncsContent();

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
  await run('properties', editionOf(serverType) === 'bedrock', undefined, () =>
    alignTransport(config().serverDir),
  );

  const hasServerJar =
    serverKindOf(serverType)?.isOneJar === true && version !== '' && !runsOnFabric(serverType, request);
  // The games of players update themselves, and then refuse an older server.
  await run('serverJar', isFull && editionOf(serverType) === 'bedrock', false, () =>
    updateBedrockServer(config().serverDir, showStage),
  );
  const jarUpdated = await run('serverJar', isFull && hasServerJar, false, async () => {
    const update = { serverType, version, paperBuild: request.paperBuild };
    return (await updateServerJar(update, { onStage: showStage })).updated;
  });
  const geyserUpdated = await run('geyser', isFull && managesGeyser, false, async () => {
    const plugins = serverKindOf(serverType)?.content === 'plugins' ? bedrockPluginsOf(request) : [];
    const isNew = !existsSync(join(config().serverDir, configPathOf('paper')));
    if (plugins.includes('geyser') && isNew) {
      const port = request.port || (await readServerPort());
      await withoutBudget(() => installPaperGeyserAndFloodgate(port, version, showStage));
      return true;
    }
    const isUpdated = await updateInstalledGeyser(serverType, version);
    return (await withoutBudget(() => installMissingPlugins(plugins, version, showStage))) || isUpdated;
  });
  const requiredJarModsSynced = await run('requiredMods', isFull, false, async () => {
    return (await syncRequiredMods({ ...requiredModsOf(request), onProgress: showStage })).changed;
  });
  const selectedJarPluginsSynced = await run('selectedPlugins', isFull, false, async () => {
    return (await syncSelectedPlugins({ selectedPlugins, rowsFrom: 'record', onProgress: showStage }))
      .changed;
  });

  const geyser = await detectInstalledGeyser(serverType);
  await run('contentMod', handlesContent, undefined, () => {
    // Geyser does not support the mod on Fabric, but a world with the mod would lose its blocks.
    const isPossible = geyser === undefined || geyser === 'paper' || needsContentMod(serverType);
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
    patchGeyserAuthType(serverType),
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
