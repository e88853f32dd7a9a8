export { writeBasicFiles } from './basic-files';
export {
  buildPreparePluginRows,
  FIXED_GEYSER_PLUGIN_ROWS,
  isGeyserPlugin,
  normalizeGeyserPluginSelection,
} from './plugins';
export type { Preparation } from './preparation';
export { preparePaper, prepareVanilla } from './servers';
