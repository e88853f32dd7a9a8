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
  readPropertyValue,
  readServerPort,
  readServerProperty,
  updateServerProperties,
} from './properties';
export { deletePlayerFiles, registerFileRoutes } from './routes';
