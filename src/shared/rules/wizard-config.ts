import type { ServerType } from '../types/server-record';
import type {
  WizardConfig,
  WizardConfigChange,
  WizardServerType,
  WizardStepId,
} from '../types/wizard-config';
import { canHaveTunnel, SERVER_KINDS, serverKindOf } from './server-kinds';

export const DEFAULT_NEW_SERVER_BACKUP = {
  autoBackupEnabled: true,
  backupFrequency: 'every6hours',
  maxBackupsToKeep: 3,
} as const satisfies WizardConfigChange;

const isModdedType = (serverType: unknown): boolean => serverKindOf(serverType)?.loader !== undefined;

/** A server for which nothing has been chosen yet. */
export const getInitialServerConfig = (defaultServerDirectory = ''): WizardConfig => ({
  ...DEFAULT_NEW_SERVER_BACKUP,
  serverType: 'vanilla',
  isModded: false,
  isModrinth: false,
  ram: 4,
  javaPath: '',
  baseServerDirectory: defaultServerDirectory,
  serverDirectory: defaultServerDirectory,
  tunnelType: 'minecraft-java',
  enableTunnelProvisioning: true,
  enableQuorlContent: false,
  gamemode: 'survival',
  forceGamemode: false,
});

/** What the user picked on the first step: a modpack server carries the type of its loader. */
export const wizardServerTypeOf = ({ isModpack, serverType }: WizardConfig): WizardServerType =>
  isModpack && isModdedType(serverType) ? 'modpack' : serverType;

/** The change that picks one. A modpack counts as a Fabric server until its loader is known. */
export const choosingServerType = (type: WizardServerType): WizardConfigChange =>
  type === 'modpack'
    ? { serverType: 'fabric', loaderType: undefined, isModded: true, isModpack: true }
    : { serverType: type, isModded: isModdedType(type), isModpack: false };

/** What was chosen for one type of server and means nothing for another. */
const FORGOTTEN_WITH_TYPE = {
  selectedMinecraftVersion: undefined,
  selectedPaperBuild: undefined,
  selectedFabricLoaderVersion: undefined,
  selectedFabricInstallerVersion: undefined,
  selectedQuiltLoaderVersion: undefined,
  selectedQuiltInstallerVersion: undefined,
  selectedNeoForgeLoaderVersion: undefined,
  selectedForgeLoaderVersion: undefined,
  isModpack: undefined,
  isModrinth: undefined,
  loaderType: undefined,
  modpackPath: undefined,
  modpackName: undefined,
  modpackProjectId: undefined,
  modpackVersionId: undefined,
  modpackVersionName: undefined,
  modpackZipUrl: undefined,
  modpackSlug: undefined,
  modpackClientFileId: undefined,
  modpackIconUrl: undefined,
  modpackSupportedMcVersions: undefined,
  additionalMods: undefined,
  curseForgeAdditionalMods: undefined,
  customJarFiles: undefined,
  selectedPlugins: undefined,
  serverName: undefined,
  worldName: undefined,
  worldPath: undefined,
  importedWorld: undefined,
  tunnelType: 'minecraft-java',
  ram: 0,
} as const satisfies WizardConfigChange;

const TELLS_LOADER = [
  'loaderType',
  'modpackProjectId',
  'modpackName',
  'modpackVersionId',
  'modpackVersionName',
  'modpackPath',
  'modpackZipUrl',
  'modpackSlug',
  'modpackClientFileId',
] as const satisfies readonly (keyof WizardConfig)[];

/** A pack that was chosen tells which loader it needs: it stays the same pack. */
const tellsLoaderOfPack = (config: WizardConfig, change: WizardConfigChange): boolean =>
  config.isModpack === true &&
  change.isModpack !== false &&
  isModdedType(config.serverType) &&
  isModdedType(change.serverType) &&
  TELLS_LOADER.some((field) => field in change);

/** Whether a change makes another kind of server of it, for which most has to be chosen anew. */
export function changesServerType(config: WizardConfig, change: WizardConfigChange): boolean {
  if (tellsLoaderOfPack(config, change)) return false;
  const isOtherType = Boolean(change.serverType) && change.serverType !== config.serverType;
  const turnsIntoPack = 'isModpack' in change && Boolean(change.isModpack) !== Boolean(config.isModpack);
  return isOtherType || turnsIntoPack;
}

/** The product's own content is offered to modded servers as well, but they start without it. */
const startsWithoutContent = ({ isModpack, isModded, serverType }: WizardConfig): boolean =>
  isModpack === true || isModded === true || isModdedType(serverType) || serverType === 'bedrock';

/** The record after a change. The one before it stays as it is. */
export function changeWizardConfig(config: WizardConfig, change: WizardConfigChange): WizardConfig {
  if (!changesServerType(config, change)) return { ...config, ...change };
  const next = { ...config, ...FORGOTTEN_WITH_TYPE, ...change };
  return startsWithoutContent(next) && !('enableQuorlContent' in change)
    ? { ...next, enableQuorlContent: false }
    : next;
}

/** Whether the new server is to get a public address. */
export const wantsTunnel = ({ serverType, enableTunnelProvisioning }: WizardConfig): boolean =>
  enableTunnelProvisioning !== false && canHaveTunnel(SERVER_KINDS[serverType]);

/** As much of a step as the way through the wizard depends on. */
export interface StepRule {
  readonly id: WizardStepId;
  /** Which servers have it; absent for all. */
  readonly isFor?: (config: WizardConfig) => boolean;
}

/**
 * The change that picks a version of the game, or leaves it open. What was chosen for another one does not run with it.
 */
export const choosingGameVersion = (config: WizardConfig, version: string | undefined): WizardConfigChange =>
  version === config.selectedMinecraftVersion
    ? {}
    : {
        selectedMinecraftVersion: version,
        selectedPaperBuild: undefined,
        selectedFabricLoaderVersion: undefined,
        selectedFabricInstallerVersion: undefined,
        selectedQuiltLoaderVersion: undefined,
        selectedQuiltInstallerVersion: undefined,
        selectedForgeLoaderVersion: undefined,
        selectedNeoForgeLoaderVersion: undefined,
      };

/** The steps that a server has, out of all in their order. */
export const stepsFor = <Step extends StepRule>(
  steps: readonly Step[],
  config: WizardConfig,
): readonly Step[] => steps.filter(({ isFor }) => isFor?.(config) ?? true);

/** The step before or after one; the same one at either end. */
export function stepBeside(
  steps: readonly StepRule[],
  config: WizardConfig,
  current: WizardStepId,
  distance: 1 | -1,
): WizardStepId {
  const ids = stepsFor(steps, config).map(({ id }) => id);
  return ids[ids.indexOf(current) + distance] ?? current;
}

const GAME_AND_JAVA = ['selectedMinecraftVersion', 'javaPath'] as const;

/** What a server cannot be made without. Of the Bedrock edition there is only the newest version. */
const NEEDED: Readonly<Record<ServerType, readonly (keyof WizardConfig)[]>> = {
  vanilla: GAME_AND_JAVA,
  paper: [...GAME_AND_JAVA, 'selectedPaperBuild'],
  fabric: [...GAME_AND_JAVA, 'selectedFabricLoaderVersion', 'selectedFabricInstallerVersion'],
  quilt: [...GAME_AND_JAVA, 'selectedQuiltLoaderVersion', 'selectedQuiltInstallerVersion'],
  forge: [...GAME_AND_JAVA, 'selectedForgeLoaderVersion'],
  neoforge: [...GAME_AND_JAVA, 'selectedNeoForgeLoaderVersion'],
  bedrock: [],
};

/** Whether the versions of game and program are chosen, and the Java to run them. */
export const hasAllVersions = (config: WizardConfig): boolean =>
  NEEDED[config.serverType].every((field) => Boolean(config[field]));
