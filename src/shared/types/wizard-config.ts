import type { BackupFrequency, LoaderType, SelectedPlugin, ServerType } from './server-record';

/** A mod for a new server; on Paper, a plugin. */
export interface SelectedModRow {
  readonly id: string;
  readonly name: string;
  readonly slug?: string;
  /** Only those from elsewhere than Modrinth need one. */
  readonly source?: string;
  readonly projectId?: string;
  readonly versionId?: string;
  readonly fileName: string;
  readonly fileUrl?: string;
  /** What the file must have, where its catalogue says so. */
  readonly sha512?: string;
  readonly mcVersion?: string;
  readonly supportedMcVersions?: readonly string[];
  readonly loader?: string;
  readonly icon_url?: string;
}

/** A mod or plugin from CurseForge, whose file has been downloaded already. */
export interface CurseForgeModEntry {
  readonly source: 'curseforge';
  readonly projectId: number;
  readonly fileID: number;
  readonly slug: string;
  readonly modName: string;
  readonly fileName: string;
  readonly mcVersion?: string;
  readonly supportedMcVersions?: readonly string[];
  readonly loader?: string;
  readonly projectType?: string;
  readonly icon_url?: string;
}

/** A ".jar" file from the user's computer. */
export interface CustomJarFile {
  readonly name: string;
  readonly filePath: string;
}

/** The loader's own versions, or the build, of what a server runs. */
export interface ProgramVersions {
  readonly selectedPaperBuild?: number;
  readonly selectedFabricLoaderVersion?: string;
  readonly selectedFabricInstallerVersion?: string;
  readonly selectedQuiltLoaderVersion?: string;
  readonly selectedQuiltInstallerVersion?: string;
  /** With the game's version in it, as the catalogue writes it. */
  readonly selectedForgeLoaderVersion?: string;
  readonly selectedNeoForgeLoaderVersion?: string;
}

/** The pack that a server is made from. */
interface ModpackChoice {
  readonly isModpack?: boolean;
  /** The loader that the pack needs. */
  readonly loaderType?: LoaderType;
  /** It comes from Modrinth, or from a ".mrpack" file. */
  readonly isModrinth?: boolean;
  /** A file on the user's computer; empty for a pack from a catalogue. */
  readonly modpackPath?: string;
  readonly modpackName?: string;
  readonly modpackProjectId?: string;
  readonly modpackVersionId?: string;
  readonly modpackVersionName?: string;
  readonly modpackZipUrl?: string;
  readonly modpackSlug?: string;
  readonly modpackClientFileId?: string;
  readonly modpackIconUrl?: string;
  /** Those that the pack is made for; no others are offered. */
  readonly modpackSupportedMcVersions?: readonly string[];
}

/** What a server gets beside its program and the contents of its pack. */
interface ExtraContent {
  readonly additionalMods?: readonly SelectedModRow[];
  readonly curseForgeAdditionalMods?: readonly CurseForgeModEntry[];
  readonly customJarFiles?: readonly CustomJarFile[];
  /** On Paper, the two plugins that let Bedrock players in. */
  readonly selectedPlugins?: readonly SelectedPlugin[];
}

interface WorldChoice {
  readonly worldSeed?: string;
  /** "default", "flat", "large_biomes", "amplified" or "legacy". */
  readonly worldType?: string;
  readonly gamemode?: string;
  readonly forceGamemode?: boolean;
  /** A world of the user's is copied into the server. */
  readonly importedWorld?: boolean;
  readonly worldPath?: string;
  readonly worldName?: string;
}

/** What the user has chosen for a new server. What is left open here, the host decides. */
export interface WizardConfig extends ProgramVersions, ModpackChoice, ExtraContent, WorldChoice {
  /** For a modpack, that of its loader. */
  readonly serverType: ServerType;
  /** It runs a mod loader. */
  readonly isModded?: boolean;
  readonly selectedMinecraftVersion?: string;

  readonly serverName?: string;
  /** The folder in which the new server's own one is made. */
  readonly baseServerDirectory?: string;
  /** The new server's own folder, which is empty or does not exist yet. */
  readonly serverDirectory: string;

  /** In megabytes. Less than 512 means that none has been chosen yet. */
  readonly ram: number;
  /** An executable. Where there is none, such as "jdk-21", that major version is installed first. */
  readonly javaPath: string;
  readonly javaVersion?: string;
  readonly javaMajorVersion?: number;

  readonly autoBackupEnabled?: boolean;
  readonly backupFrequency?: BackupFrequency;
  readonly maxBackupsToKeep?: number;
  /** The product's own mod with items and blocks. */
  readonly enableQuorlContent?: boolean;

  /** Only false means that the server gets no public address. */
  readonly enableTunnelProvisioning?: boolean;
  readonly tunnelRegion?: string;
  readonly tunnelType?: string;
}

/** New values for some fields; one that is undefined is removed. */
export type WizardConfigChange = Partial<WizardConfig>;

/** What the wizard offers to create. */
export type WizardServerType = ServerType | 'modpack';

/** The steps of the wizard, in their order. */
export type WizardStepId = 'flavor' | 'modpack' | 'plugins' | 'world' | 'performance' | 'review';
