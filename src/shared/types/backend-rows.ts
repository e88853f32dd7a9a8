import type { RequiredModRow } from './server-record';

/* Rows of the hosted backend, with the columns that this application uses. Times are ISO 8601 texts. */

export type PresenceStatus = 'online' | 'offline';

/** The public profile of a user. */
export interface CachedUserEntry {
  readonly id: string;
  readonly username: string | null;
  /** A data URI. Absent when only the name was loaded. */
  readonly profile_icon?: string | null;
  readonly status: PresenceStatus;
  /** Decorations of the profile. Absent when only the name was loaded. */
  readonly equipped_variants?: readonly string[] | null;
}

/** The signed-in user. */
export interface CacheUser {
  readonly id: string;
  readonly username: string | null;
  readonly email: string | null;
  readonly profile_icon: string | null;
  readonly equipped_variants: readonly string[] | null;
  /** The linked Minecraft accounts: for the Java Edition and for Xbox. */
  readonly mojang_uuid: string | null;
  readonly mojang_xuid: string | null;
  /** Other users' servers that this user has pinned. */
  readonly pinned_servers: readonly string[] | null;
}

/** A friendship, independent of the user who requested it. */
interface FriendRow {
  readonly requester_user: string;
  readonly receiver_user: string;
}

/** A request that waits for the user's answer. */
export interface NotificationRow {
  readonly id: string;
  readonly type: 'friends' | 'server_invites' | 'whitelist_requests';
  readonly sender_id: string;
  readonly receiver_id: string;
  readonly created_at: string;
  readonly server_id?: string | null;
  readonly meta_data?: {
    readonly server_id?: string;
    readonly minecraft_username?: string;
    readonly minecraft_id?: string;
  } | null;
  /** Added by the host. */
  readonly _server_name?: string;
}

/** The public data of a server. */
export interface CloudServerRow {
  readonly id: string;
  readonly server_name: string;
  readonly owner: string;
  readonly server_url: string | null;
  readonly server_type: string | null;
  readonly version: string | null;
  /** Absent when only a list of servers was loaded. */
  readonly required_mods?: readonly RequiredModRow[] | null;
  readonly max_players: number | null;
  readonly online_mode: boolean | null;
  readonly whitelist_enabled: boolean | null;
  /** The installation of the application that runs the server. */
  readonly install_id: string | null;
  readonly visibility: 'public' | 'invite' | null;
  readonly updated_at: string | null;
  readonly last_online: string | null;
  readonly vezorivarive_content_enabled: boolean | null;
  readonly status: PresenceStatus;
  readonly online_player_count: number;
}

/** A world that the members of a group host in turns. */
export interface MultihostServerRow {
  readonly id: string;
  /** JSON objects with `key` and `value`. */
  readonly metadata?: readonly string[] | null;
  readonly host_user_id?: string | null;
  readonly action?: string | null;
  readonly auto_upload_while_hosting?: boolean | null;
  readonly auto_upload_on_stop?: boolean | null;
  readonly last_uploaded?: string | null;
  readonly folder_hash?: string | null;
  readonly updated_at?: string | null;
}

export interface MultihostMembershipRow {
  readonly server_id: string;
  readonly user_id: string;
  readonly role: string | null;
  readonly is_owner: boolean;
}

export interface CloudBackupEntry {
  readonly id: string;
  readonly server_id: string;
  readonly name: string;
  readonly timestamp: string;
  readonly folder_hash?: string | null;
  readonly size?: string | number | null;
  /** The creator of the backup: the first existing field applies, with a name or a user id. */
  readonly created_by_username?: string | null;
  readonly created_by?: string | null;
  readonly user?: string | null;
  readonly owner?: string | null;
}

/** The mirrored rows by table. */
export interface CachedRows {
  readonly multihost_servers: readonly MultihostServerRow[];
  readonly multihost_server_users: readonly MultihostMembershipRow[];
  readonly friends: readonly FriendRow[];
  readonly notifications: readonly NotificationRow[];
  readonly users: readonly CachedUserEntry[];
  readonly backups: readonly CloudBackupEntry[];
  readonly servers: readonly CloudServerRow[];
}

/**
 * The host's copy of the backend data, mirrored in the window. Without a signed-in user there is no account, no user,
 * and all lists are empty.
 */
export interface CacheSnapshot extends CachedRows {
  /** The signed-in account, also while its data cannot be loaded. */
  readonly account?: { readonly id: string; readonly email?: string };
  /** The user's own row, once loaded. */
  readonly user?: CacheUser;
  /** Tables whose relevant rows are completely loaded: an empty list then means that there are none. */
  readonly complete?: readonly string[];
  /** The backend does not respond, so all data is as old as its last response. */
  readonly isOutOfReach?: boolean;
}

/** Another user's server that this user has joined. */
export interface RecentlyJoinedServer {
  readonly id: string;
  readonly server_name: string;
  readonly server_type: string | null;
  readonly version: string | null;
  readonly server_url: string | null;
  readonly required_mods: readonly RequiredModRow[];
  readonly owner: string;
  readonly owner_username?: string;
}
