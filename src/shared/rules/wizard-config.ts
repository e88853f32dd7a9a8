import type { ServerType } from '../types/server-record';
import type {
  WizardConfig,
  WizardConfigChange,
  WizardServerType,
  WizardStepId,
} from '../types/wizard-config';
import { canHaveTunnel, editionOf, SERVER_KINDS, serverKindOf } from './server-kinds';

export const DEFAULT_NEW_SERVER_BACKUP = {
  autoBackupEnabled: true,
  backupFrequency: 'every6hours',
  maxBackupsToKeep: 3,
} as const satisfies WizardConfigChange;

const isModdedType = (serverType: unknown): boolean => serverKindOf(serverType)?.loader !== undefined;

/** The settings of a new server before any choice. */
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

/** The choice on the first step, since a modpack server has the type of its loader. */
export const wizardServerTypeOf = ({ isModpack, serverType }: WizardConfig): WizardServerType =>
  isModpack && isModdedType(serverType) ? 'modpack' : serverType;

/** Selects a type of server. A modpack counts as a Fabric server until its loader is known. */
export const choosingServerType = (type: WizardServerType): WizardConfigChange =>
  type === 'modpack'
    ? { serverType: 'fabric', loaderType: undefined, isModded: true, isModpack: true }
    : { serverType: type, isModded: isModdedType(type), isModpack: false };

/** Choices that apply to one type of server only. */
const RESET_WITH_TYPE = {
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

/** Whether the change only adds the loader of a chosen pack, which stays the same pack. */
const onlyAddsPackLoader = (config: WizardConfig, change: WizardConfigChange): boolean =>
  config.isModpack === true &&
  change.isModpack !== false &&
  isModdedType(config.serverType) &&
  isModdedType(change.serverType) &&
  TELLS_LOADER.some((field) => field in change);

/** Whether a change selects another kind of server, so that most choices are reset. */
export function changesServerType(config: WizardConfig, change: WizardConfigChange): boolean {
  if (onlyAddsPackLoader(config, change)) return false;
  const isOtherType = Boolean(change.serverType) && change.serverType !== config.serverType;
  const turnsIntoPack = 'isModpack' in change && Boolean(change.isModpack) !== Boolean(config.isModpack);
  return isOtherType || turnsIntoPack;
}

/** Whether the content mod is switched off by default. Modded servers offer it, but start without it. */
const startsWithoutContent = ({ isModpack, isModded, serverType }: WizardConfig): boolean =>
  isModpack === true || isModded === true || isModdedType(serverType) || editionOf(serverType) === 'bedrock';

/** Returns a changed copy of the settings. */
export function changeWizardConfig(config: WizardConfig, change: WizardConfigChange): WizardConfig {
  if (!changesServerType(config, change)) return { ...config, ...change };
  const next = { ...config, ...RESET_WITH_TYPE, ...change };
  return startsWithoutContent(next) && !('enableQuorlContent' in change)
    ? { ...next, enableQuorlContent: false }
    : next;
}

/** Whether the new server gets a public address. */
export const wantsTunnel = ({ serverType, enableTunnelProvisioning }: WizardConfig): boolean =>
  enableTunnelProvisioning !== false && canHaveTunnel(SERVER_KINDS[serverType]);

/** The part of a step that determines the order of the wizard. */
export interface StepRule {
  readonly id: WizardStepId;
  /** Whether a server has this step; absent for all servers. */
  readonly isFor?: (config: WizardConfig) => boolean;
}

/** Selects or clears the game version, and removes content that was chosen for another version. */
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

/** The steps for a server in their order. */
export const stepsFor = <Step extends StepRule>(
  steps: readonly Step[],
  config: WizardConfig,
): readonly Step[] => steps.filter(({ isFor }) => isFor?.(config) ?? true);

/** The next or previous step; at either end, the same step. */
export function adjacentStep(
  steps: readonly StepRule[],
  config: WizardConfig,
  current: WizardStepId,
  distance: 1 | -1,
): WizardStepId {
  const ids = stepsFor(steps, config).map(({ id }) => id);
  return ids[ids.indexOf(current) + distance] ?? current;
}

const GAME_AND_JAVA = ['selectedMinecraftVersion', 'javaPath'] as const;

/** The required choices. The Bedrock edition offers only its newest version. */
const NEEDED: Readonly<Record<ServerType, readonly (keyof WizardConfig)[]>> = {
  vanilla: GAME_AND_JAVA,
  paper: [...GAME_AND_JAVA, 'selectedPaperBuild'],
  fabric: [...GAME_AND_JAVA, 'selectedFabricLoaderVersion', 'selectedFabricInstallerVersion'],
  quilt: [...GAME_AND_JAVA, 'selectedQuiltLoaderVersion', 'selectedQuiltInstallerVersion'],
  forge: [...GAME_AND_JAVA, 'selectedForgeLoaderVersion'],
  neoforge: [...GAME_AND_JAVA, 'selectedNeoForgeLoaderVersion'],
  bedrock: [],
};

/** Whether the versions of the game and the program are chosen, and the Java version to run them. */
export const hasAllVersions = (config: WizardConfig): boolean =>
  NEEDED[config.serverType].every((field) => Boolean(config[field]));
