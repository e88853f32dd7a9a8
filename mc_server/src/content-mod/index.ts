export { convertsToFabric, hasContentMod, syncContentMod } from './content-mod';
export { syncGeyserAssets } from './geyser-assets';
