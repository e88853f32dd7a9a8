import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { messageOf } from '#node/errors';
import type { PluginRow } from '#shared/types/prepare-request';
import { convertsToFabric, hasContentMod, syncContentMod, syncGeyserAssets } from '../companion';
import { config } from '../configuration';
import { setContentComplete } from '../console';
import { type RequiredModRow, syncRequiredMods, syncSelectedPlugins } from '../content';
import { readServerPort } from '../files';
import { isServerRunning } from '../game';
import {
  configPathOf,
  detectInstalledGeyser,
  ensureModdedGeyserConfig,
  installPaperGeyserAndFloodgate,
  patchGeyserAuthType,
  updateInstalledGeyser,
} from '../geyser';
import { updateServerJar } from '../jars';
import { logError } from '../log';
import { isGeyserPlugin, normalizeGeyserPluginSelection } from '../new-server';
import { applyPropertyFields, type PropertyFields } from './properties';

/** The record of a server as the host keeps it. Every part of it may be missing, and is then left as it is. */
export interface SyncConfigRequest extends PropertyFields {
  readonly serverType?: string;
  readonly version?: string;
  readonly paperBuild?: number | null;
  readonly loaderType?: string;
  readonly selectedPlugins?: readonly PluginRow[];
  readonly required_mods?: readonly RequiredModRow[];
  /** False takes the companion content mod out of the server. */
  readonly vezorivariveContentEnabled?: boolean;
  /** False leaves everything of Geyser to the user. */
  readonly manageGeyser?: boolean;
  /** Asks for the settings alone: no program is looked at. */
  readonly propsOnly?: boolean;
}

export interface SyncFailure {
  readonly step:
    | 'properties'
    | 'serverJar'
    | 'geyser'
    | 'requiredMods'
    | 'selectedPlugins'
    | 'contentMod'
    | 'geyserConfig'
    | 'geyserAssets'
    | 'geyserAuthType';
  readonly message: string;
}

export interface SyncConfigResult {
  readonly jarUpdated: boolean;
  readonly geyserUpdated: boolean;
  readonly requiredJarModsSynced: boolean;
  readonly selectedJarPluginsSynced: boolean;
  /** The keys in `server.properties` that have another value now. */
  readonly propertiesChanged: readonly string[];
  /** What could not be brought in line, and stays as it was. */
  readonly failures: readonly SyncFailure[];
}

const isOff = (row: PluginRow) => row.enabled === false;

/** Geyser and Floodgate come from their own service, whatever catalogue the record names. Switched off they stay so. */
function effectiveSelectedPlugins(serverType: string, plugins: unknown): readonly PluginRow[] | undefined {
  if (!Array.isArray(plugins)) return undefined;
  const rows: readonly PluginRow[] = plugins.filter((row) => typeof row === 'object' && row !== null);
  if (serverType !== 'paper') return rows;
  const off = rows.filter(isOff).map(({ slug, projectId, fileName }) => `${slug} ${projectId} ${fileName}`);
  const isGivenOff = ({ slug = '' }: PluginRow) => off.some((names) => names.toLowerCase().includes(slug));
  return normalizeGeyserPluginSelection(rows).map((row) =>
    isGeyserPlugin(row) && isGivenOff(row) ? { ...row, enabled: false } : row,
  );
}

/** Whether the request asks for more than settings, which are changed beside a running game or a start. */
export const touchesPrograms = (request: SyncConfigRequest): boolean =>
  request.propsOnly !== true || typeof request.vezorivariveContentEnabled === 'boolean';

/**
 * Brings the folder in line with the server's record, step by step. A step that fails holds up none of the others.
 * Below a running game only settings are changed, which it reads at its next start.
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
    isStopped && touchesPrograms(request) && process.env.QUORL_DISABLE_CONTENT_SYNC !== '1';

  const failures: SyncFailure[] = [];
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
      failures.push({ step, message: messageOf(error) });
      return otherwise;
    }
  };

  const propertiesChanged = await run('properties', true, [], () => applyPropertyFields(request));

  // A vanilla server with the content mod runs on Fabric: the vendor's jar would load its world without the mod.
  const runsOnFabric = serverType === 'vanilla' && wantsContent && hasContentMod(serverType);
  const hasServerJar = ['paper', 'vanilla'].includes(serverType) && version !== '' && !runsOnFabric;
  const jarUpdated = await run('serverJar', isFull && hasServerJar, false, async () => {
    const { updated } = await updateServerJar({ serverType, version, paperBuild: request.paperBuild });
    return updated;
  });
  const geyserUpdated = await run('geyser', isFull && managesGeyser, false, async () => {
    const chosen = selectedPlugins?.find(({ slug }) => slug === 'geyser');
    const isNew = !existsSync(join(config().serverDir, configPathOf('paper')));
    if (serverType !== 'paper' || !chosen || isOff(chosen) || !isNew)
      return updateInstalledGeyser(serverType);
    await installPaperGeyserAndFloodgate(request.port || (await readServerPort()));
    return true;
  });
  const requiredJarModsSynced = await run('requiredMods', isFull, false, async () => {
    const willRunOnFabric = runsOnFabric || (handlesContent && wantsContent && convertsToFabric(serverType));
    const loader = willRunOnFabric ? 'fabric' : loaderType;
    const mods = { serverType, loaderType: loader, minecraftVersion: version, required_mods };
    return (await syncRequiredMods({ ...mods, rowsFrom: 'record' })).changed;
  });
  const selectedJarPluginsSynced = await run('selectedPlugins', isFull, false, async () => {
    return (await syncSelectedPlugins({ selectedPlugins, rowsFrom: 'record' })).changed;
  });

  const geyser = await detectInstalledGeyser(serverType);
  await run('contentMod', handlesContent, undefined, () => {
    const isEnabled = wantsContent && (geyser === undefined || geyser === 'paper');
    return syncContentMod({ serverType, mcVersion: version, isEnabled });
  });
  if (geyser && managesGeyser) {
    await run('geyserConfig', handlesContent, undefined, () => ensureModdedGeyserConfig(serverType));
    await run('geyserAssets', handlesContent, undefined, () =>
      syncGeyserAssets(geyser, wantsContent && geyser === 'paper'),
    );
  }
  await run('geyserAuthType', managesGeyser, undefined, () =>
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
  };
}
