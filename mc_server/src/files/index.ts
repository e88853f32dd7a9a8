export {
  extractZip,
  floorMtimeMs,
  listFilesRecursive,
  normalizeRelPath,
  readFileChangeHistory,
  recordFileWrite,
  sameMtimeMs,
  writeJsonListFile,
} from './operations';
export {
  changeServerProperties,
  parsePropertiesText,
  readPropertyValue,
  readServerPort,
  readServerProperty,
  splitPropertyLine,
} from './properties';
export { deletePlayerFiles, registerFileRoutes } from './routes';
