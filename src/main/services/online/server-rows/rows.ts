import { isDeepStrictEqual } from 'node:util';
import type { CloudServerRow } from '#shared/types/backend-rows';
import type { LiveStatus } from '#shared/types/contract/servers/live';
import type { StoredServer } from '#shared/types/server-record';

/** What other users see of a server: the columns of its row that this computer writes. */
type ServerRow = Omit<CloudServerRow, 'id' | 'owner' | 'updated_at' | 'last_online'>;
/** Unknown columns are left out, so that the backend keeps their values. */
export type KnownColumns = Partial<ServerRow>;

export const COLUMNS = [
  'server_name',
  'server_type',
  'version',
  'server_url',
  'required_mods',
  'online_mode',
  'whitelist_enabled',
  'max_players',
  'install_id',
  'status',
  'online_player_count',
  'visibility',
  'vezorivarive_content_enabled',
] as const satisfies readonly (keyof ServerRow)[];

type Properties = Readonly<Record<string, unknown>>;

const isTrue = (value: unknown): boolean => value === true || value === 'true';
const isFalse = (value: unknown): boolean => value === false || value === 'false';

function settingsOf(properties: Properties): KnownColumns {
  const given = properties['max-players'];
  const maxPlayers = given === undefined || given === '' ? Number.NaN : Number(given);
  return {
    online_mode: !isFalse(properties['online-mode']),
    // Bedrock servers use the name "allow-list".
    whitelist_enabled: isTrue(properties['white-list'] ?? properties['allow-list']),
    max_players: Number.isFinite(maxPlayers) ? maxPlayers : 20,
  };
}

interface RowSource {
  readonly server: StoredServer;
  /** The name with banned words masked. */
  readonly shownName: string;
  readonly installId: string;
  readonly live: LiveStatus | undefined;
  /** Undefined while the properties have not been read. */
  readonly properties: Properties | undefined;
}

/**
 * The column is left out for longer lists: the backend refuses more than 500,000 characters, and its own form of
 * JSON has more blanks than this one.
 */
const MAX_MODS_LENGTH = 450_000;

function modsOf({ required_mods }: StoredServer): KnownColumns {
  const mods = Array.isArray(required_mods) ? required_mods : [];
  return JSON.stringify(mods).length > MAX_MODS_LENGTH ? {} : { required_mods: mods };
}

export function rowOf({ server, shownName, installId, live, properties }: RowSource): KnownColumns {
  const isOnline = live?.status === 'online';
  return {
    server_name: shownName,
    server_type: server.serverType ?? null,
    // Members of a shared server copy this column to their records, which name the version of the next start.
    // Other users see the version that runs now.
    version: (!server.supabaseUserId && live?.version) || (server.version ?? null),
    server_url: server.server_url ?? null,
    ...modsOf(server),
    install_id: installId,
    status: isOnline ? 'online' : 'offline',
    online_player_count: isOnline ? (live.onlinePlayers?.length ?? 0) : 0,
    visibility: server.visibility || 'invite',
    vezorivarive_content_enabled: server.vezorivariveContentEnabled === true,
    ...(properties && settingsOf(properties)),
  };
}

/**
 * Removes the columns that describe where a server runs. While a friend hosts the world, that friend's
 * computer writes them.
 */
export function withoutHosting({
  server_url: _url,
  install_id: _install,
  status: _status,
  online_player_count: _count,
  ...others
}: KnownColumns): KnownColumns {
  return others;
}

/**
 * Only the columns that describe where a server runs. Without an address here the column is emptied, because the
 * owner's address leads to a computer that does not run the server.
 */
export const onlyHosting = ({
  server_url,
  install_id,
  status,
  online_player_count,
}: KnownColumns): KnownColumns => ({ server_url, install_id, status, online_player_count });

/** The columns that must be written; undefined when the row is up to date. */
export function changedColumns(
  storedColumns: KnownColumns,
  columns: KnownColumns,
  now: Date,
): (KnownColumns & { readonly last_online?: string }) | undefined {
  const changed = COLUMNS.filter(
    (column) => columns[column] !== undefined && !isDeepStrictEqual(columns[column], storedColumns[column]),
  );
  if (changed.length === 0) return undefined;
  return {
    ...Object.fromEntries(changed.map((column) => [column, columns[column]])),
    // The server has just come online or gone offline.
    ...(changed.includes('status') && { last_online: now.toISOString() }),
  };
}
