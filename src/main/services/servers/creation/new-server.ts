import { generateDefaultServerName, normalizeServerName } from '#shared/rules/server-names';
import type { PrepareRequest } from '#shared/types/prepare-request';
import type { ServerRecord, ServerType } from '#shared/types/server-record';
import type { WizardConfig } from '#shared/types/wizard-config';
import { normalizeDir } from './unfinished-folders';

interface LoaderVersions {
  readonly loaderVersion?: string;
  readonly installerVersion?: string;
}

const LOADER_VERSIONS: { readonly [Type in ServerType]?: (config: WizardConfig) => LoaderVersions } = {
  fabric: (config) => ({
    loaderVersion: config.selectedFabricLoaderVersion,
    installerVersion: config.selectedFabricInstallerVersion,
  }),
  quilt: (config) => ({
    loaderVersion: config.selectedQuiltLoaderVersion,
    installerVersion: config.selectedQuiltInstallerVersion,
  }),
  forge: (config) => ({ loaderVersion: config.selectedForgeLoaderVersion }),
  neoforge: (config) => ({ loaderVersion: config.selectedNeoForgeLoaderVersion }),
};

/** The record of a new server, as far as the user's choices tell it. */
export function newServerRecord(
  serverId: string,
  config: WizardConfig,
  servers: readonly ServerRecord[],
  now = new Date(),
): ServerRecord & { readonly serverPath: string } {
  const serverPath = normalizeDir(config.serverDirectory);
  return {
    id: serverId,
    name: normalizeServerName(config.serverName ?? '') || generateDefaultServerName(servers),
    serverPath,
    backupPath: `${serverPath}-backups`,
    serverType: config.serverType,
    version: config.selectedMinecraftVersion?.trim() || undefined,
    ...LOADER_VERSIONS[config.serverType]?.(config),
    paperBuild: config.selectedPaperBuild,
    javaPath: config.javaPath.trim() || undefined,
    ram: config.ram,
    jvmArgs: [],
    enableNogui: true,
    ...(config.importedWorld && { isImportedWorld: true, worldName: config.worldName }),
    tunnels: [],
    autoBackupEnabled: config.autoBackupEnabled ?? true,
    backupFrequency: config.backupFrequency ?? 'every6hours',
    maxBackupsToKeep: config.maxBackupsToKeep ?? 3,
    vezorivariveContentEnabled: config.enableQuorlContent === true,
    status: 'offline',
    createdAt: now.toISOString(),
    lastActive: now.getTime(),
    isModpack: false,
    hasCustomStartScript: false,
  };
}

/** What the control service needs to know to fill the folder of a new server. */
export const buildMcCreateBody = (server: ServerRecord, config: WizardConfig): PrepareRequest => ({
  serverType: server.serverType,
  minecraftVersion: server.version,
  loaderVersion: server.loaderVersion,
  installerVersion: server.installerVersion,
  selectedPaperBuild: server.paperBuild,
  javaPath: server.javaPath,
  worldSeed: config.worldSeed,
  worldType: config.worldType,
  ...(config.importedWorld && {
    isImportedWorld: true,
    worldPath: config.worldPath,
    worldName: config.worldName,
  }),
});
