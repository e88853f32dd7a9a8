export { type InstallerRun, runInstaller } from './installerProcess';
export {
  type ChosenLoader,
  type InstallResult,
  installLoader,
  installRequestedLoader,
  type LoaderInstallation,
} from './installLoader';
export { prepareFabric, prepareForge, prepareNeoForge, prepareQuilt } from './preparations';
export { buildPrepareRequiredMods, syncPrepareRequiredMods } from './requiredMods';
export { hasLauncherScript, isLauncherScript } from './startScripts';
