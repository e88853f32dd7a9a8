import { compareGameVersions } from './game-versions';
import { editionOf } from './server-kinds';

/*
 * Parses and writes `server.properties`. All changes to such a file use this model, which keeps comments, blank
 * lines, the order of keys and all unchanged values. It follows the rules of Java's `Properties`, or those of the
 * Bedrock server, which reads only "key=value" and no escapes.
 */

export type PropertyValue = string | number | boolean;

interface WrittenLine {
  /** The original text, with all lines on which a value continues, or the key and escaped value after a change. */
  readonly original: string;
  /** The line break after the line. Missing for the last line and for added lines. */
  readonly end?: string;
  /** Whether the file ends where this line continues. An added line would become a part of it. */
  readonly isOpen?: boolean;
}

type PropertiesLine = WrittenLine &
  (
    | /** Comments also include lines that the Bedrock server ignores. */
    { readonly type: 'blank' | 'comment' }
    | {
        readonly type: 'property';
        readonly key: string;
        readonly value: PropertyValue;
        /** The value as the game reads it: a world called "1.20" is not the world "1.2". */
        readonly text: string;
      }
  );

export interface ParsedServerProperties {
  readonly lines: readonly PropertiesLine[];
  /** The last value of a repeated key, as the game reads it. */
  readonly properties: Readonly<Record<string, PropertyValue>>;
  /** The type of the server that reads the file. Java if omitted. */
  readonly serverType?: string;
}

/** The escaped value after the "=". No text can add or remove a line. */
export function escapePropertyValueForFile(value: PropertyValue, serverType?: string): string {
  const text = String(value).replace(/\r\n?/g, '\n');
  // Java ignores spaces before a value unless the first one is escaped.
  const forJava = () => text.replaceAll('\\', '\\\\').replace(/^(?=[ \t\f])/, '\\');
  return (editionOf(serverType) === 'bedrock' ? text : forJava()).replaceAll('\n', '\\n');
}

export interface GameOfServer {
  readonly serverType?: string;
  readonly version?: string;
}

/**
 * Before 1.20, the Java game reads the file in another encoding and replaces each non-ASCII letter by two or three
 * others.
 */
export const readsOnlyCharacterCodes = ({ serverType, version = '' }: GameOfServer): boolean =>
  editionOf(serverType) !== 'bedrock' && version !== '' && compareGameVersions(version, '1.20') < 0;

/**
 * Writes non-ASCII letters as codes, which every version of the Java game reads. The game ignores a single backslash
 * before other letters.
 */
export const withCharacterCodes = (text: string): string =>
  text.replace(/(?<!\\)(\\*)([\u0080-\uffff])/g, (_, backslashes: string, letter: string) => {
    const code = letter.charCodeAt(0).toString(16).padStart(4, '0');
    return `${backslashes.slice(backslashes.length % 2)}\\u${code}`;
  });

/**
 * Converts the new text of a whole file for the server's game version. Lines that exist in the present text stay
 * unchanged: another encoding of a world's name such as "Fjörd" would name another world.
 */
export function propertiesTextFor(server: GameOfServer, text: string, present = ''): string {
  const lineBreak = /\r\n?|\n/.exec(present)?.[0];
  const isUniform = !text.includes('\r'); // text fields of the window use only "\n"
  const whole = isUniform && lineBreak ? text.replaceAll('\n', lineBreak) : text;
  if (!readsOnlyCharacterCodes(server)) return whole;
  const presentLines = new Set(parseServerPropertiesRobust(present).lines.map(({ original }) => original));
  const written = parseServerPropertiesRobust(whole);
  const lines = written.lines.map((line) =>
    line.type !== 'property' || presentLines.has(line.original)
      ? line
      : { ...line, original: withCharacterCodes(line.original) },
  );
  return serializeServerPropertiesRobust({ ...written, lines });
}

const CONTROLS: Readonly<Record<string, string>> = { n: '\n', r: '\r', t: '\t', f: '\f' };

/** Java ignores a backslash before other letters. */
const readEscapes = (written: string): string =>
  written.replace(/\\(?:u([\da-fA-F]{4})|(.?))/gs, (_, code: string | undefined, letter: string) =>
    code ? String.fromCharCode(Number.parseInt(code, 16)) : (CONTROLS[letter] ?? letter),
  );

/** Texts that may look like numbers but must stay texts. */
const MESSAGES: readonly string[] = ['motd', 'server-name'];

function readValue(key: string, text: string): PropertyValue {
  const trimmed = text.trim();
  if (key === 'level-seed') return trimmed;
  // The game reads "true" with a space after it as false.
  if (/^(true|false)$/i.test(trimmed)) return text.toLowerCase() === 'true';
  return !MESSAGES.includes(key) && /^-?\d+(\.\d+)?$/.test(trimmed) ? Number(trimmed) : text;
}

/** Names each field, because a spread would make the parser three times slower. */
const propertyOf = ({ original, end, isOpen }: WrittenLine, key: string, text: string): PropertiesLine => ({
  type: 'property',
  original,
  end,
  isOpen,
  key,
  text,
  value: readValue(key, text),
});

/** The key ends at the first separator without a backslash before it. */
function readJavaProperty(line: WrittenLine, joined: string): PropertiesLine {
  let keyEnd = 0;
  while (keyEnd < joined.length && !'=: \t\f'.includes(joined.charAt(keyEnd))) {
    keyEnd += joined.charAt(keyEnd) === '\\' ? 2 : 1;
  }
  const written = joined.slice(keyEnd).replace(/^[ \t\f]*[=:]?[ \t\f]*/, '');
  return propertyOf(line, readEscapes(joined.slice(0, keyEnd)), readEscapes(written));
}

/** Whether a line ends with a backslash that is not escaped itself, and so continues in the next line. */
function endsWithBackslash(line: string): boolean {
  let end = line.length;
  while (line[end - 1] === '\\') end--;
  return (line.length - end) % 2 === 1;
}

function readJavaLines(content: string): readonly PropertiesLine[] {
  const lines: PropertiesLine[] = [];
  const pieces = content.split(/(\r\n?|\n)/); // lines and line breaks alternate
  let original = '';
  let joined = '';
  for (let at = 0; at < pieces.length; at += 2) {
    const piece = pieces[at] ?? '';
    const end = pieces[at + 1];
    const text = piece.replace(/^[ \t\f]+/, '');
    const isComment = joined === '' && /^[#!]/.test(text);
    const isContinued = !isComment && endsWithBackslash(text);
    const isOpen = end === undefined && (isContinued || (text === '' && original !== ''));
    original += piece;
    joined += isContinued ? text.slice(0, -1) : text;
    if (isContinued && end !== undefined) {
      original += end;
      continue;
    }
    if (isComment) lines.push({ type: 'comment', original, end });
    else if (joined === '') lines.push({ type: 'blank', original, end, isOpen });
    else lines.push(readJavaProperty({ original, end, isOpen }, joined));
    original = '';
    joined = '';
  }
  return lines;
}

function readBedrockLine(original: string, end?: string): PropertiesLine {
  const trimmed = original.trim();
  if (trimmed === '') return { type: 'blank', original, end };
  const equals = original.indexOf('=');
  if (/^[#!]/.test(trimmed) || equals < 0) return { type: 'comment', original, end };
  return propertyOf({ original, end }, original.slice(0, equals).trim(), original.slice(equals + 1).trim());
}

function readBedrockLines(content: string): readonly PropertiesLine[] {
  const pieces = content.split(/(\r?\n)/);
  return pieces.flatMap((piece, at) => (at % 2 === 0 ? readBedrockLine(piece, pieces[at + 1]) : []));
}

function parsed(lines: readonly PropertiesLine[], serverType?: string): ParsedServerProperties {
  const entries = lines.flatMap((line) => (line.type === 'property' ? [[line.key, line.value]] : []));
  return { lines, properties: Object.fromEntries(entries), serverType };
}

export const parseServerPropertiesRobust = (content: string, serverType?: string): ParsedServerProperties =>
  parsed(
    editionOf(serverType) === 'bedrock' ? readBedrockLines(content) : readJavaLines(content),
    serverType,
  );

/** Unchanged lines are written exactly as they were read. */
export function serializeServerPropertiesRobust({ lines }: ParsedServerProperties): string {
  const usualEnd = lines.find(({ end }) => end)?.end ?? '\n';
  return lines
    .map(({ original, end = usualEnd, isOpen }, at) => {
      if (at === lines.length - 1) return original;
      return original + (isOpen ? end + end : end); // an empty line ends a continued one
    })
    .join('');
}

function propertyLine(
  key: string,
  value: PropertyValue,
  serverType?: string,
  replaced?: PropertiesLine,
): PropertiesLine {
  const written = escapePropertyValueForFile(value, serverType);
  const hasCodes = editionOf(serverType) !== 'bedrock' && /\\u[\da-f]{4}/i.test(replaced?.original ?? '');
  return {
    type: 'property',
    original: `${key}=${hasCodes ? withCharacterCodes(written) : written}`,
    end: replaced?.end,
    key,
    value,
    text: String(value),
  };
}

/** Compares numbers as text: a world called "1.20" is not the world "1.2". */
const hasValue = (line: PropertiesLine, value: PropertyValue): boolean =>
  line.type === 'property' &&
  line.value === value &&
  (typeof value !== 'number' || line.text.trim() === String(value));

/** Changes properties in place, including repeated ones, and adds new ones at the end. */
export function updateServerPropertiesRobust(
  { lines, serverType }: ParsedServerProperties,
  updates: Readonly<Record<string, PropertyValue>>,
): ParsedServerProperties {
  const newValues = new Map(Object.entries(updates));
  const presentKeys = new Set<string>();
  const changed = lines.map((line) => {
    const value = line.type === 'property' ? newValues.get(line.key) : undefined;
    if (line.type !== 'property' || value === undefined) return line;
    presentKeys.add(line.key);
    return hasValue(line, value) ? line : propertyLine(line.key, value, serverType, line);
  });
  const added = [...newValues].flatMap(([key, value]) =>
    presentKeys.has(key) ? [] : propertyLine(key, value, serverType),
  );
  return parsed([...changed, ...added], serverType);
}

/** Changes properties in a text. */
export const withProperties = (
  text: string,
  updates: Readonly<Record<string, PropertyValue>>,
  serverType?: string,
): string =>
  serializeServerPropertiesRobust(
    updateServerPropertiesRobust(parseServerPropertiesRobust(text, serverType), updates),
  );

/** Removes every line with one of these keys. */
export const withoutServerProperties = (
  { lines, serverType }: ParsedServerProperties,
  keys: readonly string[],
): ParsedServerProperties =>
  parsed(
    lines.filter((line) => line.type !== 'property' || !keys.includes(line.key)),
    serverType,
  );

const OF_ONE_COMPUTER =
  /^(?:server-ip|server-port(?:v6)?|server-udp-ports|vezorivarive-public-address|query\.port|rcon\.port|management-server-(?:host|port))$/;
const SECRET = /password|secret/i;

/** Addresses, ports and secrets, which are valid on one computer only. */
export const isOfOneComputer = (key: string): boolean => OF_ONE_COMPUTER.test(key) || SECRET.test(key);

/** Like the game, reads "world/" and "./world" as "world". */
function cleanFolderName(name: string): string {
  const isKept = (part: string, index: number) => part !== '.' && (part !== '' || index === 0);
  return name.split('/').filter(isKept).join('/') || '.';
}

/**
 * The path of the world's folder in the server folder, as text, because a world called "1.20" is not the world "1.2".
 */
export function levelNameOf({ lines }: ParsedServerProperties): string {
  // Some old files have the second name.
  for (const key of ['level-name', 'LevelName']) {
    const line = lines.findLast((candidate) => candidate.type === 'property' && candidate.key === key);
    if (line?.type === 'property' && line.text.trim()) return cleanFolderName(line.text.trim());
  }
  return 'world';
}
