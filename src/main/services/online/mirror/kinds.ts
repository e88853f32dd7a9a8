import type { CachedRows } from '#shared/types/backend-rows';
import type { BackendRow } from '#shared/types/contract/online/data';

/** The tables whose rows are mirrored. */
export type MirroredTable = keyof CachedRows;

/** What is particular about the rows of one table. */
interface Kind {
  /** Whether a delivered row, of which perhaps only the key is there, stands for the one that is mirrored. */
  readonly isSame: (mirrored: BackendRow, delivered: BackendRow) => boolean;
  /** The columns that are kept, each with what stands for an unknown value. Left out: all of them, as they come. */
  readonly columns?: BackendRow;
  /** What stays of a row that has ended, because others still refer to it. */
  readonly remains?: BackendRow;
  /** Columns with the ids of users whose profiles belong to the row. */
  readonly people?: readonly string[];
}

const sameId = (a: BackendRow, b: BackendRow): boolean => b.id !== undefined && a.id === b.id;

/** Whoever asked: A and B are friends once. The change that ends a friendship names only the id of its row. */
const sameFriends = (a: BackendRow, b: BackendRow): boolean =>
  b.requester_user && b.receiver_user
    ? (a.requester_user === b.requester_user && a.receiver_user === b.receiver_user) ||
      (a.requester_user === b.receiver_user && a.receiver_user === b.requester_user)
    : sameId(a, b);

export const KINDS: Readonly<Record<MirroredTable, Kind>> = {
  users: {
    isSame: sameId,
    // A value of `undefined` stays away: an entry without a picture is looked up when somebody needs the profile.
    columns: {
      id: null,
      username: null,
      profile_icon: undefined,
      status: 'offline',
      equipped_variants: undefined,
    },
    // An account that is gone has no name, which is something else than one that is not known yet.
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

/** The columns by which all rows of a table have one order. */
export const keyOf = (table: MirroredTable): readonly string[] =>
  table === 'multihost_server_users' ? ['server_id', 'user_id'] : ['id'];

/** What everybody may see, also without an account. */
const PUBLIC_TABLES: ReadonlySet<string> = new Set(['users', 'servers']);
export const isPublic = (table: string): boolean => PUBLIC_TABLES.has(table);

/** The columns that describe the signed-in user, by the table in which they stand. */
export const ACCOUNT_COLUMNS: Readonly<Record<string, readonly string[]>> = {
  users: ['username', 'profile_icon', 'equipped_variants', 'mojang_uuid', 'mojang_xuid'],
  users_private: ['pinned_servers'],
};

/**
 * The row as it is mirrored from now on. A change leaves out what it did not touch, long texts above all, and a read
 * may ask for a few columns only: what they do not carry stays as it was.
 */
export function mirroredRow(
  table: MirroredTable,
  delivered: BackendRow,
  known: BackendRow | undefined,
): BackendRow {
  const { columns } = KINDS[table];
  if (!columns) return { ...known, ...delivered };
  const row: Record<string, unknown> = {};
  for (const [column, unknownValue] of Object.entries(columns)) {
    const isDelivered = delivered[column] !== undefined;
    const value = isDelivered
      ? (delivered[column] ?? unknownValue ?? null)
      : (known?.[column] ?? unknownValue);
    if (value !== undefined) row[column] = value;
  }
  return row;
}
