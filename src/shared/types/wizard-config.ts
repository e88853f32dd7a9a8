import type { BackupFrequency, ServerType } from './server-record';

/** What the user has chosen for a new server. What is left open here, the host decides. */
export interface WizardConfig {
  readonly serverType: ServerType;
  readonly serverName?: string;
  /** The new server's own folder, which is empty or does not exist yet. */
  readonly serverDirectory: string;

  readonly selectedMinecraftVersion?: string;
  readonly selectedPaperBuild?: number;
  readonly selectedFabricLoaderVersion?: string;
  readonly selectedFabricInstallerVersion?: string;
  readonly selectedQuiltLoaderVersion?: string;
  readonly selectedQuiltInstallerVersion?: string;
  readonly selectedForgeLoaderVersion?: string;
  readonly selectedNeoForgeLoaderVersion?: string;

  /** In megabytes. */
  readonly ram: number;
  /** An executable. Where there is none, such as "jdk-21", that major version is installed first. */
  readonly javaPath: string;
  readonly javaMajorVersion?: number;

  readonly worldSeed?: string;
  readonly worldType?: string;
  readonly gamemode?: string;
  /** A world of the user's is copied into the server. */
  readonly importedWorld?: boolean;
  readonly worldPath?: string;
  readonly worldName?: string;

  readonly autoBackupEnabled?: boolean;
  readonly backupFrequency?: BackupFrequency;
  readonly maxBackupsToKeep?: number;
  /** The product's own mod with items and blocks. */
  readonly enableQuorlContent?: boolean;
}
