export { installLoader, installRequestedLoader } from './install-loader';
export { runInstaller } from './installer-process';
export { prepareFabric, prepareForge, prepareNeoForge, prepareQuilt } from './preparations';
export { syncPrepareRequiredMods } from './required-mods';
export { hasLauncherScript } from './start-scripts';
