export { resolvePaperBuild, resolveVanillaServerUrl } from './catalogues';
export {
  downloadFileStreaming,
  downloadToFolder,
  downloadWithProgress,
  type FetchOptions,
  type OnStage,
} from './download';
export { downloadServerJar, ensurePaperclipCache, type ServerJarUpdate, updateServerJar } from './serverJar';
