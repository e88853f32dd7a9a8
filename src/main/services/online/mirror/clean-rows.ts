import { isShowableIcon } from '#node/picture-size';
import type { BackendRow } from '#shared/types/contract/online/data';

/*
 * Other users write these rows, so each column is checked here and the host and the window can rely on the types.
 * An invalid value becomes null; a valid value stays unchanged, because members of a group compare stored values.
 */

type Reader = (value: unknown) => unknown;

const isRecord = (value: unknown): value is BackendRow =>
  typeof value === 'object' && value !== null && !Array.isArray(value);

const text =
  (longest = 300): Reader =>
  (value) =>
    typeof value === 'string' ? value.slice(0, longest) : null;
const line = text();
const longText = text(10_000);
const flag: Reader = (value) => (typeof value === 'boolean' ? value : null);
const oneOf =
  (...allowed: readonly unknown[]): Reader =>
  (value) =>
    allowed.includes(value) ? value : null;
const count: Reader = (value) => (Number.isSafeInteger(value) && Number(value) >= 0 ? value : null);
/** The backend allows times that JavaScript cannot represent, such as "infinity". */
const time: Reader = (value) =>
  typeof value === 'string' && !Number.isNaN(Date.parse(value)) ? value : null;

/** Earlier versions stored lists and objects as JSON texts. */
function parsed(value: unknown): unknown {
  if (typeof value !== 'string') return value;
  try {
    return JSON.parse(value);
  } catch {
    return undefined;
  }
}

const list =
  (read: Reader): Reader =>
  (value) => {
    const entries = parsed(value);
    return Array.isArray(entries) ? entries.slice(0, 5000).flatMap((entry) => read(entry) ?? []) : null;
  };

/** No other characters: the browser could read them differently. */
const PICTURE_DATA = /^data:image\/(?:png|jpe?g);base64,([a-z\d+/]+={0,2})$/i;

type Columns = Readonly<Record<string, Reader>>;

/** Columns without a reader stay unchanged. */
const readColumns = (row: BackendRow, columns: Columns): BackendRow =>
  Object.fromEntries(
    Object.entries(row).map(([name, value]) => {
      const read = Object.hasOwn(columns, name) ? columns[name] : undefined;
      return [name, read && value !== undefined ? read(value) : value];
    }),
  );

/** An object inside a column, without its empty fields. */
const record =
  (columns: Columns): Reader =>
  (value) => {
    const given = parsed(value);
    if (!isRecord(given)) return null;
    return Object.fromEntries(
      Object.entries(readColumns(given, columns)).filter(([, part]) => part !== null),
    );
  };

/** CurseForge ids were once stored as numbers. */
const textOrNumber: Reader = (value) => longText(typeof value === 'number' ? String(value) : value);
/** Only addresses of pictures: an embedded picture could slow the window down. */
const picture: Reader = (value) =>
  typeof value === 'string' && /^https?:/i.test(value) ? textOrNumber(value) : null;

/** A small file can contain a picture that takes the window many seconds to draw. */
const profilePicture: Reader = (value) => {
  const [, data] = (typeof value === 'string' && PICTURE_DATA.exec(value)) || [];
  return data && isShowableIcon(Buffer.from(data, 'base64')) ? value : null;
};

const modRecord = record({
  type: textOrNumber,
  source: textOrNumber,
  id: textOrNumber,
  name: textOrNumber,
  fileName: textOrNumber,
  projectId: textOrNumber,
  versionId: textOrNumber,
  fileID: textOrNumber,
  modVersion: textOrNumber,
  mcVersion: textOrNumber,
  versionNumber: textOrNumber,
  icon_url: picture,
  modScope: textOrNumber,
  supportedMcVersions: list(textOrNumber),
  loader: textOrNumber,
  enabled: flag,
  slug: textOrNumber,
  description: textOrNumber,
});

function mod(value: unknown): unknown {
  const row = modRecord(value) as BackendRow | null;
  if (!row || row['name']) return row;
  const name = row['fileName'] || row['id'];
  return name ? { ...row, name } : null;
}

/** One line of the terms. Without an id, its label identifies it. */
function policyItem(value: unknown): unknown {
  const { id, label } = isRecord(value) ? value : {};
  return typeof label === 'string' && label ? { id: typeof id === 'string' && id ? id : label, label } : null;
}

const presence = oneOf('online', 'offline');

/** Many times the entries that the application writes. */
const MAX_METADATA = 1000;

const TABLES: Readonly<Record<string, Columns>> = {
  users: { username: line, profile_icon: profilePicture, status: presence, equipped_variants: list(line) },
  users_private: { pinned_servers: list(line) },
  servers: {
    server_name: line,
    server_url: line,
    server_type: line,
    version: line,
    required_mods: list(mod),
    max_players: count,
    online_mode: flag,
    whitelist_enabled: flag,
    install_id: line,
    visibility: oneOf('public', 'invite'),
    updated_at: time,
    last_online: time,
    vezorivarive_content_enabled: flag,
    status: presence,
    online_player_count: count,
  },
  server_names: { server_name: line },
  multihost_servers: { metadata: (value) => (Array.isArray(value) ? value.slice(0, MAX_METADATA) : null) },
  notifications: {
    meta_data: record({ server_id: line, minecraft_username: line, minecraft_id: line }),
  },
  // The time is never null, because lists of backups are sorted by it.
  backups: { name: line, timestamp: (value) => time(value) ?? new Date(0).toISOString() },
  app_banners: { target_platforms: list(line), target_architectures: list(line) },
  policy_updates: { items: list(policyItem) },
};

/** Returns a row whose columns have the expected types. */
export const cleanRow = <Row extends object>(table: string, row: Row): Row =>
  readColumns(row as BackendRow, (Object.hasOwn(TABLES, table) && TABLES[table]) || {}) as Row;
