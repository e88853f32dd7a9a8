export {
  extractZip,
  listFilesRecursive,
  readFileChangeHistory,
  recordFileWrite,
  sameMtimeMs,
  writeJsonListFile,
} from './operations';
export {
  changeServerProperties,
  parsePropertiesText,
  readServerPort,
  readServerProperty,
  updateServerProperties,
} from './properties';
export { deletePlayerFiles, registerFileRoutes } from './routes';
