import { compareGameVersions } from './game-versions';

/*
 * The text of a `server.properties`. Everybody who changes such a file goes through this model, so that comments,
 * blank lines, the order of keys and every value that nobody changed come through.
 */

export type PropertyValue = string | number | boolean;

interface WrittenLine {
  /** As read; the key and the escaped value once the property was set here. */
  readonly original: string;
  /** The line break after it. Missing for the last line, and for one that was added here. */
  readonly end?: string;
}

type PropertiesLine = WrittenLine &
  (
    | /** What is no property in our eyes is kept word for word: "key: value" means something to the game. */
    { readonly type: 'blank' | 'comment' }
    | { readonly type: 'property'; readonly key: string; readonly value: PropertyValue }
  );

export interface ParsedServerProperties {
  readonly lines: readonly PropertiesLine[];
  /** Of a key that stands there twice the later value, as the game reads it. */
  readonly properties: Readonly<Record<string, PropertyValue>>;
}

/**
 * Backslashes that mean something to the game: at the end of a line they join the next one to it, before a "u" that
 * begins no character code they make it reject the whole file, and before a blank they vanish. They are written twice.
 */
const TELLING_BACKSLASHES = /\\+(?=\n|$|[ \t\f]|u(?![\da-f]{4}))/gi;

const readBackslashes = (text: string) =>
  text.replace(TELLING_BACKSLASHES, (run) => (run.length % 2 === 0 ? run.slice(run.length / 2) : run));

/** What is written after the "=". No text can add a line or take one away. */
export function escapePropertyValueForFile(value: PropertyValue): string {
  if (typeof value !== 'string') return String(value);
  return value
    .replace(/\r\n?/g, '\n')
    .replace(TELLING_BACKSLASHES, '$&$&')
    .replaceAll('\n', '\\n')
    .replace(/^(?=[ \t\f])/, '\\');
}

/** The game drops the blanks before a value, unless a backslash stands before the first of them. */
const withoutDroppedBlanks = (raw: string) => raw.replace(/^[ \t\f]+/, '').replace(/^\\(?=[ \t\f])/, '');

interface GameOfServer {
  readonly serverType?: string;
  readonly version?: string;
}

/** Before 1.20 the Java game reads the file in another encoding, and takes each letter beyond ASCII for two or three others. */
export const readsOnlyCharacterCodes = ({ serverType, version = '' }: GameOfServer): boolean =>
  serverType !== 'bedrock' && version !== '' && compareGameVersions(version, '1.20') < 0;

/** Text as every version of the Java game reads it. A single backslash before a letter means nothing to the game. */
export const withCharacterCodes = (text: string): string =>
  text.replace(/(\\*)([\u0080-\uffff])/g, (_, backslashes: string, letter: string) => {
    const code = letter.charCodeAt(0).toString(16).padStart(4, '0');
    return `${backslashes.slice(backslashes.length % 2)}\\u${code}`;
  });

/**
 * A new text for a whole file, as the game of this server reads it. Lines that stand in the present text stay as they are:
 * a world called "Fjörd" in another form would be another world.
 */
export function propertiesTextFor(server: GameOfServer, text: string, present = ''): string {
  const lineBreak = /\r?\n/.exec(present)?.[0];
  const isUniform = !text.includes('\r'); // as text fields of a page hand it over
  const lines = isUniform && lineBreak ? text.replaceAll('\n', lineBreak) : text;
  if (!readsOnlyCharacterCodes(server)) return lines;
  const known = new Set(present.split(/\r?\n/));
  return lines.replace(/^(?![ \t\f]*[#!]).+/gm, (line) =>
    known.has(line.replace(/\r$/, '')) ? line : withCharacterCodes(line),
  );
}

const readCharacterCodes = (written: string): string =>
  written.replace(/\\u([\da-f]{4})/gi, (_, code: string) => String.fromCharCode(Number.parseInt(code, 16)));

/** Letters that older versions of the game need as codes. Those of ASCII stay, for they may mean something to the game. */
const withLetters = (raw: string): string =>
  raw.replace(/(?<!\\)((?:\\\\)*)\\u((?!00[0-7])[\da-f]{4})/gi, (_, before: string, code: string) => {
    return before + String.fromCharCode(Number.parseInt(code, 16));
  });

/** Text that may look like a number. */
const MESSAGES: readonly string[] = ['motd', 'server-name'];

function readValue(key: string, raw: string): PropertyValue {
  const trimmed = raw.trim();
  if (key === 'level-seed') return readBackslashes(withLetters(trimmed));
  if (/^(true|false)$/i.test(trimmed)) return trimmed.toLowerCase() === 'true';
  if (!MESSAGES.includes(key) && /^-?\d+(\.\d+)?$/.test(trimmed)) return Number(trimmed);
  if (key === 'level-name') return readBackslashes(readCharacterCodes(raw));
  return readBackslashes(withLetters(withoutDroppedBlanks(raw)).replaceAll('\\n', '\n'));
}

/** What is written after the first "=". */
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
  const pieces = content.split(/(\r?\n)/); // lines and line breaks in turns
  return parsed(pieces.flatMap((piece, at) => (at % 2 === 0 ? parseLine(piece, pieces[at + 1]) : [])));
}

/** Every line that was not set here comes out as it was read, letter by letter. */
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

/** A world called "1.20" is not the world "1.2". */
const says = (line: PropertiesLine, value: PropertyValue): boolean =>
  line.type === 'property' &&
  line.value === value &&
  (typeof value !== 'number' || writtenValueOf(line).trim() === String(value));

/** Sets properties where they stand, each of them everywhere; new ones come last. */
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
    return says(line, value) ? line : propertyLine(line.key, value, line);
  });
  const added = [...wanted].filter(([key]) => !found.has(key));
  return parsed([...changed, ...added.map(([key, value]) => propertyLine(key, value))]);
}

/** The same for a whole text. */
export const withProperties = (text: string, updates: Readonly<Record<string, PropertyValue>>): string =>
  serializeServerPropertiesRobust(updateServerPropertiesRobust(parseServerPropertiesRobust(text), updates));

/** Takes every line with one of these keys out. */
export const withoutServerProperties = (
  { lines }: ParsedServerProperties,
  keys: readonly string[],
): ParsedServerProperties =>
  parsed(lines.filter((line) => line.type !== 'property' || !keys.includes(line.key)));

const OF_ONE_COMPUTER =
  /^(?:server-ip|server-port(?:v6)?|server-udp-ports|query\.port|rcon\.port|management-server-(?:host|port))$/;
const SECRET = /password|secret/i;

/** Addresses and ports, which other programs may have elsewhere, and secrets. */
export const isOfOneComputer = (key: string): boolean => OF_ONE_COMPUTER.test(key) || SECRET.test(key);

/** What a backslash and the letters behind it stand for. */
const readEscapes = (written: string): string =>
  written.replace(/\\(?:u([\da-f]{4})|(.))/gi, (_, code?: string, letter = '') =>
    code ? String.fromCharCode(Number.parseInt(code, 16)) : letter,
  );

/** The folder of the world. It is read as it is written: a world called "1.20" is not the world "1.2". */
export function levelNameOf({ lines }: ParsedServerProperties): string {
  for (const wanted of ['level-name', 'LevelName']) {
    const line = lines.findLast((candidate) => candidate.type === 'property' && candidate.key === wanted);
    const name = line && readEscapes(writtenValueOf(line)).trim();
    if (name) return name;
  }
  return 'world';
}

/** The text of a new file, without a line break at its end. */
export const serializeServerProperties = (properties: Readonly<Record<string, PropertyValue>>): string =>
  Object.entries(properties)
    .map(([key, value]) => `${key}=${escapePropertyValueForFile(value)}`)
    .join('\n');
