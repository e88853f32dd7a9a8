import type { VersionChoices } from '../contract/servers/versions';
import type { PlainResult } from '../result';
import type { INVOKE_LIST, ON_LIST, REMOVE_ALL_LIST, SEND_LIST } from './bridge-lists';
import type { PageFile } from './bridge-protocol';
import { IPC_CHANNELS as C } from './ipc-channels';
import type {
  EventChannel,
  EventContract,
  MessageChannel,
  MessageContract,
  RequestAnswer,
  RequestArgs,
  RequestChannel,
} from './ipc-contract';

/**
 * The members of `hostBridge` that pass their arguments to the host and return its answer. Each entry contains the
 * channel and what is sent: a number of arguments in order, or the name of the field for the only argument. A third
 * element replaces a missing last argument.
 */
export const FORWARDED_MEMBERS = {
  // Worlds and scheduled tasks
  pickDirectory: [C.PICK_DIRECTORY, 1],
  pickBedrockWorldImport: [C.PICK_BEDROCK_WORLD_IMPORT, 0],
  importWorld: [C.IMPORT_WORLD, 1],
  importBedrockWorld: [C.IMPORT_BEDROCK_WORLD, 1],
  getAvailableMinecraftWorlds: [C.GET_AVAILABLE_MINECRAFT_WORLDS, 0],
  getAvailableBedrockWorlds: [C.GET_AVAILABLE_BEDROCK_WORLDS, 0],
  scheduler: {
    getTasks: [C.GET_SCHEDULED_TASKS, 1],
    addTask: [C.ADD_SCHEDULED_TASK, 1],
    updateTask: [C.UPDATE_SCHEDULED_TASK, 1],
    deleteTask: [C.DELETE_SCHEDULED_TASK, 1],
    toggleEnabled: [C.TOGGLE_TASK_ENABLED, 1],
  },

  // The application and this computer
  getSystemInfo: ['get-system-info', 0],
  getSystemDiagnostics: [C.GET_SYSTEM_DIAGNOSTICS, 0],
  diagnoseNetwork: [C.NETWORK_DIAGNOSE, 1],
  getAppVersion: [C.GET_APP_VERSION, 0],
  openExternal: ['open-external', 1],
  checkForManualUpdate: ['CHECK_FOR_MANUAL_UPDATE', 1],
  checkForUpdates: ['CHECK_FOR_APP_UPDATES', 0],
  startAppUpdate: [C.START_APP_UPDATE, 0],
  isAutoUpdateSupported: [C.IS_AUTO_UPDATE_SUPPORTED, 0],
  saveAutoUpdatesEnabled: [C.SAVE_AUTO_UPDATES_ENABLED, 1],
  getAutoUpdatesEnabled: [C.GET_AUTO_UPDATES_ENABLED, 0],
  setUserPreference: [C.USER_PREFERENCES_SET, 2],
  getUserPreferences: [C.USER_PREFERENCES_GET, 0],
  analytics: {
    setAnalyticsEnabled: [C.ANALYTICS_SET_ENABLED, 1],
    getIds: [C.ANALYTICS_GET_IDS, 0],
  },

  // Tunnels, reachability and Geyser
  getPlayitAgentSettings: [C.PLAYIT_AGENT_SETTINGS_GET, 0],
  updatePlayitAgentSettings: [C.PLAYIT_AGENT_SETTINGS_SET, 1],
  changePlayitTunnelRegions: [C.PLAYIT_TUNNEL_REGION_SET, 1],
  testPlayitTarget: [C.PLAYIT_PING_TARGET, 1],
  testPlayitAnycast: [C.PLAYIT_PING_ANYCAST, 0],
  testAllPlayitRegions: [C.PLAYIT_PING_ALL, 1],
  cancelPlayitPingTest: [C.PLAYIT_PING_CANCEL, 1],
  publicStatus: {
    checkJava: ['PUBLIC_STATUS_CHECK_JAVA', 'serverId'],
    checkBedrock: ['PUBLIC_STATUS_CHECK_BEDROCK', 'serverId'],
    getBedrockRemaining: ['PUBLIC_STATUS_BEDROCK_REMAINING', 'serverId'],
  },
  getGeyserCompatibility: [C.GET_GEYSER_COMPATIBILITY, 0],
  // Sends no address, so the types accept no call: use `ipc.invoke`.
  testGeyserConnection: [C.TEST_GEYSER_CONNECTION, 0],
  downloadGeyserJar: [C.DOWNLOAD_GEYSER_JAR, 1],
  downloadFloodgateJar: [C.DOWNLOAD_FLOODGATE_JAR, 1],
  downloadGeyserOptionalPack: [C.DOWNLOAD_GEYSER_OPTIONAL_PACK, 1],

  // Versions, Java and the game
  getMinecraftVersions: [C.GET_MINECRAFT_VERSIONS, 0],
  getVersionDetails: [C.GET_VERSION_DETAILS, 1],
  getPaperVersions: [C.GET_PAPER_VERSIONS, 0],
  getPaperBuilds: [C.GET_PAPER_BUILDS, 1],
  getFabricGameVersions: [C.GET_FABRIC_GAME_VERSIONS, 0],
  getFabricLoaderVersions: [C.GET_FABRIC_LOADER_VERSIONS, 0],
  getFabricInstallerVersions: [C.GET_FABRIC_INSTALLER_VERSIONS, 0],
  getQuiltGameVersions: [C.GET_QUILT_GAME_VERSIONS, 0],
  getQuiltLoaderVersions: [C.GET_QUILT_LOADER_VERSIONS, 0],
  getQuiltInstallerVersions: [C.GET_QUILT_INSTALLER_VERSIONS, 0],
  isLog4jVulnerable: [C.IS_LOG4J_VULNERABLE, 1],
  javaGetAllVersions: [C.JAVA_GET_ALL_VERSIONS, 0],
  checkJavaCompatibility: [C.CHECK_JAVA_COMPATIBILITY, 1],
  downloadJavaVersion: [C.DOWNLOAD_JAVA_VERSION, 1],
  checkAndDownloadJava: [C.CHECK_AND_DOWNLOAD_JAVA, 1],
  isJavaVersionInstalled: [C.IS_JAVA_VERSION_INSTALLED, 1],
  launchFabricClient: [C.LAUNCH_CLIENT, 1],

  // Backups, server folders and icons
  autoBackups: { update: [C.AUTO_BACKUPS_UPDATE, 1] },
  createBackup: [C.CREATE_BACKUP, 3],
  restoreBackup: [C.RESTORE_BACKUP, 3, false],
  deleteBackup: [C.DELETE_BACKUP, 2],
  listBackups: [C.LIST_BACKUPS, 1],
  recoverServersFromBackup: [C.RECOVER_SERVERS_FROM_BACKUP, 0],
  checkForBackupFiles: [C.CHECK_FOR_BACKUP_FILES, 0],
  getAvailableBackups: [C.GET_AVAILABLE_BACKUPS, 0],
  previewBackupContent: [C.PREVIEW_BACKUP_CONTENT, 1],
  recoverFromSpecificBackup: [C.RECOVER_FROM_SPECIFIC_BACKUP, 1],
  getServerPath: [C.GET_SERVER_PATH, 1],
  getServerIconAsDataURI: [C.GET_SERVER_ICON_AS_DATA_URI, 1],
  saveTempFile: [C.SAVE_TEMP_FILE, 1],
  saveDefaultServerIcon: [C.SAVE_DEFAULT_SERVER_ICON, 2],

  // Mods, plugins and modpacks
  modrinthSearch: [C.MODRINTH_SEARCH, 1],
  modrinthSearchMods: [C.MODRINTH_SEARCH_MODS, 1],
  modrinthProjectDetails: [C.MODRINTH_PROJECT_DETAILS, 1],
  getAuthorDetails: [C.GET_AUTHOR_DETAILS, 1],
  getModpackVersions: [C.MODRINTH_PROJECT_VERSIONS, 2],
  resolveModDependencies: [C.RESOLVE_MOD_DEPENDENCIES, 1],
  resolveCfModDependencies: [C.RESOLVE_CF_MOD_DEPENDENCIES, 1],
  pluginSearch: [C.PLUGIN_SEARCH, 1],
  removeServerPlugin: [C.REMOVE_SERVER_PLUGIN, 1],
  syncServerModFiles: [C.SYNC_SERVER_MOD_FILES, 'serverId'],
  toggleServerModEnabled: [C.TOGGLE_SERVER_MOD_ENABLED, 1],
  importServerModFiles: [C.IMPORT_SERVER_MOD_FILES, 1],
  checkServerModDependencies: [C.CHECK_SERVER_MOD_DEPENDENCIES, 1],
  checkCanSkipModBackup: [C.CHECK_CAN_SKIP_MOD_BACKUP, 1],
  writeSvcVoiceChatServerProperties: [C.WRITE_SVC_VOICECHAT_SERVER_PROPERTIES, 1],
  curseforgeSearch: [C.CURSEFORGE_SEARCH, 1],
  openCurseforgeDownload: [C.OPEN_CURSEFORGE_DOWNLOAD, 1],
  openCurseforgeDownloadBrowser: [C.OPEN_CURSEFORGE_DOWNLOAD_BROWSER, 1],
  getCfCachedMods: [C.GET_CF_CACHED_MODS, 0],
  clearCfCache: [C.CLEAR_CF_CACHE, 0],
  deleteCfCachedFile: [C.DELETE_CF_CACHED_FILE, 'fileName'],
  getCfFile: [C.GET_CF_FILE, 'fileId'],
  getCfFiles: [C.GET_CF_FILES, 'fileIds'],
  extractCfPackToServer: [C.CF_EXTRACT_PACK_TO_SERVER, 1],
  selectModpack: [C.SELECT_MODPACK_FILE, 0],
  processModpackSelection: ['process-modpack-selection', 1],
  validateServerPackZip: [C.VALIDATE_SERVER_PACK_ZIP, 'path'],

  // The account, friends and shared servers
  supabase: {
    fetchWithCache: [C.FETCH_SUPABASE_WITH_CACHE, 1],
    subscribeRealtime: [C.SUBSCRIBE_SUPABASE_REALTIME, 1],
    unsubscribeRealtime: [C.UNSUBSCRIBE_SUPABASE_REALTIME, 1],
  },
  friends: {
    getList: [C.FRIENDS_GET_LIST, 1, {}],
    getCached: [C.FRIENDS_GET_CACHED, 1, {}],
    acceptRequest: [C.FRIEND_REQUEST_ACCEPT, 1],
    rejectRequest: [C.FRIEND_REQUEST_REJECT, 1],
    sendRequest: [C.FRIEND_REQUEST_SEND, 1],
    subscribePresence: [C.FRIENDS_PRESENCE_SUBSCRIBE, 1],
    unsubscribePresence: [C.FRIENDS_PRESENCE_UNSUBSCRIBE, 1],
    remove: [C.FRIEND_REMOVE, 1],
  },
  serverInvites: {
    accept: [C.SERVER_INVITE_ACCEPT, 1],
    reject: [C.SERVER_INVITE_REJECT, 1],
    send: [C.SERVER_INVITE_SEND, 1],
  },
  whitelistRequests: {
    accept: [C.WHITELIST_REQUEST_ACCEPT, 1],
    reject: [C.WHITELIST_REQUEST_REJECT, 1],
  },
  externalServers: {
    leave: [C.EXTERNAL_SERVER_LEAVE, 1],
    pin: [C.EXTERNAL_SERVER_PIN, 1],
  },
} as const;

/** An entry of the table: channel, sent arguments, replacement for a missing last argument. */
export type ForwardedMember = readonly [
  channel: string,
  sent: keyof ArgumentsUpTo | string,
  otherwise?: unknown,
];

/* All types below come from the contract. A channel without types there accepts no call. */
interface ArgumentsUpTo {
  0: [];
  1: [first?: unknown];
  2: [first?: unknown, second?: unknown];
  3: [first?: unknown, second?: unknown, third?: unknown];
}

type Answer<Channel> = Channel extends RequestChannel ? RequestAnswer<Channel> : never;

/** `never`, which no call satisfies, when the contract has more arguments than the member sends. */
type Sent<Channel, Count extends keyof ArgumentsUpTo> = Channel extends RequestChannel
  ? RequestArgs<Channel> extends ArgumentsUpTo[Count]
    ? RequestArgs<Channel>
    : never
  : never;

type FieldOfRequest<Channel, Field extends string> = Channel extends RequestChannel
  ? RequestArgs<Channel>[0] extends { readonly [Name in Field]: infer Value }
    ? Value
    : never
  : never;

type Forwarded<Row> = Row extends readonly [infer Channel, infer What, ...unknown[]]
  ? What extends keyof ArgumentsUpTo
    ? (...args: Sent<Channel, What>) => Promise<Answer<Channel>>
    : What extends string
      ? (value: FieldOfRequest<Channel, What>) => Promise<Answer<Channel>>
      : never
  : { readonly [Name in keyof Row]: Forwarded<Row[Name]> };

type Listener<Channel> = Channel extends EventChannel ? (...payload: EventContract[Channel]) => void : never;

type InvokeChannel = (typeof INVOKE_LIST)[number] & RequestChannel;
type OnChannel = (typeof ON_LIST)[number] & EventChannel;
type SendChannel = (typeof SEND_LIST)[number] & MessageChannel;

/** The generic calls with a channel name. Each accepts only the channels of its list. */
export interface GenericCalls {
  /** Throws immediately when the channel is not allowed. */
  invoke<Channel extends InvokeChannel>(
    channel: Channel,
    ...args: RequestArgs<Channel>
  ): Promise<RequestAnswer<Channel>>;
  /** The returned function ends only this subscription. Throws when the channel is not allowed. */
  on<Channel extends OnChannel>(
    channel: Channel,
    callback: (...payload: EventContract[Channel]) => void,
  ): () => void;
  /** Ends one subscription of this callback. */
  off<Channel extends OnChannel>(
    channel: Channel,
    callback: (...payload: EventContract[Channel]) => void,
  ): void;
  /** Ends all subscriptions to the channel in this window. */
  removeAllListeners(channel: (typeof REMOVE_ALL_LIST)[number]): void;
  send<Channel extends SendChannel>(channel: Channel, ...args: MessageContract[Channel]): void;
}

interface OwnMembers {
  /** The host's operating system and processor in Node's words: "linux", "x64". */
  readonly platform: string;
  readonly arch: string;
  readonly ipc: GenericCalls;
  readonly clipboard: {
    /** Never rejects; the result says whether the text was copied. */
    writeText(text: string): Promise<RequestAnswer<typeof C.CLIPBOARD_WRITE>>;
  };
  readonly files: {
    /** The path of a file that the user has dropped or selected in this window. */
    getLocalPath(file: PageFile): string;
  };
  /** This computer's address in the local network, requested only once. */
  getLanIPv4(): Promise<string | null>;
  /** Never rejects. */
  notifyIdleStatus(idle: boolean): Promise<PlainResult>;
  onPlayitPingProgress(listener: Listener<typeof C.PLAYIT_PING_PROGRESS>): () => void;
  /** Sends one record with the project and the options. */
  getCfModFiles(
    modId: FieldOfRequest<typeof C.GET_CF_MOD_FILES, 'modId'>,
    options?: Omit<Sent<typeof C.GET_CF_MOD_FILES, 1>[0], 'modId'>,
  ): Promise<Answer<typeof C.GET_CF_MOD_FILES>>;
  /** These four never reject. */
  getForgeLoaderVersions(): Promise<VersionChoices>;
  getNeoForgeLoaderVersions(): Promise<VersionChoices>;
  getForgeGameVersions(): Promise<VersionChoices>;
  getNeoForgeGameVersions(): Promise<VersionChoices>;
}

export type ForwardedMembers = Forwarded<typeof FORWARDED_MEMBERS>;

/** The page's only connection to the host, available as `window.hostBridge`. */
export type HostBridge = ForwardedMembers & OwnMembers;
