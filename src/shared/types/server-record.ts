import type { Failure } from '../texts/failures';

/** The current state of a server. */
export type ServerStatus = 'offline' | 'starting' | 'online' | 'stopping';

/** The software of a server. A modpack server has the type of its loader. */
export type ServerType = 'vanilla' | 'paper' | 'fabric' | 'forge' | 'neoforge' | 'quilt' | 'bedrock';

export type LoaderType = 'fabric' | 'quilt' | 'forge' | 'neoforge';

export interface ServerTunnelLink {
  readonly tunnelId: string;
  /** The main tunnel: players of this kind receive its address. */
  readonly mainJava?: boolean;
  readonly mainBedrock?: boolean;
  readonly mainVoiceChat?: boolean;
}

/** Why a server lacks tunnels that it should have. */
export interface MissingTunnels {
  readonly reason: Failure;
  /** The agent and the plan of the tunnel account at that time. Another account may have no such reason. */
  readonly agentId?: string;
  readonly hasPremium?: boolean;
}

/** A mod or the modpack of a server, for the server itself or for its players. */
export interface RequiredModRow {
  readonly type: string;
  readonly source: string;
  readonly id: string;
  readonly name: string;
  readonly fileName: string;
  readonly projectId?: string;
  readonly versionId?: string;
  readonly fileID?: string;
  readonly modVersion?: string;
  readonly mcVersion?: string;
  readonly versionNumber?: string;
  readonly icon_url?: string;
  /** Absent and "both" are equal: the server runs the mod and players need it. */
  readonly modScope?: 'server' | 'client' | 'both';
  readonly supportedMcVersions?: readonly string[];
  readonly loader?: string;
  /** Only false means that the file is in the folder of disabled mods. */
  readonly enabled?: boolean;
  readonly slug?: string;
  readonly description?: string;
}

/** A mod or plugin that was switched on or off. */
export interface ContentSwitch {
  readonly source: string;
  readonly id: string;
  readonly enabled: boolean;
}

/** A plugin of a Paper server. */
export interface SelectedPlugin {
  readonly pluginSource: 'modrinth' | 'curseforge' | 'custom';
  readonly projectId: string;
  readonly slug: string;
  readonly name: string;
  readonly versionId: string;
  readonly fileName: string;
  readonly fileUrl?: string;
  /** The expected digest of the file, if the catalogue publishes one. */
  readonly sha512?: string;
  readonly iconUrl?: string;
  /** Only false means that the file is in the folder of disabled plugins. */
  readonly enabled?: boolean;
  readonly gameVersion?: string;
  readonly supportedMcVersions?: readonly string[];
}

/** The resource pack that a server offers its players. */
export interface ResourcePackRecord {
  readonly id: string;
  readonly url: string;
  readonly sha1: string;
  readonly size: number;
  /** A secret in records of earlier versions. It is now stored separately. */
  readonly deleteToken?: string;
  readonly fileName: string;
  readonly packName: string;
  readonly iconDataUri?: string;
  readonly uploadedAt: string;
  readonly localPath?: string;
}

export type BackupFrequency = 'perminute' | 'hourly' | 'every6hours' | 'daily' | 'weekly' | 'custom';

/** The stored record of a server. Numeric times are milliseconds since 1970. */
export interface StoredServer {
  /** Never changes. */
  readonly id: string;
  readonly name: string;
  readonly serverPath?: string;
  readonly backupPath?: string;
  /** Folders with further backups. Their drives were disconnected when the user chose another folder. */
  readonly leftBackupPaths?: readonly string[];
  /** The folder of an imported world. */
  readonly worldName?: string;
  readonly isImportedWorld?: boolean;
  readonly createdAt?: string;

  readonly serverType?: ServerType;
  readonly version?: string;
  readonly loaderType?: LoaderType;
  readonly loaderVersion?: string;
  readonly installerVersion?: string;
  readonly paperBuild?: number;

  readonly javaPath?: string;
  /** The version of the last successful run. The other fields may already describe the next start. */
  readonly playedVersion?: string;
  readonly playedJavaPath?: string;
  /** In megabytes. */
  readonly ram?: number;
  readonly jvmArgs?: readonly string[];
  /** Absent counts as true. */
  readonly enableNogui?: boolean;
  /** The process id of the last run. That process may have ended, and its id may belong to another program. */
  readonly pid?: number;
  /** The state when the record was written. The current state is stored elsewhere. */
  readonly status?: string;
  readonly lastActive?: number;
  readonly lastStartedAt?: number;
  readonly lastStoppedAt?: number;
  readonly startOnAppLaunch?: boolean;
  readonly autoRestartOnCrash?: boolean;
  readonly port?: number;
  readonly bedrockPort?: number;
  /** A copy before its first start: its files still contain the ports of the original server. */
  readonly isFreshCopy?: boolean;
  readonly maxPlayers?: number;
  readonly motd?: string;
  readonly difficulty?: string;
  readonly gamemode?: string;

  readonly tunnels?: readonly ServerTunnelLink[];
  /** Absent if the user does not want the main tunnels that are missing. */
  readonly missingTunnels?: MissingTunnels;
  /** The public address of the main tunnel, updated by the server list itself. */
  readonly server_url?: string;
  /** Absent counts as "invite". */
  readonly visibility?: 'public' | 'invite';

  readonly selectedPlugins?: readonly SelectedPlugin[];
  readonly required_mods?: readonly RequiredModRow[];
  /** Jars that the user has removed from the list but that are not deleted yet. */
  readonly removedJars?: readonly string[];
  /** Mods and plugins that another member has switched on or off, and whose jars are not moved yet. */
  readonly pendingSwitches?: readonly ContentSwitch[];
  /** Choices for a shared server that was set up on this computer, in the wizard's format. */
  readonly additionalMods?: readonly Readonly<Record<string, unknown>>[];
  readonly curseForgeAdditionalMods?: readonly Readonly<Record<string, unknown>>[];
  /** Installs the content mod: the product's own mod with items and blocks, called "Quorl Content" in the window. */
  readonly vezorivariveContentEnabled?: boolean;
  /** These three are only kept for earlier versions: how a vanilla server runs the content mod with Fabric. */
  readonly vezorivariveContentVanillaIdentity?: boolean;
  readonly vezorivariveContentVanillaFabricShimActive?: boolean;
  readonly vezorivariveContentVanillaShimVersion?: string;
  /** Absent counts as true. */
  readonly manageGeyserConfig?: boolean;
  readonly geyserConfigPatchPromptDismissed?: boolean;
  readonly resourcePack?: ResourcePackRecord;
  /** A data URI; empty when the user has chosen no icon. */
  readonly icon?: string;

  readonly autoBackupEnabled?: boolean;
  readonly backupFrequency?: BackupFrequency;
  readonly customBackupIntervalValue?: number;
  readonly customBackupIntervalUnit?: 'minutes' | 'hours' | 'days';
  readonly maxBackupsToKeep?: number;
  readonly nextAutoBackup?: string | null;
  /** After a crash, no automatic backup is made before this time. */
  readonly autoBackupWaitsUntil?: string | null;

  /** The id of the server's row at the backend. */
  readonly supabaseLocalServerId?: string;
  /** With this and the id above, the server is shared. */
  readonly supabaseUserId?: string;
  readonly lastUploaded?: string;
  /** The server was set up as a copy of a shared world that is not downloaded yet. */
  readonly multihostSetupPending?: boolean;
  /** True while the server is linked to a shared world. Earlier versions read it. */
  readonly account_locked?: boolean;
}

/** A server as other code reads it: the stored record plus values from its folder. */
export interface ServerRecord extends StoredServer {
  readonly vezorivariveContentEnabled: boolean;
  readonly isModpack: boolean;
  /** The folder contains a start script, which is used to start the server. */
  readonly hasCustomStartScript: boolean;
}

/** New values for some fields; undefined removes a field. */
export type ServerChange = Partial<Omit<StoredServer, 'id'>>;
