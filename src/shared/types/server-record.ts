/** The live state of a server. */
export type ServerStatus = 'offline' | 'starting' | 'online' | 'stopping';

/** What a server runs. A modpack server carries the type of its loader. */
export type ServerType = 'vanilla' | 'paper' | 'fabric' | 'forge' | 'neoforge' | 'quilt' | 'bedrock';

export type LoaderType = 'fabric' | 'quilt' | 'forge' | 'neoforge';

export interface ServerTunnelLink {
  readonly tunnelId: string;
  /** The tunnel whose address players of this kind are given. */
  readonly mainJava?: boolean;
  readonly mainBedrock?: boolean;
  readonly mainVoiceChat?: boolean;
}

/** A mod, or the modpack, of a server: what it runs, and what its players need. */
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
  /** Absent, like "both": the server runs it and players need it. */
  readonly modScope?: 'server' | 'client' | 'both';
  readonly supportedMcVersions?: readonly string[];
  readonly loader?: string;
  /** Only false means that its file lies in the folder of disabled mods. */
  readonly enabled?: boolean;
  readonly slug?: string;
  readonly description?: string;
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
  /** What the file at that address must have, where its catalogue says so. */
  readonly sha512?: string;
  readonly iconUrl?: string;
  /** Only false means that its file lies in the folder of disabled plugins. */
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
  /** A secret, in records of earlier versions. It is kept apart from the list now. */
  readonly deleteToken?: string;
  readonly fileName: string;
  readonly packName: string;
  readonly iconDataUri?: string;
  readonly uploadedAt: string;
  readonly localPath?: string;
}

export type BackupFrequency = 'perminute' | 'hourly' | 'every6hours' | 'daily' | 'weekly' | 'custom';

/** What is stored of a server. Times in numbers are milliseconds since 1970. */
export interface StoredServer {
  /** Never changes. */
  readonly id: string;
  readonly name: string;
  readonly serverPath?: string;
  readonly backupPath?: string;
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
  /** What the server ran with when it was last ready for players. The other fields may already name its next start. */
  readonly playedVersion?: string;
  readonly playedJavaPath?: string;
  /** In megabytes. */
  readonly ram?: number;
  readonly jvmArgs?: readonly string[];
  /** Absent counts as true. */
  readonly enableNogui?: boolean;
  /** The game's process as last started; it may be gone, and its number somebody else's. */
  readonly pid?: number;
  /** What was written when the record was made. The live state is kept elsewhere. */
  readonly status?: string;
  readonly lastActive?: number;
  readonly lastStartedAt?: number;
  readonly lastStoppedAt?: number;
  readonly startOnAppLaunch?: boolean;
  readonly autoRestartOnCrash?: boolean;
  readonly port?: number;
  readonly bedrockPort?: number;
  /** A copy that was not started yet: its files name the ports of its original, which keeps them. */
  readonly isFreshCopy?: boolean;
  /** The public address that the application has written into the settings of a Bedrock server. */
  readonly publicAddress?: string;
  readonly maxPlayers?: number;
  readonly motd?: string;
  readonly difficulty?: string;
  readonly gamemode?: string;

  readonly tunnels?: readonly ServerTunnelLink[];
  /** The public address of the main tunnel, kept up to date by the list itself. */
  readonly server_url?: string;
  /** Absent counts as "invite". */
  readonly visibility?: 'public' | 'invite';

  readonly selectedPlugins?: readonly SelectedPlugin[];
  readonly required_mods?: readonly RequiredModRow[];
  /** Jars whose rows the user has removed, until they are deleted. */
  readonly removedJars?: readonly string[];
  /** What was chosen for a shared server that was set up on this machine, as the wizard stores it. */
  readonly additionalMods?: readonly Readonly<Record<string, unknown>>[];
  readonly curseForgeAdditionalMods?: readonly Readonly<Record<string, unknown>>[];
  readonly vezorivariveContentEnabled?: boolean;
  readonly vezorivariveContentVanillaIdentity?: boolean;
  readonly vezorivariveContentVanillaFabricShimActive?: boolean;
  readonly vezorivariveContentVanillaShimVersion?: string;
  /** Absent counts as true. */
  readonly manageGeyserConfig?: boolean;
  readonly geyserConfigPatchPromptDismissed?: boolean;
  readonly resourcePack?: ResourcePackRecord;
  /** A data URI; empty while the user has chosen no icon. */
  readonly icon?: string;

  readonly autoBackupEnabled?: boolean;
  readonly backupFrequency?: BackupFrequency;
  readonly customBackupIntervalValue?: number;
  readonly customBackupIntervalUnit?: 'minutes' | 'hours' | 'days';
  readonly maxBackupsToKeep?: number;
  readonly nextAutoBackup?: string | null;
  /** After a crash: none is made by itself before this time. */
  readonly autoBackupWaitsUntil?: string | null;

  readonly supabaseLocalServerId?: string;
  /** Together with the id above: the server is shared. */
  readonly supabaseUserId?: string;
  readonly lastUploaded?: string;
  readonly multihostSetupPending?: boolean;
  readonly account_locked?: boolean;
}

/** A server as everybody reads it: what is stored, and what only a look at it tells. */
export interface ServerRecord extends StoredServer {
  readonly vezorivariveContentEnabled: boolean;
  readonly isModpack: boolean;
  /** The folder holds a start script, which then starts the server. */
  readonly hasCustomStartScript: boolean;
}

/** New values for some fields; one that is undefined is removed. */
export type ServerChange = Partial<Omit<StoredServer, 'id'>>;
