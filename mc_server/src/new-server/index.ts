export type { CurseForgeMod, ModrinthMod, PluginRow, PrepareRequest } from '#shared/types/prepare-request';
export { writeBasicFiles } from './basic-files';
export {
  buildPreparePluginRows,
  FIXED_GEYSER_PLUGIN_ROWS,
  isGeyserPlugin,
  normalizeGeyserPluginSelection,
} from './plugins';
export type { Preparation } from './preparation';
export { preparePaper, prepareVanilla } from './servers';
export {
  beginServerFolder,
  isWithin,
  placeOf,
  playerDataFiles,
  replaceFolder,
  resetWorldFolder,
  safeWorldFolderName,
} from './worlds';
