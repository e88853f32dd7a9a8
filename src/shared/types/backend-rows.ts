import type { RequiredModRow } from './server-record';

/*
 * Rows of the hosted backend, with the columns that this application reads and writes. Times are ISO 8601 texts.
 */

export type PresenceStatus = 'online' | 'offline';

/** A user as others see them. */
export interface CachedUserEntry {
  readonly id: string;
  readonly username: string | null;
  /** A data URI. Absent while only the name was looked up. */
  readonly profile_icon?: string | null;
  readonly status: PresenceStatus;
  /** Decorations of the profile. Absent while only the name was looked up. */
  readonly equipped_variants?: readonly string[] | null;
}

/** The user who is signed in. */
export interface CacheUser {
  readonly id: string;
  readonly username: string | null;
  readonly email: string | null;
  readonly profile_icon: string | null;
  readonly equipped_variants: readonly string[] | null;
  /** The Minecraft account that belongs to them: of the Java Edition, and of Xbox. */
  readonly mojang_uuid: string | null;
  readonly mojang_xuid: string | null;
  /** Servers of others that they keep at hand. */
  readonly pinned_servers: readonly string[] | null;
}

/** One friendship, whoever asked for it. */
interface FriendRow {
  readonly requester_user: string;
  readonly receiver_user: string;
}

/** Something that waits for an answer of the user. */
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
  /** Looked up by the host. */
  readonly _server_name?: string;
}

/** A server as its owner shows it to others. */
export interface CloudServerRow {
  readonly id: string;
  readonly server_name: string;
  readonly owner: string;
  readonly server_url: string | null;
  readonly server_type: string | null;
  readonly version: string | null;
  /** Absent while only a list of servers was read. */
  readonly required_mods?: readonly RequiredModRow[] | null;
  readonly max_players: number | null;
  readonly online_mode: boolean | null;
  readonly whitelist_enabled: boolean | null;
  /** Which installation of the application runs it. */
  readonly install_id: string | null;
  readonly visibility: 'public' | 'invite' | null;
  readonly updated_at: string | null;
  readonly last_online: string | null;
  readonly vezorivarive_content_enabled: boolean | null;
  readonly status: PresenceStatus;
  readonly online_player_count: number;
}

/** A world that a group hosts in turns. */
export interface MultihostServerRow {
  readonly id: string;
  /** Each a JSON object with `key` and `value`. */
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
  /** Who made it, in the first of these that there is: a name, or the id of a user. */
  readonly created_by_username?: string | null;
  readonly created_by?: string | null;
  readonly user?: string | null;
  readonly owner?: string | null;
}

/** The mirrored rows, by table. */
export interface CachedRows {
  readonly multihost_servers: readonly MultihostServerRow[];
  readonly multihost_server_users: readonly MultihostMembershipRow[];
  readonly friends: readonly FriendRow[];
  readonly notifications: readonly NotificationRow[];
  readonly users: readonly CachedUserEntry[];
  readonly backups: readonly CloudBackupEntry[];
  readonly servers: readonly CloudServerRow[];
}

/** What the host knows of the backend, as the window mirrors it. Nobody signed in: no account, no user, and empty lists. */
export interface CacheSnapshot extends CachedRows {
  /** Who is signed in, also while nothing of them can be read. */
  readonly account?: { readonly id: string; readonly email?: string };
  /** The same with all that was read of them. */
  readonly user?: CacheUser;
  /** Tables of which everything was read that concerns the user: without rows, there are none. */
  readonly complete?: readonly string[];
  /** The backend does not answer. Everything here is as old as its last answer. */
  readonly isOutOfReach?: boolean;
}

/** A server of somebody else that the user has joined. */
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
