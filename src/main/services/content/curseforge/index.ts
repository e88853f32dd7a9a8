/*
 * Gives other modules one entry to the CurseForge functions, and registers the handlers for
 * downloads, the creation cache and pack extraction in one call.
 */
import { registerCreationCache, registerDownloads, registerPackExtraction } from './handlers';

export { downloadCfFileViaBrowser, openCfBrowserDownload } from './by-hand';
export {
  enrichCurseForgeModEntriesForMcServer,
  enrichSelectedPluginsCfForMcServer,
  holdCurseForgeFiles,
  withCurseForgeFiles,
} from './install';

export function registerCurseForgeHandlers(): void {
  registerDownloads();
  registerCreationCache();
  registerPackExtraction();
}
