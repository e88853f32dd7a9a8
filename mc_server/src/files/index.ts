export {
  copyDirRecursive,
  extractZip,
  floorMtimeMs,
  listFilesRecursive,
  normalizeRelPath,
  readFileChangeHistory,
  recordFileWrite,
  sameMtimeMs,
  writeJsonListFile,
} from './operations';
