export { type JarIdentity, readJarIdentity, readModIds } from '#node/jar-identity';
export type { OnStage } from '#shared/texts/stages';
export { resolvePaperBuild, resolveVanillaServerUrl } from './catalogues';
export {
  downloadToFolder,
  downloadWithProgress,
  type FetchOptions,
  fetchFile,
  reportProgress,
} from './download';
export {
  deleteInstalledJar,
  type FindReplacedJars,
  findJars,
  forgetInstalledJars,
  isUntouched,
  listInstalledJars,
  putInstalledJar,
  putInstalledJars,
  readInstalledJars,
  recordInstalledJars,
  removeInstalledJar,
  removeLeftoverJars,
  unlistInstalledJars,
} from './record';
export {
  downloadServerJar,
  ensurePaperclipCache,
  fetchPaperBuild,
  updateServerJar,
} from './server-jar';
