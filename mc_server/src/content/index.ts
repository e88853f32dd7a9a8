export { type CurseForgeFileRequest, fetchCurseForgeFile } from './curseforge';
export { installModJars, installPluginJars } from './jars';
export { appendDefaultLoaderApiToRequiredModRows, type LoaderContext } from './loader-api';
export {
  fetchModrinthPrimaryJar,
  fetchModrinthVersion,
  type ModrinthFile,
  type ModrinthVersion,
} from './modrinth';
export { registerModRoutes, registerPluginRoutes } from './routes';
export type { JarRow, RequiredModRow } from './rows';
export { type SyncResult, syncRequiredMods, syncSelectedPlugins } from './sync';
