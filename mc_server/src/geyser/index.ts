export { ensureModdedGeyserConfig, letBedrockPlayersChat, patchGeyserAuthType } from './configuration';
export { configPathOf, detectInstalledGeyser, FLAVOURS, type GeyserFlavour } from './flavours';
export { installMissingPlugins, installPaperGeyserAndFloodgate } from './installation';
export { registerGeyserRoutes } from './routes';
export { updateInstalledGeyser } from './updates';
