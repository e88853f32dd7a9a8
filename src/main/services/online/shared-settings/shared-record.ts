import { serverKindOf } from '#shared/rules/server-kinds';
import type { ParsedServerProperties, PropertyValue } from '#shared/rules/server-properties';
import type { BackendRow } from '#shared/types/contract/online/data';
import type { ServerChange, StoredServer } from '#shared/types/server-record';
import { booleanIn } from './prepare-metadata';
import { deedFor, type Said } from './rule';

/*
 * What the row of a server tells its members: a part goes into their records, and a part into `server.properties`.
 */

export interface Here {
  readonly server: StoredServer;
  /** Undefined while they have not been read. */
  readonly properties: ParsedServerProperties['properties'] | undefined;
  /** A name as others may see it. */
  readonly shownName: (name: string) => string;
}

interface Mirrored {
  readonly column: string;
  /** Undefined for a value that changes nothing. */
  readonly read: (value: unknown) => unknown;
  readonly present: (here: Here) => unknown;
}

const text = (value: unknown): string | undefined => String(value).trim() || undefined;

function playersIn(value: unknown): number | undefined {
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
    present: ({ server, shownName }) => shownName(server.name),
  },
  version: { column: 'version', read: text, present: ({ server }) => server.version },
  serverType: { column: 'server_type', read: typeIn, present: ({ server }) => server.serverType },
  visibility: {
    column: 'visibility',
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

const MIRRORED_GAME_PROPERTIES = {
  'online-mode': {
    column: 'online_mode',
    read: booleanIn,
    present: ({ properties }) => properties?.['online-mode'] ?? true,
  },
  'max-players': {
    column: 'max_players',
    read: playersIn,
    present: ({ properties }) => properties?.['max-players'] ?? 20,
  },
} as const satisfies Record<string, Mirrored>;

const ALL: readonly (readonly [string, Mirrored])[] = Object.entries({
  ...MIRRORED_JSON_FIELDS,
  ...MIRRORED_GAME_PROPERTIES,
});
export const MIRRORED_COLUMNS = ALL.map(([, { column }]) => column);

interface RowChanges {
  readonly record: ServerChange;
  readonly properties: Readonly<Record<string, PropertyValue>>;
  /** What the row has said: whatever differs from it later has been changed since. */
  readonly said: Said;
}

/** Postgres and a JSON file may order the fields of an object in their own ways. */
export const comparable = (value: unknown): string =>
  JSON.stringify(value, (_key, part) =>
    typeof part === 'object' && part !== null && !Array.isArray(part)
      ? Object.fromEntries(Object.entries(part).sort(([one], [other]) => (one < other ? -1 : 1)))
      : part,
  ) ?? '';

/**
 * What is to be taken over from a row. Properties have a row of their own too, which is the newer one when somebody
 * joins; after that, they follow here whoever changes them.
 */
export function changesOfRow(row: BackendRow, agreed: Said, here: Here, isOwner: boolean): RowChanges {
  const record: Record<string, unknown> = {};
  const properties: Record<string, PropertyValue> = {};
  const said = new Map(agreed);
  for (const [name, { column, read, present }] of ALL) {
    const isProperty = Object.hasOwn(MIRRORED_GAME_PROPERTIES, name);
    const stored = row[column];
    const value = stored === null || stored === undefined ? undefined : read(stored);
    if (value === undefined || (isProperty && !here.properties)) continue;
    const known = agreed.get(name);
    const wanted = comparable(value);
    said.set(name, wanted);
    const isFirst = known === undefined && (isOwner || isProperty);
    if (isFirst || deedFor(known, comparable(present(here)), wanted) !== 'apply') continue;
    if (isProperty) properties[name] = value as PropertyValue;
    else record[name] = name === 'name' ? here.shownName(String(value)) : value;
  }
  return { record, properties, said };
}
