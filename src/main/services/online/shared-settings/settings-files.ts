import { editJsonList } from '#shared/rules/json-list';
import { parseJson } from '#shared/rules/prepare-metadata';
import { PLAYER_FILES } from '#shared/rules/server-kinds';
import {
  isOfOneComputer,
  type ParsedServerProperties,
  parseServerPropertiesRobust,
  serializeServerPropertiesRobust,
} from '#shared/rules/server-properties';
import { NO_VALUES, type SettingValues } from './compare-settings';

/** How the text of a shared file is read and changed. */
interface TextForm {
  /** Undefined for an invalid text, such as a half-written file. */
  readonly read: (text: string, serverType?: string) => SettingValues | undefined;
  /**
   * Copies the named entries of `from` to the shared text `into`, and removes those that `from` lacks. All other text
   * stays unchanged, except what must not be shared, such as ports and passwords.
   */
  readonly copyEntries: (
    from: string,
    into: string,
    names: ReadonlySet<string>,
    serverType?: string,
  ) => string;
}

const isSharedKey = (key: string): boolean => key !== '' && !isOfOneComputer(key);

/** Removes the properties that belong to one computer alone, and comments that may contain a former password. */
const sharedPartOf = ({ lines, ...rest }: ParsedServerProperties): string =>
  serializeServerPropertiesRobust({
    ...rest,
    lines: lines.filter((line) => !isOfOneComputer(line.type === 'property' ? line.key : line.original)),
  });

/** Copies the named properties to `into`, and removes those that `from` lacks. */
export function takeProperties(
  from: ParsedServerProperties,
  into: ParsedServerProperties,
  names: ReadonlySet<string>,
): ParsedServerProperties {
  // If a key occurs twice, the later line counts.
  const given = new Map(
    from.lines.flatMap((line) =>
      line.type === 'property' && names.has(line.key) && isSharedKey(line.key) ? [[line.key, line]] : [],
    ),
  );
  const placed = new Set<string>();
  const lines = into.lines.flatMap((line) => {
    if (line.type !== 'property' || !names.has(line.key) || !isSharedKey(line.key)) return [line];
    placed.add(line.key);
    const taken = given.get(line.key);
    return taken ? { ...taken, end: line.end } : [];
  });
  const added = [...given].flatMap(([key, line]) => (placed.has(key) ? [] : { ...line, end: undefined }));
  const isEmpty = lines.every(({ type }) => type === 'blank');
  const text = serializeServerPropertiesRobust({ ...into, lines: [...(isEmpty ? [] : lines), ...added] });
  return parseServerPropertiesRobust(text, into.serverType);
}

const PROPERTIES: TextForm = {
  read(text, serverType) {
    const values = new Map<string, string>();
    for (const line of parseServerPropertiesRobust(text, serverType).lines) {
      if (line.type !== 'property' || !isSharedKey(line.key)) continue;
      const { key, value, text: valueText } = line;
      values.set(key, typeof value === 'number' ? valueText.trim() : String(value));
    }
    return values.size > 0 ? values : undefined;
  },
  copyEntries(from, into, names, serverType) {
    const source = parseServerPropertiesRobust(from, serverType);
    const target = parseServerPropertiesRobust(into, serverType);
    return sharedPartOf(takeProperties(source, target, names));
  },
};

type Row = Readonly<Record<string, unknown>>;

/**
 * Players are identified by name, as in the game's own commands: a player's id depends on the login settings of the server,
 * and some rows get their id later.
 */
function nameOfRow(value: unknown): string | undefined {
  if (typeof value !== 'object' || value === null) return undefined;
  const { uuid, xuid, ip, id, name } = value as Row;
  const rowName = id || ip || (typeof name === 'string' && name.toLowerCase()) || uuid || xuid;
  return rowName ? String(rowName) : undefined;
}

/** The average length of an entry in any of the lists is far greater. */
const MIN_ENTRY_LENGTH = 20;

/** A text that consists of brackets takes seconds to parse, and another member may have stored it. */
function hasTooManyBrackets(text: string): boolean {
  let left = 1000 + text.length / MIN_ENTRY_LENGTH;
  for (const _bracket of text.matchAll(/[[{]/g)) {
    left -= 1;
    if (left < 0) return true;
  }
  return false;
}

export function readRows(text: string): readonly unknown[] | undefined {
  const rows = hasTooManyBrackets(text) ? undefined : parseJson(text.replace(/^\uFEFF/, ''));
  return Array.isArray(rows) ? rows : undefined;
}

/** The rows of a JSON list by their names. */
export const rowsByName = (text: string): ReadonlyMap<string, Row> =>
  new Map(
    (readRows(text) ?? []).flatMap((row): readonly (readonly [string, Row])[] => {
      const name = nameOfRow(row);
      return name === undefined ? [] : [[name, row as Row]];
    }),
  );

/** `unshared`: fields that are irrelevant to other members, or differ between computers. */
const listForm = (...unshared: readonly string[]): TextForm => ({
  read(text) {
    if (!readRows(text)) return undefined;
    const values = [...rowsByName(text)].map(([name, row]): readonly [string, string] => {
      const fields = Object.entries(row).filter(([field]) => !unshared.includes(field));
      return [name, JSON.stringify(fields.sort(([one], [other]) => (one < other ? -1 : 1)))];
    });
    return new Map(values);
  },
  copyEntries(from, into, names) {
    const given = [...rowsByName(from)].flatMap(([name, row]) => (names.has(name) ? [row] : []));
    return editJsonList(readRows(into) ? into.replace(/^\uFEFF/, '') : '[]', {
      removes: (row) => names.has(nameOfRow(row) ?? ''),
      adds: given,
    });
  },
});

interface SharedFile {
  readonly javaFile: string;
  readonly bedrockFile: string;
  readonly form: TextForm;
}

const file = (javaFile: string, form: TextForm, bedrockFile = javaFile): SharedFile => ({
  javaFile,
  bedrockFile,
  form,
});

/** The settings files that members share, by the keys of their rows. */
export const SERVER_CONFIG_FILES = {
  'server.properties': file('server.properties', PROPERTIES),
  'ops.json': file('ops.json', listForm(), PLAYER_FILES.bedrock.operators),
  'whitelist.json': file('whitelist.json', listForm(), PLAYER_FILES.bedrock.whitelist),
  'banned-players.json': file('banned-players.json', listForm()),
  'banned-ips.json': file('banned-ips.json', listForm()),
  // The game changes this date at each visit of the player.
  'usercache.json': file('usercache.json', listForm('expiresOn')),
  'scheduled-tasks.json': file(
    'vezorivarive/scheduled-tasks.json',
    listForm('enabled', 'lastRun', 'nextRun'),
  ),
} as const satisfies Record<string, SharedFile>;

export type ConfigKey = keyof typeof SERVER_CONFIG_FILES;
export const CONFIG_KEYS = Object.keys(SERVER_CONFIG_FILES) as readonly ConfigKey[];

export const fileOf = (key: ConfigKey, isBedrock: boolean): string =>
  SERVER_CONFIG_FILES[key][isBedrock ? 'bedrockFile' : 'javaFile'];

/** The part of a file that other members may get. Undefined for an invalid file. */
export function shareableText(key: ConfigKey, text: string, serverType?: string): string | undefined {
  if (!SERVER_CONFIG_FILES[key].form.read(text, serverType)) return undefined;
  if (key !== 'server.properties') return text.trim();
  const shared = sharedPartOf(parseServerPropertiesRobust(text, serverType));
  return shared.replace(/\r\n?/g, '\n').trim();
}

/** An empty row has no values yet. Undefined for an invalid text. */
export function valuesOfRow(key: ConfigKey, text: string, serverType?: string): SettingValues | undefined {
  return text.trim() === '' ? NO_VALUES : SERVER_CONFIG_FILES[key].form.read(text, serverType);
}

/** `property_value` as text: other clients may have stored it as JSON. */
export function normalizeRemotePropertiesValueToText(value: unknown): string {
  if (typeof value === 'string') return value;
  return value === null || value === undefined ? '' : JSON.stringify(value);
}
