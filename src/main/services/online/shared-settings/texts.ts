import { editJsonList } from '#shared/rules/json-list';
import {
  isOfOneComputer,
  type ParsedServerProperties,
  parseServerPropertiesRobust,
  serializeServerPropertiesRobust,
  withoutServerProperties,
  writtenValueOf,
} from '#shared/rules/server-properties';
import { NOTHING_SAID, type Said } from './rule';

/** How the text of a shared file is read and changed. */
interface TextForm {
  /** Undefined for a text that makes no sense, such as one that is only half written. */
  readonly read: (text: string) => Said | undefined;
  /** Makes `into` say of the named things what `from` says. Everything else in it stays as it is written. */
  readonly take: (from: string, into: string, names: ReadonlySet<string>) => string;
}

const isShared = (key: string): boolean => key !== '' && !isOfOneComputer(key);

/** Without the lines that nobody else gets. */
function withoutOwnProperties(present: ParsedServerProperties): ParsedServerProperties {
  return withoutServerProperties(present, Object.keys(present.properties).filter(isOfOneComputer));
}

export function takeProperties(
  from: ParsedServerProperties,
  into: ParsedServerProperties,
  names: ReadonlySet<string>,
): ParsedServerProperties {
  // Of a key that stands there twice, the later line counts.
  const given = new Map(
    from.lines.flatMap((line) =>
      line.type === 'property' && names.has(line.key) && isShared(line.key) ? [[line.key, line]] : [],
    ),
  );
  const placed = new Set<string>();
  const lines = into.lines.flatMap((line) => {
    if (line.type !== 'property' || !names.has(line.key) || !isShared(line.key)) return [line];
    placed.add(line.key);
    const taken = given.get(line.key);
    return taken ? { ...taken, end: line.end } : [];
  });
  const added = [...given].flatMap(([key, line]) => (placed.has(key) ? [] : { ...line, end: undefined }));
  const isEmpty = lines.every(({ type }) => type === 'blank');
  const text = serializeServerPropertiesRobust({
    lines: [...(isEmpty ? [] : lines), ...added],
    properties: {},
  });
  return parseServerPropertiesRobust(text);
}

const PROPERTIES: TextForm = {
  read(text) {
    const said = new Map<string, string>();
    for (const line of parseServerPropertiesRobust(text).lines) {
      if (line.type !== 'property' || !isShared(line.key)) continue;
      const { key, value } = line;
      // A world called "1.20" is not the world "1.2".
      const isNumber = typeof value === 'number';
      said.set(key, isNumber ? writtenValueOf(line).trim() : String(value));
    }
    return said.size > 0 ? said : undefined;
  },
  take(from, into, names) {
    const [source, target] = [from, into].map(parseServerPropertiesRobust) as [
      ParsedServerProperties,
      ParsedServerProperties,
    ];
    return serializeServerPropertiesRobust(withoutOwnProperties(takeProperties(source, target, names)));
  },
};

type Row = Readonly<Record<string, unknown>>;

/**
 * Players are known by their names, as the game's own commands know them: the id of one depends on how a server asks
 * who somebody is, and some rows get it later.
 */
function nameOfRow(value: unknown): string | undefined {
  if (typeof value !== 'object' || value === null) return undefined;
  const { uuid, xuid, ip, id, name } = value as Row;
  const found = id || ip || (typeof name === 'string' && name.toLowerCase()) || uuid || xuid;
  return found ? String(found) : undefined;
}

export function readRows(text: string): readonly unknown[] | undefined {
  try {
    const rows: unknown = JSON.parse(text.replace(/^\uFEFF/, ''));
    return Array.isArray(rows) ? rows : undefined;
  } catch {
    return undefined;
  }
}

/** The rows of a JSON list by their names. */
export const rowsByName = (text: string): ReadonlyMap<string, Row> =>
  new Map(
    (readRows(text) ?? []).flatMap((row): readonly (readonly [string, Row])[] => {
      const name = nameOfRow(row);
      return name === undefined ? [] : [[name, row as Row]];
    }),
  );

/** `unshared`: fields that are not worth telling anybody, or not the same on two computers. */
const listForm = (...unshared: readonly string[]): TextForm => ({
  read(text) {
    if (!readRows(text)) return undefined;
    const said = [...rowsByName(text)].map(([name, row]): readonly [string, string] => {
      const fields = Object.entries(row).filter(([field]) => !unshared.includes(field));
      return [name, JSON.stringify(fields.sort(([one], [other]) => (one < other ? -1 : 1)))];
    });
    return new Map(said);
  },
  take(from, into, names) {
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

/** The files that the members of a shared server have in common, by the keys of their rows. */
export const SERVER_CONFIG_FILES = {
  'server.properties': file('server.properties', PROPERTIES),
  'ops.json': file('ops.json', listForm(), 'permissions.json'),
  'whitelist.json': file('whitelist.json', listForm(), 'allowlist.json'),
  'banned-players.json': file('banned-players.json', listForm()),
  'banned-ips.json': file('banned-ips.json', listForm()),
  // The game moves the date with each visit.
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

/** What others may get of a file. Undefined for one that makes no sense. */
export function shareableText(key: ConfigKey, text: string): string | undefined {
  if (!SERVER_CONFIG_FILES[key].form.read(text)) return undefined;
  if (key !== 'server.properties') return text.trim();
  const shared = withoutOwnProperties(parseServerPropertiesRobust(text));
  return serializeServerPropertiesRobust(shared).replaceAll('\r\n', '\n').trim();
}

/** What a row says. One that was never filled says nothing yet. */
export function rowSays(key: ConfigKey, text: string): Said | undefined {
  return text.trim() === '' ? NOTHING_SAID : SERVER_CONFIG_FILES[key].form.read(text);
}

/** `property_value` as text: other clients may have stored it as JSON. */
export function normalizeRemotePropertiesValueToText(value: unknown): string {
  if (typeof value === 'string') return value;
  return value === null || value === undefined ? '' : JSON.stringify(value);
}
