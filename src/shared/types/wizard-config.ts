import type { BackupFrequency, LoaderType, SelectedPlugin, ServerType } from './server-record';

/** A mod for a new server; on Paper, a plugin. */
export interface SelectedModRow {
  readonly id: string;
  readonly name: string;
  readonly slug?: string;
  /** Only required for sources other than Modrinth. */
  readonly source?: string;
  readonly projectId?: string;
  readonly versionId?: string;
  readonly fileName: string;
  readonly fileUrl?: string;
  /** The expected digest, if the catalogue publishes one. */
  readonly sha512?: string;
  readonly mcVersion?: string;
  readonly supportedMcVersions?: readonly string[];
  readonly loader?: string;
  readonly icon_url?: string;
}

/** A mod or plugin from CurseForge whose file is already downloaded. */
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

/** The version of a server's loader, or the build of its program. */
export interface ProgramVersions {
  readonly selectedPaperBuild?: number;
  readonly selectedFabricLoaderVersion?: string;
  readonly selectedFabricInstallerVersion?: string;
  readonly selectedQuiltLoaderVersion?: string;
  readonly selectedQuiltInstallerVersion?: string;
  /** Includes the game version, as in the catalogue. */
  readonly selectedForgeLoaderVersion?: string;
  readonly selectedNeoForgeLoaderVersion?: string;
}

/** The pack of a new server. */
interface ModpackChoice {
  readonly isModpack?: boolean;
  /** The loader that the pack requires. */
  readonly loaderType?: LoaderType;
  /** Whether the pack is from Modrinth or from a ".mrpack" file. */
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
  /** The game versions that the pack supports; the wizard offers no others. */
  readonly modpackSupportedMcVersions?: readonly string[];
}

/** Content in addition to the server's program and its pack. */
interface ExtraContent {
  readonly additionalMods?: readonly SelectedModRow[];
  readonly curseForgeAdditionalMods?: readonly CurseForgeModEntry[];
  readonly customJarFiles?: readonly CustomJarFile[];
  /** On Paper, the two plugins that admit Bedrock players. */
  readonly selectedPlugins?: readonly SelectedPlugin[];
}

interface WorldChoice {
  readonly worldSeed?: string;
  /** "default", "flat", "large_biomes", "amplified" or "legacy". */
  readonly worldType?: string;
  readonly gamemode?: string;
  readonly forceGamemode?: boolean;
  /** Copies a world of the user to the server. */
  readonly importedWorld?: boolean;
  readonly worldPath?: string;
  readonly worldName?: string;
}

/** The user's choices for a new server. The host chooses missing values. */
export interface WizardConfig extends ProgramVersions, ModpackChoice, ExtraContent, WorldChoice {
  /** For a modpack, the type of its loader. */
  readonly serverType: ServerType;
  /** Whether the server runs a mod loader. */
  readonly isModded?: boolean;
  readonly selectedMinecraftVersion?: string;

  readonly serverName?: string;
  /** The parent of the new server's folder. */
  readonly baseServerDirectory?: string;
  /** The new server's own folder, which must be empty or missing. */
  readonly serverDirectory: string;

  /** In megabytes. Less than 512 means that the user has not chosen yet. */
  readonly ram: number;
  /** An executable. For a missing one such as "jdk-21", that major version is installed first. */
  readonly javaPath: string;
  readonly javaVersion?: string;
  readonly javaMajorVersion?: number;

  readonly autoBackupEnabled?: boolean;
  readonly backupFrequency?: BackupFrequency;
  readonly maxBackupsToKeep?: number;
  /** Installs the content mod, see `StoredServer`. */
  readonly enableQuorlContent?: boolean;

  /** Only false means that the server gets no public address. */
  readonly enableTunnelProvisioning?: boolean;
  readonly tunnelRegion?: string;
  readonly tunnelType?: string;
}

/** New values for some fields; undefined removes a field. */
export type WizardConfigChange = Partial<WizardConfig>;

/** The kinds of server in the wizard. */
export type WizardServerType = ServerType | 'modpack';

/** The steps of the wizard in their order. */
export type WizardStepId = 'flavor' | 'modpack' | 'plugins' | 'world' | 'performance' | 'review';
