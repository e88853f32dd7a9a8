export {
  type ChosenLoader,
  type InstallResult,
  installLoader,
  installRequestedLoader,
  type LoaderInstallation,
} from './install-loader';
export { type InstallerRun, runInstaller } from './installer-process';
export { prepareFabric, prepareForge, prepareNeoForge, prepareQuilt } from './preparations';
export { syncPrepareRequiredMods } from './required-mods';
export { hasLauncherScript, isLauncherScript } from './start-scripts';
