export { fetchCurseForgeFile } from './curseforge';
export { moveJarFile } from './download-jar';
export { MissingJars, MODS, putModpackJars } from './jars';
export {
  fetchModrinthVersion,
  type ModrinthVersion,
} from './modrinth';
export { registerModRoutes, registerPluginRoutes } from './routes';
export { syncRequiredMods, syncSelectedPlugins } from './sync';
