export { checkContentMod, convertsToFabric, needsContentMod, syncContentMod } from './content-mod';
export { syncGeyserAssets } from './geyser-assets';
