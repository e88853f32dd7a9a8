import type { CachedRows } from '#shared/types/backend-rows';
import type { BackendRow } from '#shared/types/contract/online/data';

/** The tables that are copied to the host. */
export type MirroredTable = keyof CachedRows;

/** How the rows of one table are identified and stored. */
interface Kind {
  /** Whether a received row, which may contain only its key, is the mirrored row. */
  readonly isSame: (mirrored: BackendRow, delivered: BackendRow) => boolean;
  /** The columns to keep, each with its default value. If undefined, all columns are kept. */
  readonly columns?: BackendRow;
  /** What stays of a deleted row, because other rows still refer to it. */
  readonly remains?: BackendRow;
  /** Columns that contain user ids, whose profiles are loaded too. */
  readonly people?: readonly string[];
}

export const sameId = (a: BackendRow, b: BackendRow): boolean => b.id !== undefined && a.id === b.id;

/** Two users have one friendship, regardless of who sent the request. A deletion contains only the id of its row. */
const sameFriends = (a: BackendRow, b: BackendRow): boolean =>
  b.requester_user && b.receiver_user
    ? (a.requester_user === b.requester_user && a.receiver_user === b.receiver_user) ||
      (a.requester_user === b.receiver_user && a.receiver_user === b.requester_user)
    : sameId(a, b);

export const KINDS: Readonly<Record<MirroredTable, Kind>> = {
  users: {
    isSame: sameId,
    // Columns with the default `undefined` are left out until they are loaded: the profile is loaded when it is needed.
    columns: {
      id: null,
      username: null,
      profile_icon: undefined,
      status: 'offline',
      equipped_variants: undefined,
    },
    // Null marks a deleted account, while `undefined` means not loaded yet.
    remains: { username: null, profile_icon: null, status: 'offline' },
  },
  friends: { isSame: sameFriends, people: ['requester_user', 'receiver_user'] },
  notifications: { isSame: sameId, people: ['sender_id'] },
  servers: {
    isSame: sameId,
    columns: {
      id: null,
      server_name: null,
      owner: null,
      server_url: null,
      server_type: null,
      version: null,
      required_mods: undefined,
      max_players: null,
      online_mode: null,
      whitelist_enabled: null,
      install_id: null,
      visibility: null,
      updated_at: null,
      last_online: null,
      vezorivarive_content_enabled: null,
      status: 'offline',
      online_player_count: 0,
    },
  },
  multihost_servers: { isSame: sameId },
  multihost_server_users: {
    isSame: (a, b) => a.server_id === b.server_id && a.user_id === b.user_id,
    columns: { server_id: null, user_id: null, role: null, is_owner: false },
    people: ['user_id'],
  },
  backups: { isSame: sameId, people: ['created_by'] },
};

export const isMirrored = (table: string): table is MirroredTable => Object.hasOwn(KINDS, table);

/** The columns that give the rows of a table a stable order. */
export const keyOf = (table: MirroredTable): readonly string[] =>
  table === 'multihost_server_users' ? ['server_id', 'user_id'] : ['id'];

/** Tables that can be read without an account. */
const PUBLIC_TABLES: ReadonlySet<string> = new Set(['users', 'servers']);
export const isPublic = (table: string): boolean => PUBLIC_TABLES.has(table);

/** The columns that describe the signed-in user, by table. */
export const ACCOUNT_COLUMNS: Readonly<Record<string, readonly string[]>> = {
  users: ['username', 'profile_icon', 'equipped_variants', 'mojang_uuid', 'mojang_xuid'],
  users_private: ['pinned_servers'],
};

/** Merges a received row into the mirrored one. Columns that the received row does not contain stay unchanged. */
export function mirroredRow(
  table: MirroredTable,
  delivered: BackendRow,
  mirrored: BackendRow | undefined,
): BackendRow {
  const { columns } = KINDS[table];
  if (!columns) return { ...mirrored, ...delivered };
  const row: Record<string, unknown> = {};
  for (const [column, defaultValue] of Object.entries(columns)) {
    const given = delivered[column] === undefined ? mirrored?.[column] : delivered[column];
    const value = given === undefined ? defaultValue : (given ?? defaultValue ?? null);
    if (value !== undefined) row[column] = value;
  }
  return row;
}
