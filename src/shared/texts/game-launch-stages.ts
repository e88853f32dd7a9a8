/** Stages between pressing Join and the start of the game. Part of the table of all stages. */
export const GAME_LAUNCH_STAGES = {
  launchBegins: 'Starting Minecraft launch...',
  syncingClientMods: '[ValidateMods] Syncing client mods…',
  installingClientPack: 'Installing modpack: {{name}} ({{count}} files)',
  downloadingClientMrpack: '[mrpack] Downloading modpack (.mrpack) — this can take several minutes…',
  preparingClientCfPack: '[CF pack] Preparing client files (file {{fileId}}, project {{projectId}})…',
  clientModsReady: '[ValidateMods] Sync complete.',
  fetchingGame: 'Getting Minecraft {{version}} ready…',
  launchFailed: 'Launch failed: {{detail}}',
  launchCancelled: 'Launch cancelled.',
} as const;
