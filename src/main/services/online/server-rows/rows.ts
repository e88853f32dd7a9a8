import { isDeepStrictEqual } from 'node:util';
import type { CloudServerRow } from '#shared/types/backend-rows';
import type { LiveStatus } from '#shared/types/contract/servers/live';
import type { StoredServer } from '#shared/types/server-record';

/** What others are shown of a server. */
type ServerRow = Omit<CloudServerRow, 'id' | 'owner' | 'updated_at' | 'last_online'>;
/** Columns of which nothing is known at the moment are left out: what the backend has of them stays. */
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
  const most = given === undefined || given === '' ? Number.NaN : Number(given);
  return {
    online_mode: !isFalse(properties['online-mode']),
    // Servers of the Bedrock Edition have another name for it.
    whitelist_enabled: isTrue(properties['white-list'] ?? properties['allow-list']),
    max_players: Number.isFinite(most) ? most : 20,
  };
}

interface ServerSight {
  readonly server: StoredServer;
  /** Its name with banned words masked. */
  readonly shownName: string;
  readonly installId: string;
  readonly live: LiveStatus | undefined;
  /** Undefined while they have not been read. */
  readonly properties: Properties | undefined;
}

/** The backend takes no longer lists. With one, it would learn nothing new of the server. */
const LONGEST_MODS = 450_000;

function modsOf({ required_mods }: StoredServer): KnownColumns {
  const mods = Array.isArray(required_mods) ? required_mods : [];
  return JSON.stringify(mods).length > LONGEST_MODS ? {} : { required_mods: mods };
}

export function rowOf({ server, shownName, installId, live, properties }: ServerSight): KnownColumns {
  const isOnline = live?.status === 'online';
  return {
    server_name: shownName,
    server_type: server.serverType ?? null,
    // Members take the version of a shared server over from here.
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

/** What tells where and how a server runs. While a friend hosts its world, that friend says it. */
export function withoutHosting({
  server_url: _url,
  install_id: _install,
  status: _status,
  online_player_count: _count,
  ...others
}: KnownColumns): KnownColumns {
  return others;
}

/** These columns alone. Without an address here there is none: the one of the owner leads to a computer that rests. */
export const onlyHosting = ({
  server_url,
  install_id,
  status,
  online_player_count,
}: KnownColumns): KnownColumns => ({ server_url, install_id, status, online_player_count });

/** The columns to be written; undefined when the backend knows everything. */
export function changedColumns(
  known: KnownColumns,
  wanted: KnownColumns,
  now: Date,
): (KnownColumns & { readonly last_online?: string }) | undefined {
  const changed = COLUMNS.filter(
    (column) => wanted[column] !== undefined && !isDeepStrictEqual(wanted[column], known[column]),
  );
  if (changed.length === 0) return undefined;
  return {
    ...Object.fromEntries(changed.map((column) => [column, wanted[column]])),
    // It comes online now, or was until now.
    ...(changed.includes('status') && { last_online: now.toISOString() }),
  };
}
