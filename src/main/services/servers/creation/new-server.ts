import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { FailureError } from '#node/failure';
import { canonicalPathWithTimeout, withFolderTimeout } from '#node/folders/folder-timeout';
import { normalizeDir } from '#node/folders/journal';
import { isThere } from '#node/folders/tree';
import { worldTypeOf } from '#shared/rules/game-settings';
import { DEFAULT_MOTD_TEMPLATE, formatMotdWithVariables, stripMinecraftFormatting } from '#shared/rules/motd';
import { buildPreparePluginRows, normalizeGeyserPluginSelection } from '#shared/rules/paper-plugins';
import { requiredModsOf } from '#shared/rules/required-mods';
import { editionOf, loaderAmong, SERVER_KINDS } from '#shared/rules/server-kinds';
import { generateDefaultServerName, normalizeServerName } from '#shared/rules/server-names';
import { readsOnlyCharacterCodes } from '#shared/rules/server-properties';
import type { PrepareRequest } from '#shared/types/prepare-request';
import type { SelectedPlugin, ServerRecord, ServerType, StoredServer } from '#shared/types/server-record';
import type { WizardConfig } from '#shared/types/wizard-config';

/** The wizard sends a smaller value if the user has not chosen any. */
const MIN_RAM_MB = 512;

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

const isFilled = (value: unknown) => (Array.isArray(value) ? value.length > 0 : Boolean(value));
const isPackChosen = ({ modpackPath, modpackVersionId }: WizardConfig) =>
  Boolean(modpackPath?.trim() || modpackVersionId?.trim());

/** A modpack determines the loader. */
const typeOf = ({ isModpack, loaderType, serverType }: WizardConfig): ServerType =>
  (isModpack && loaderAmong(loaderType)) || serverType;

/**
 * Throws if the chosen server type does not support the chosen mods or plugins, instead of leaving them out silently.
 */
function checkContentIsSupported(config: WizardConfig): void {
  const { content, label: type } = SERVER_KINDS[typeOf(config)];
  const { additionalMods, curseForgeAdditionalMods, customJarFiles, selectedPlugins } = config;
  const hasExtras = [additionalMods, curseForgeAdditionalMods, customJarFiles].some(isFilled);
  if ((hasExtras && !content) || (isPackChosen(config) && content !== 'mods')) {
    throw new FailureError('newServerTakesNoMods', { type });
  }
  if (isFilled(selectedPlugins) && content !== 'plugins') {
    throw new FailureError('newServerTakesNoPlugins', { type });
  }
  if (config.isModpack && !isPackChosen(config) && !hasExtras) throw new FailureError('newServerWithoutPack');
}

/**
 * An unused backup folder, because automatic backups delete older ones in their folder, also those of another server.
 */
export async function freeBackupFolder(
  serverPath: string,
  servers: readonly StoredServer[],
): Promise<string> {
  const taken = await Promise.all(
    servers.flatMap(({ backupPath }) => (backupPath ? canonicalPathWithTimeout(backupPath) : [])),
  );
  for (let count = 1; ; count++) {
    const folder = `${serverPath}-backups${count > 1 ? `-${count}` : ''}`;
    const isTaken = taken.includes(await canonicalPathWithTimeout(folder));
    if (!isTaken && !(await withFolderTimeout(folder, () => isThere(folder)).catch(() => false)))
      return folder;
  }
}

/** Builds the record of a new server from the user's choices. */
export async function newServerRecord(
  serverId: string,
  config: WizardConfig,
  servers: readonly ServerRecord[],
  now = new Date(),
): Promise<ServerRecord & { readonly serverPath: string }> {
  checkContentIsSupported(config);
  const serverType = typeOf(config);
  const serverPath = normalizeDir(config.serverDirectory);
  return {
    id: serverId,
    name: normalizeServerName(config.serverName ?? '') || generateDefaultServerName(servers),
    serverPath,
    backupPath: await freeBackupFolder(serverPath, servers),
    serverType,
    version: config.selectedMinecraftVersion?.trim() || undefined,
    ...LOADER_VERSIONS[serverType]?.(config),
    paperBuild: config.selectedPaperBuild,
    // The wizard may still contain a Java from another server type.
    javaPath: editionOf(config.serverType) === 'bedrock' ? undefined : config.javaPath.trim() || undefined,
    ram: config.ram >= MIN_RAM_MB ? config.ram : undefined,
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

/** The chosen mods, plugins and modpack as request fields for the control service. */
function wantedContent({ serverType, version = '' }: ServerRecord, config: WizardConfig): PrepareRequest {
  const { additionalMods, curseForgeAdditionalMods, selectedPlugins } = config;
  const extras = { additionalMods, curseForgeAdditionalMods, selectedPlugins };
  switch (SERVER_KINDS[serverType ?? 'vanilla'].content) {
    case 'plugins':
      return {
        selectedPlugins: normalizeGeyserPluginSelection(buildPreparePluginRows(version, extras)),
      };
    case 'mods':
      return {
        additionalMods,
        curseForgeAdditionalMods,
        ...(isPackChosen(config) && {
          isModrinth: config.isModrinth,
          modpackPath: config.modpackPath?.trim() || undefined,
          modpackName: config.modpackName,
          modpackProjectId: config.modpackProjectId,
          modpackVersionId: config.modpackVersionId,
          modpackVersionName: config.modpackVersionName,
          modpackZipUrl: config.modpackZipUrl,
          modpackClientFileId: config.modpackClientFileId,
          modpackIconUrl: config.modpackIconUrl,
        }),
      };
    default:
      return {};
  }
}

/** The request that makes the control service prepare the folder of a new server. */
export const buildMcCreateBody = (server: ServerRecord, config: WizardConfig): PrepareRequest => ({
  serverType: server.serverType,
  minecraftVersion: server.version,
  loaderType: loaderAmong(server.serverType),
  loaderVersion: server.loaderVersion,
  installerVersion: server.installerVersion,
  selectedPaperBuild: server.paperBuild,
  javaPath: server.javaPath,
  worldSeed: config.worldSeed,
  worldType: config.worldType && worldTypeOf(config),
  ...(config.importedWorld && {
    isImportedWorld: true,
    worldPath: config.worldPath,
    worldName: config.worldName,
  }),
  ...wantedContent(server, config),
});

/**
 * Adds the requested mods and plugins to the record, so that later starts can complete them and players can install
 * them.
 */
export function withContent<Server extends ServerRecord>(server: Server, request: PrepareRequest): Server {
  const { selectedPlugins } = request;
  // The record names files only by their ids, because addresses expire.
  const mods = requiredModsOf(server.version ?? '', request).map(
    ({ fileUrl: _url, sha512: _digest, ...row }) => row,
  );
  return {
    ...server,
    ...(selectedPlugins?.length && { selectedPlugins: selectedPlugins as readonly SelectedPlugin[] }),
    ...(mods.length > 0 && { required_mods: mods, isModpack: mods.some(({ type }) => type === 'modpack') }),
  };
}

/** Whether a message is a default text that may be replaced, unlike the text of a modpack's author. */
export const isUsualMotd = (motd: string): boolean =>
  /^(?:Hosted using \S+ :\)|A Minecraft Server)?$/.test(motd);

/** The name and description of a new server in the game's server list. */
export function nameProperties(server: ServerRecord) {
  const { name, serverType } = server;
  const motd = formatMotdWithVariables(DEFAULT_MOTD_TEMPLATE, { serverName: name, serverType });
  return {
    motd: readsOnlyCharacterCodes(server) ? stripMinecraftFormatting(motd) : motd,
    ...(editionOf(serverType) === 'bedrock' && { 'server-name': name }),
  };
}

/** Adds the version of a Bedrock server, which is known only after its download. */
export async function withBedrockVersion<Server extends ServerRecord & { readonly serverPath: string }>(
  server: Server,
): Promise<Server> {
  if (server.version || editionOf(server.serverType) !== 'bedrock') return server;
  const noted = await readFile(join(server.serverPath, 'bedrock-version.json'), 'utf8').catch(() => '{}');
  const { version }: { version?: unknown } = JSON.parse(noted);
  return typeof version === 'string' ? { ...server, version } : server;
}
