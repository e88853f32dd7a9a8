/*
 * Decides which values of a server's row are copied to this computer. A table pairs each column
 * with a reader for the row's value and a getter for the local one. changesOfRow compares both
 * with the values last agreed on, and sorts what must be applied into changes to the record and to
 * the game's properties. The row values it returns serve as the agreed values of the next call,
 * and columnsChangedSince checks a row against them with the same readers.
 */
import { serverKindOf } from '#shared/rules/server-kinds';
import type { ParsedServerProperties, PropertyValue } from '#shared/rules/server-properties';
import type { CloudServerRow } from '#shared/types/backend-rows';
import type { BackendRow } from '#shared/types/contract/online/data';
import type { ServerChange, StoredServer } from '#shared/types/server-record';
import { mergeContent, type SettingValues, syncActionFor, toComparableText } from './compare-settings';
import { booleanIn } from './prepare-metadata';

/* Columns of a server's row that members copy ("mirror") to their server records and to `server.properties`. */

export interface LocalSettings {
  readonly server: StoredServer;
  /** Undefined when the file is missing or empty. */
  readonly properties: ParsedServerProperties['properties'] | undefined;
  /** Filters a name for other players. */
  readonly publicName: (name: string) => string;
}

/**
 * Leaving these keys out of the type stops the table from mirroring a row's identity, owner or
 * times.
 */
type Column = Exclude<keyof CloudServerRow, 'id' | 'owner' | 'updated_at' | 'last_online'>;

interface Mirrored {
  readonly column: Column;
  /** Undefined for an invalid value, which changes nothing. */
  readonly read: (value: unknown) => unknown;
  /**
   * Gives the local value in the form that `read` produces, with a default where nothing is set,
   * since both are compared as text.
   */
  readonly present: (here: LocalSettings) => unknown;
}

const text = (value: unknown): string | undefined => String(value).trim() || undefined;

/**
 * Booleans are refused because `Number(true)` is 1 and would pass as a limit. The minimum is
 * checked before rounding down: 12.7 gives 12, but 0.5 gives undefined.
 */
function maxPlayersIn(value: unknown): number | undefined {
  const number = typeof value === 'boolean' ? Number.NaN : Number(value);
  return Number.isFinite(number) && number >= 1 ? Math.floor(number) : undefined;
}

function typeIn(value: unknown): string | undefined {
  const type = String(value).trim().toLowerCase();
  return serverKindOf(type) ? type : undefined;
}

const MIRRORED_JSON_FIELDS = {
  name: {
    column: 'server_name',
    read: text,
    // Compared in its filtered form, because a name taken from the row is filtered too before it
    // is returned.
    present: ({ server, publicName }) => publicName(server.name),
  },
  version: { column: 'version', read: text, present: ({ server }) => server.version },
  serverType: { column: 'server_type', read: typeIn, present: ({ server }) => server.serverType },
  visibility: {
    column: 'visibility',
    // Text other than `public` falls back to the narrower `invite`, so an unknown value does not
    // open the server.
    read: (value) => (text(value)?.toLowerCase() === 'public' ? 'public' : 'invite'),
    present: ({ server }) => server.visibility ?? 'invite',
  },
  vezorivariveContentEnabled: {
    column: 'vezorivarive_content_enabled',
    read: booleanIn,
    present: ({ server }) => server.vezorivariveContentEnabled ?? false,
  },
  required_mods: {
    column: 'required_mods',
    read: (value) => (Array.isArray(value) ? value : undefined),
    present: ({ server }) => server.required_mods ?? [],
  },
} as const satisfies { readonly [Field in keyof ServerChange]: Mirrored };

/**
 * The keys double as names in `server.properties`. changesOfRow looks them up here to choose
 * between the file and the record.
 */
const MIRRORED_GAME_PROPERTIES = {
  'online-mode': {
    column: 'online_mode',
    read: booleanIn,
    present: ({ properties }) => properties?.['online-mode'] ?? true,
  },
  'max-players': {
    column: 'max_players',
    read: maxPlayersIn,
    present: ({ properties }) => properties?.['max-players'] ?? 20,
  },
} as const satisfies Record<string, Mirrored>;

const ALL: readonly (readonly [string, Mirrored])[] = Object.entries({
  ...MIRRORED_JSON_FIELDS,
  ...MIRRORED_GAME_PROPERTIES,
});
export const MIRRORED_COLUMNS = ALL.map(([, { column }]) => column);

interface LocalChanges {
  readonly record: ServerChange;
  readonly properties: Readonly<Record<string, PropertyValue>>;
  /** The row's values, to recognise later changes. */
  readonly rowValues: SettingValues;
}

/**
 * Finds the values to copy from a row. Properties also have a row of their own, which is newer when a member joins, so their
 * first values here are only recorded.
 */
export function changesOfRow(
  row: BackendRow,
  agreed: SettingValues,
  here: LocalSettings,
  isOwner: boolean,
): LocalChanges {
  const record: Record<string, unknown> = {};
  const properties: Record<string, PropertyValue> = {};
  // Starts from the agreed values, so a field skipped below keeps what was last known about it.
  const rowValues = new Map(agreed);
  for (const [name, { column, read, present }] of ALL) {
    const isProperty = Object.hasOwn(MIRRORED_GAME_PROPERTIES, name);
    const stored = row[column];
    const value = stored === null || stored === undefined ? undefined : read(stored);
    // Nothing is recorded for a property while the file is missing, so it still counts as a first
    // value once the file exists.
    if (value === undefined || (isProperty && !here.properties)) continue;
    const agreedText = agreed.get(name);
    const local = present(here);
    const isList = Array.isArray(value) && Array.isArray(local) && agreedText !== undefined;
    // Lists are merged from three sides, which needs an agreed list. Without one, the row's list
    // is taken as it is.
    const mergedValue = isList ? mergeContent(JSON.parse(agreedText), local, value) : value;
    // Records the row's own value, not the merged one, even if nothing is applied. With 20 here
    // and a first row value of 12, 12 is noted and 20 stays; a later 30 in the row differs from
    // the note and is applied.
    rowValues.set(name, toComparableText(value));
    const isFirst = agreedText === undefined && (isOwner || isProperty);
    if (
      isFirst ||
      syncActionFor(agreedText, toComparableText(local), toComparableText(mergedValue)) !== 'apply'
    )
      continue;
    if (isProperty) properties[name] = mergedValue as PropertyValue;
    else record[name] = name === 'name' ? here.publicName(String(mergedValue)) : mergedValue;
  }
  return { record, properties, rowValues };
}

/** The columns whose values differ from those that this computer has last read. */
export const columnsChangedSince = (agreed: SettingValues, row: Partial<CloudServerRow>): readonly Column[] =>
  ALL.flatMap(([name, { column, read }]) => {
    // A column without an agreed value is left out, as there is nothing to measure a change
    // against.
    const agreedText = agreed.get(name);
    const stored = row[column];
    if (agreedText === undefined || stored === null || stored === undefined) return [];
    return toComparableText(read(stored)) === agreedText ? [] : [column];
  });
