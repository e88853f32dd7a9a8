import { STAGES } from '#shared/texts/stages';

type StageCode = keyof typeof STAGES;

/** Texts for players where the host's line is written for its log. */
const PLAYER_TEXTS = {
  preparingShared: 'Preparing the shared server',
  downloadingShared: 'Downloading the files of the shared server',
  finalizingShared: 'Completing the download',

  handlingWorld: 'Preparing the world',
  javaNotUpdated: 'Java {{major}} could not be updated, so the present version stays',
  loaderPrepared: '{{loader}} is ready',
  installingMods: 'Installing mods ({{count}})',
  installingPlugins: 'Installing plugins ({{count}})',
  writingGeyserConfig: 'Setting up Geyser',

  extractingServerPack: 'Extracting the modpack',
  mergingOverrides: 'Copying the settings of the modpack...',
  fetchingModJars: 'Downloading mods from CurseForge',
  manifestRead: '{{name}}: {{count}} mods for Minecraft {{version}} ({{loader}})',
  modsInArchive: 'The modpack contains its mods, so none are downloaded',
  skippingClientMod: 'Leaving out 1 mod that only players need',
  skippingClientMods: 'Leaving out {{count}} mods that only players need',
  packLayoutReady: 'Done — the modpack is ready',
  overridesMerged: 'Done — the modpack has no mods for the server',

  syncingClientMods: 'Comparing your mods with those of the server…',
  clientModsReady: 'Your mods are ready.',
  downloadingClientMrpack: 'Downloading the modpack. This can take several minutes…',
  preparingClientCfPack: 'Downloading the modpack from CurseForge…',
} as const satisfies { readonly [Code in StageCode]?: string };

export const enStages = { ...STAGES, ...PLAYER_TEXTS };
