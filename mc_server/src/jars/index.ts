export { resolvePaperBuild, resolveVanillaServerUrl } from './catalogues';
export {
  downloadFileStreaming,
  downloadToFolder,
  downloadWithProgress,
  type FetchOptions,
  fetchFile,
  type OnStage,
  progressTexts,
} from './download';
export { downloadServerJar, ensurePaperclipCache, type ServerJarUpdate, updateServerJar } from './server-jar';
