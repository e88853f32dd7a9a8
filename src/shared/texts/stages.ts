import { GAME_LAUNCH_STAGES } from './game-launch-stages';
import { formatPhrase, type Phrase, type PhraseArguments, type PhraseValues } from './phrase';

/** Stages of long work, as the host reports them. The window replaces and translates them like failures. */
export const STAGES = {
  /** Output of other programs, such as a game or the installer of a loader. */
  said: '{{text}}',

  // The two steps of a creation, and the title at its end
  preparingFiles: 'Preparing server files',
  startingMinecraft: 'Starting Minecraft server',
  minecraftReady: 'Minecraft server is ready',
  settingUpTunnel: 'Setting up Playit.gg tunnel',
  restartingForTunnels: 'Restarting the server once, so that everybody finds it',

  // The start of a server
  startingServer: 'Starting server',
  preparingSpawnArea: 'Preparing spawn area',
  endingLeftoverGame: 'This server still runs from before. It saves and ends first.',
  onlyInYourNetwork:
    'Only players in your network can join: the tunnel could not be opened. VezorIvarive keeps trying.',
  bedrockOnlyInYourNetwork:
    'Bedrock players can join in your network only: their tunnel could not be opened. VezorIvarive keeps trying.',

  // Fetching a group's world to this computer
  loadingCloudSettings: 'Loading cloud server settings',
  preparingShared: 'Preparing multihost server',
  downloadingShared: 'Downloading multihost server files',
  finalizingShared: 'Finalizing multihost sync',
  restoringShared: 'Restoring cloud backup…',

  // The folder of a new server
  beginningPreparation: 'Starting server preparation',
  preparationComplete: 'Preparation complete',
  creatingDirectories: 'Creating directories',
  importingWorld: 'Importing world',
  handlingWorld: 'Handling world',
  configuringProperties: 'Configuring server properties',
  downloadingServer: 'Downloading server',
  findingBedrock: 'Fetching latest Bedrock version info',
  downloadingBedrock: 'Downloading Bedrock server',
  extractingBedrock: 'Extracting Bedrock server',
  bedrockReady: 'Bedrock server ready',

  // Any file
  downloading: 'Downloading {{name}}',
  downloadingFile: 'Downloading: {{name}}',
  downloadedFile: 'Downloaded: {{name}}',
  copiedFile: 'Copied: {{name}}',

  // Java
  downloadingJava: 'Downloading Java',
  extractingJava: 'Extracting Java',
  checkingJavaUpdates: 'Checking for Java {{major}} patch updates',
  updatingJava: 'Updating Java {{major}} to {{version}}',
  javaNotUpdated:
    'Could not check or install Java {{major}} updates; checking startup protection with the existing runtime',

  // Loaders, mods and plugins
  installingLoader: 'Installing {{loader}}',
  installingLoaderServer: 'Installing {{loader}} server',
  loaderPrepared: '{{loader}} prepare complete',
  downloadingInstaller: 'Downloading {{loader}} installer',
  downloadingLoaderServer: 'Downloading {{loader}} server',
  runningLoaderInstaller: 'Running {{loader}} server installer...',
  installingMods: 'Installing {{count}} required mod(s) into mods/',
  installingPlugins: 'Installing {{count}} required plugin(s) into plugins/',
  writingGeyserConfig: 'Writing Geyser config',

  // Packs
  extractingModpack: 'Extracting modpack archive...',
  extractingMrpack: 'Extracting .mrpack...',
  extractingMrpackFile: 'Extracting .mrpack file',
  extractingServerPack: 'Extracting server pack zip',
  fetchingFromModrinth: 'Downloading mods from Modrinth...',
  downloadingFromModrinth: 'Downloading mods from Modrinth',
  downloadingMods: 'Downloading mods: {{name}}',
  copyingModpack: 'Copying modpack files into server directory',
  mergingOverrides: 'Merging overrides folder into server root...',
  fetchingModJars: 'CurseForge manifest: fetching mod jars',
  fetchingModLinks: 'Fetching mod download links...',
  manifestRead: 'Parsed manifest: {{name}} — {{count}} mods (MC {{version}} {{loader}})',
  modsInArchive:
    'Server pack manifest ({{count}} paths) — mods are already in the archive; skipping CurseForge downloads',
  packFile: '[{{number}}/{{count}}] {{name}}',
  modByHand: '1 mod requires manual CurseForge download — opening browser…',
  modsByHand: '{{count}} mods require manual CurseForge download — opening browser…',
  packFilePresent: '[{{number}}/{{count}}] {{name}} (already in pack, skipping download)',
  skippingClientMod: 'Skipping 1 client-only mod from manifest',
  skippingClientMods: 'Skipping {{count}} client-only mods from manifest',
  packLayoutReady: 'Done — server pack layout ready',
  overridesMerged: 'Done — overrides merged (no server mods from manifest)',
  packModsInstalled: 'Done — {{count}} mods installed',
  packModsCompleted: 'Done — {{count}} mods downloaded, {{present}} already present from pack',
  runningPackInstaller: 'Running installer: {{name}}',
  ...GAME_LAUNCH_STAGES,
} as const;

type StageCode = keyof typeof STAGES;

/** The progress of a stage: in percent, or in megabytes when the length is unknown. */
type StageProgress = { readonly percent: number } | { readonly megabytes: number };

export type Stage = Phrase<typeof STAGES> & { readonly progress?: StageProgress };

/** Called at each stage of long work. */
export type OnStage = (stage: Stage) => void;

export const stageOf = <Code extends StageCode>(
  code: Code,
  ...[values]: PhraseArguments<typeof STAGES, Code>
): Stage => ({ code, values: (values ?? {}) as PhraseValues }) as Stage;

/** Adds the progress to a sentence, as in "Downloading server 45%". */
export function withProgress(sentence: string, progress: StageProgress | undefined): string {
  if (!progress) return sentence;
  return 'percent' in progress
    ? `${sentence} ${progress.percent}%`
    : `${sentence} (${progress.megabytes.toFixed(1)} MB)`;
}

/** The English text of a stage, for logs and for callers that do not know the codes. */
export const formatStage = (stage: Stage): string =>
  withProgress(formatPhrase(STAGES, stage), stage.progress);
