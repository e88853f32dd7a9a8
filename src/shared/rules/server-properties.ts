import { compareGameVersions } from './game-versions';

/*
 * Parses and writes `server.properties`. All changes to such a file use this model, which keeps comments, blank
 * lines, the order of keys and all unchanged values.
 */

export type PropertyValue = string | number | boolean;

interface WrittenLine {
  /** The original text of the line, or the key and escaped value after a change. */
  readonly original: string;
  /** The line break after the line. Missing for the last line and for added lines. */
  readonly end?: string;
}

type PropertiesLine = WrittenLine &
  (
    | /** Lines that this model cannot interpret are kept unchanged, because the game may read them: "key: value" is valid there. */
    { readonly type: 'blank' | 'comment' }
    | { readonly type: 'property'; readonly key: string; readonly value: PropertyValue }
  );

export interface ParsedServerProperties {
  readonly lines: readonly PropertiesLine[];
  /** The last value of a repeated key, as the game reads it. */
  readonly properties: Readonly<Record<string, PropertyValue>>;
}

/**
 * Backslashes that the game would interpret: at the end of a line they join the next line, before an incomplete "u"
 * code they make the whole file invalid, and before a space they disappear. They are written twice.
 */
const SPECIAL_BACKSLASHES = /\\+(?=\n|$|[ \t\f]|u(?![\da-f]{4}))/gi;

const readBackslashes = (text: string) =>
  text.replace(SPECIAL_BACKSLASHES, (run) => (run.length % 2 === 0 ? run.slice(run.length / 2) : run));

/** The escaped value after the "=". No text can add or remove a line. */
export function escapePropertyValueForFile(value: PropertyValue): string {
  if (typeof value !== 'string') return String(value);
  return value
    .replace(/\r\n?/g, '\n')
    .replace(SPECIAL_BACKSLASHES, '$&$&')
    .replaceAll('\n', '\\n')
    .replace(/^(?=[ \t\f])/, '\\');
}

/** The game ignores spaces before a value unless the first one is escaped. */
const withoutDroppedBlanks = (raw: string) => raw.replace(/^[ \t\f]+/, '').replace(/^\\(?=[ \t\f])/, '');

interface GameOfServer {
  readonly serverType?: string;
  readonly version?: string;
}

/**
 * Before 1.20, the Java game reads the file in another encoding and replaces each non-ASCII letter by two or three
 * others.
 */
export const readsOnlyCharacterCodes = ({ serverType, version = '' }: GameOfServer): boolean =>
  serverType !== 'bedrock' && version !== '' && compareGameVersions(version, '1.20') < 0;

/**
 * Writes non-ASCII letters as codes, which every version of the Java game reads. The game ignores a single backslash
 * before other letters.
 */
export const withCharacterCodes = (text: string): string =>
  text.replace(/(\\*)([\u0080-\uffff])/g, (_, backslashes: string, letter: string) => {
    const code = letter.charCodeAt(0).toString(16).padStart(4, '0');
    return `${backslashes.slice(backslashes.length % 2)}\\u${code}`;
  });

/**
 * Converts the new text of a whole file for the server's game version. Lines that exist in the present text stay
 * unchanged: another encoding of a world's name such as "Fjörd" would name another world.
 */
export function propertiesTextFor(server: GameOfServer, text: string, present = ''): string {
  const lineBreak = /\r?\n/.exec(present)?.[0];
  const isUniform = !text.includes('\r'); // text fields of the window use only "\n"
  const lines = isUniform && lineBreak ? text.replaceAll('\n', lineBreak) : text;
  if (!readsOnlyCharacterCodes(server)) return lines;
  const known = new Set(present.split(/\r?\n/));
  return lines.replace(/^(?![ \t\f]*[#!]).+/gm, (line) =>
    known.has(line.replace(/\r$/, '')) ? line : withCharacterCodes(line),
  );
}

const readCharacterCodes = (written: string): string =>
  written.replace(/\\u([\da-f]{4})/gi, (_, code: string) => String.fromCharCode(Number.parseInt(code, 16)));

/** Replaces codes by letters. Codes of ASCII characters stay, because the characters may have a special meaning. */
const withLetters = (raw: string): string =>
  raw.replace(/(?<!\\)((?:\\\\)*)\\u((?!00[0-7])[\da-f]{4})/gi, (_, before: string, code: string) => {
    return before + String.fromCharCode(Number.parseInt(code, 16));
  });

/** Texts that may look like numbers but must stay texts. */
const MESSAGES: readonly string[] = ['motd', 'server-name'];

function readValue(key: string, raw: string): PropertyValue {
  const trimmed = raw.trim();
  if (key === 'level-seed') return readBackslashes(withLetters(trimmed));
  if (/^(true|false)$/i.test(trimmed)) return trimmed.toLowerCase() === 'true';
  if (!MESSAGES.includes(key) && /^-?\d+(\.\d+)?$/.test(trimmed)) return Number(trimmed);
  if (key === 'level-name') return readBackslashes(readCharacterCodes(raw));
  return readBackslashes(withLetters(withoutDroppedBlanks(raw)).replaceAll('\\n', '\n'));
}

/** The text after the first "=". */
export const writtenValueOf = ({ original }: PropertiesLine): string =>
  original.slice(original.indexOf('=') + 1);

function parseLine(original: string, end?: string): PropertiesLine {
  const trimmed = original.trim();
  if (trimmed === '') return { type: 'blank', original, end };
  const equals = original.indexOf('=');
  if (/^[#!]/.test(trimmed) || equals < 0) return { type: 'comment', original, end };
  const key = original.slice(0, equals).trim();
  return { type: 'property', original, end, key, value: readValue(key, original.slice(equals + 1)) };
}

function parsed(lines: readonly PropertiesLine[]): ParsedServerProperties {
  const entries = lines.flatMap((line) => (line.type === 'property' ? [[line.key, line.value]] : []));
  return { lines, properties: Object.fromEntries(entries) };
}

export function parseServerPropertiesRobust(content: string): ParsedServerProperties {
  const pieces = content.split(/(\r?\n)/); // lines and line breaks alternate
  return parsed(pieces.flatMap((piece, at) => (at % 2 === 0 ? parseLine(piece, pieces[at + 1]) : [])));
}

/** Unchanged lines are written exactly as they were read. */
export function serializeServerPropertiesRobust({ lines }: ParsedServerProperties): string {
  const usualEnd = lines.find(({ end }) => end)?.end ?? '\n';
  return lines
    .map(({ original, end = usualEnd }, at) => original + (at < lines.length - 1 ? end : ''))
    .join('');
}

const propertyLine = (key: string, value: PropertyValue, replaced?: PropertiesLine): PropertiesLine => {
  const written = escapePropertyValueForFile(value);
  const hasCodes = /\\u[\da-f]{4}/i.test(replaced?.original ?? '');
  return {
    type: 'property',
    original: `${key}=${hasCodes ? withCharacterCodes(written) : written}`,
    end: replaced?.end,
    key,
    value,
  };
};

/** Compares as text: a world called "1.20" is not the world "1.2". */
const hasValue = (line: PropertiesLine, value: PropertyValue): boolean =>
  line.type === 'property' &&
  line.value === value &&
  (typeof value !== 'number' || writtenValueOf(line).trim() === String(value));

/** Changes properties in place, including repeated ones, and adds new ones at the end. */
export function updateServerPropertiesRobust(
  { lines }: ParsedServerProperties,
  updates: Readonly<Record<string, PropertyValue>>,
): ParsedServerProperties {
  const wanted = new Map(Object.entries(updates));
  const found = new Set<string>();
  const changed = lines.map((line) => {
    const value = line.type === 'property' ? wanted.get(line.key) : undefined;
    if (line.type !== 'property' || value === undefined) return line;
    found.add(line.key);
    return hasValue(line, value) ? line : propertyLine(line.key, value, line);
  });
  const added = [...wanted].filter(([key]) => !found.has(key));
  return parsed([...changed, ...added.map(([key, value]) => propertyLine(key, value))]);
}

/** Changes properties in a text. */
export const withProperties = (text: string, updates: Readonly<Record<string, PropertyValue>>): string =>
  serializeServerPropertiesRobust(updateServerPropertiesRobust(parseServerPropertiesRobust(text), updates));

/** Removes every line with one of these keys. */
export const withoutServerProperties = (
  { lines }: ParsedServerProperties,
  keys: readonly string[],
): ParsedServerProperties =>
  parsed(lines.filter((line) => line.type !== 'property' || !keys.includes(line.key)));

const OF_ONE_COMPUTER =
  /^(?:server-ip|server-port(?:v6)?|server-udp-ports|vezorivarive-public-address|query\.port|rcon\.port|management-server-(?:host|port))$/;
const SECRET = /password|secret/i;

/** Addresses, ports and secrets, which are valid on one computer only. */
export const isOfOneComputer = (key: string): boolean => OF_ONE_COMPUTER.test(key) || SECRET.test(key);

/** Replaces escape sequences by their characters. */
const readEscapes = (written: string): string =>
  written.replace(/\\(?:u([\da-f]{4})|(.))/gi, (_, code?: string, letter = '') =>
    code ? String.fromCharCode(Number.parseInt(code, 16)) : letter,
  );

/** The name of the world's folder as text, because a world called "1.20" is not the world "1.2". */
export function levelNameOf({ lines }: ParsedServerProperties): string {
  for (const wanted of ['level-name', 'LevelName']) {
    const line = lines.findLast((candidate) => candidate.type === 'property' && candidate.key === wanted);
    const name = line && readEscapes(writtenValueOf(line)).trim();
    if (name) return name;
  }
  return 'world';
}

/** The text of a new file, without a final line break. */
export const serializeServerProperties = (properties: Readonly<Record<string, PropertyValue>>): string =>
  Object.entries(properties)
    .map(([key, value]) => `${key}=${escapePropertyValueForFile(value)}`)
    .join('\n');
