export { type JarIdentity, readJarIdentity, readModIds } from '#node/jar-identity';
export type { OnStage } from '#shared/texts/stages';
export { resolvePaperBuild, resolveVanillaServerUrl } from './catalogues';
export {
  downloadToFolder,
  downloadWithProgress,
  type FetchOptions,
  fetchFile,
  tellProgress,
} from './download';
export {
  deleteInstalledJar,
  findJars,
  forgetInstalledJars,
  isUntouched,
  type MakeRoom,
  noteInstalledJars,
  putInstalledJar,
  putInstalledJars,
  readInstalledJars,
  removeInstalledJar,
  removeLeftJars,
  unlistInstalledJars,
} from './record';
export { downloadServerJar, ensurePaperclipCache, updateServerJar } from './server-jar';
