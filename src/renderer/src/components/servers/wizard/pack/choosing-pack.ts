import { choosingGameVersion } from '#shared/rules/wizard-config';
import type { ChosenPack } from '#shared/types/contract/content/packs';
import type { LoaderType } from '#shared/types/server-record';
import type { WizardConfig, WizardConfigChange } from '#shared/types/wizard-config';

/**
 * Clears the data of the previous modpack. The new server still runs a modpack; until its loader is known,
 * the type is Fabric.
 */
const NO_PACK = {
  isModpack: true,
  isModded: true,
  isModrinth: false,
  serverType: 'fabric',
  loaderType: undefined,
  selectedMinecraftVersion: undefined,
  selectedFabricLoaderVersion: undefined,
  selectedFabricInstallerVersion: undefined,
  selectedQuiltLoaderVersion: undefined,
  selectedQuiltInstallerVersion: undefined,
  selectedForgeLoaderVersion: undefined,
  selectedNeoForgeLoaderVersion: undefined,
  modpackPath: '',
  modpackName: '',
  modpackProjectId: undefined,
  modpackVersionId: undefined,
  modpackVersionName: undefined,
  modpackZipUrl: undefined,
  modpackSlug: undefined,
  modpackClientFileId: undefined,
  modpackIconUrl: undefined,
  modpackSupportedMcVersions: undefined,
} as const satisfies WizardConfigChange;

export const removingPack = (): WizardConfigChange => NO_PACK;

/** The loader version that the modpack was made with, since its mods may not support another. */
export function choosingLoaderVersion({
  loader,
  loaderVersion,
  minecraftVersion,
}: Pick<ChosenPack, 'loader' | 'loaderVersion' | 'minecraftVersion'>): WizardConfigChange {
  if (!loaderVersion) return {};
  // The catalogue's versions of Forge begin with the game version, but modpacks often leave it out.
  const hasGameVersion = loaderVersion.startsWith(`${minecraftVersion}-`);
  switch (loader) {
    case 'fabric':
      return { selectedFabricLoaderVersion: loaderVersion };
    case 'quilt':
      return { selectedQuiltLoaderVersion: loaderVersion };
    case 'neoforge':
      return { selectedNeoForgeLoaderVersion: loaderVersion };
    case 'forge':
      return {
        selectedForgeLoaderVersion: hasGameVersion ? loaderVersion : `${minecraftVersion}-${loaderVersion}`,
      };
    default:
      return {};
  }
}

/** The configuration change for a modpack on this computer. */
export const choosingOwnPack = (pack: ChosenPack): WizardConfigChange => ({
  ...NO_PACK,
  isModrinth: pack.isModrinth === true,
  modpackPath: pack.path,
  modpackName: pack.title ?? pack.name,
  ...(pack.loader && { serverType: pack.loader, loaderType: pack.loader }),
  ...(pack.minecraftVersion && {
    selectedMinecraftVersion: pack.minecraftVersion,
    modpackSupportedMcVersions: [pack.minecraftVersion],
    ...choosingLoaderVersion(pack),
  }),
});

export const correctingLoader = (loader: LoaderType): WizardConfigChange => ({
  serverType: loader,
  loaderType: loader,
});

export const correctingVersion = (config: WizardConfig, version: string): WizardConfigChange => ({
  ...choosingGameVersion(config, version),
  modpackSupportedMcVersions: [version],
});

/** Whether the requirements of the chosen modpack are known. */
export const hasPackRequirements = ({
  modpackPath,
  modpackProjectId,
  loaderType,
  selectedMinecraftVersion,
}: WizardConfig): boolean =>
  Boolean((modpackPath || modpackProjectId) && loaderType && selectedMinecraftVersion);
