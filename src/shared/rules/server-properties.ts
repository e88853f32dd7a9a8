import { compareGameVersions } from './game-versions';

/*
 * The text of a `server.properties`. Everybody who changes such a file goes through this model, so that comments,
 * blank lines, the order of keys and every value that nobody changed come through.
 */

export type PropertyValue = string | number | boolean;

export type PropertiesLine =
  /** What is no property in our eyes is kept word for word: "key: value" means something to the game. */
  | { readonly type: 'blank' | 'comment'; readonly original: string }
  | {
      readonly type: 'property';
      /** As read; the key and the escaped value once the property was set here. */
      readonly original: string;
      readonly key: string;
      readonly value: PropertyValue;
    };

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

/** The text of a whole file, written so that the game of this server reads every letter. */
export const propertiesTextFor = (server: GameOfServer, text: string): string =>
  readsOnlyCharacterCodes(server)
    ? text.replace(/^(?![ \t\f]*[#!]).+/gm, (line) => withCharacterCodes(line))
    : text;

const readCharacterCodes = (written: string): string =>
  written.replace(/\\u([\da-f]{4})/gi, (_, code: string) => String.fromCharCode(Number.parseInt(code, 16)));

/** Letters that older versions of the game need as codes. Those of ASCII stay, for they may mean something to the game. */
const withLetters = (raw: string): string =>
  raw.replace(/(?<!\\)((?:\\\\)*)\\u((?!00[0-7])[\da-f]{4})/gi, (_, before: string, code: string) => {
    return before + String.fromCharCode(Number.parseInt(code, 16));
  });

const withSectionSigns = (raw: string) => raw.replace(/\\u00a7/gi, '§');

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

function parseLine(original: string): PropertiesLine {
  const trimmed = original.trim();
  if (trimmed === '') return { type: 'blank', original: '' };
  const equals = original.indexOf('=');
  if (/^[#!]/.test(trimmed) || equals < 0) return { type: 'comment', original };
  const key = original.slice(0, equals).trim();
  return { type: 'property', original, key, value: readValue(key, original.slice(equals + 1)) };
}

function parsed(lines: readonly PropertiesLine[]): ParsedServerProperties {
  const entries = lines.flatMap((line) => (line.type === 'property' ? [[line.key, line.value]] : []));
  return { lines, properties: Object.fromEntries(entries) };
}

export const parseServerPropertiesRobust = (content: string): ParsedServerProperties =>
  parsed(content.split(/\r?\n/).map(parseLine));

/** Numbers and names keep the form they were read in: a world called "1.20" is not the world "1.2". */
function textOf(line: PropertiesLine): string {
  if (line.type !== 'property') return line.original;
  const { original, key, value } = line;
  const raw = original.slice(original.indexOf('=') + 1);
  if (typeof value === 'string') return `${key}=${withSectionSigns(raw)}`;
  return `${key}=${typeof value === 'boolean' && key !== 'level-name' ? value : raw.trim()}`;
}

export const serializeServerPropertiesRobust = ({ lines }: ParsedServerProperties): string =>
  lines
    .filter((line) => line.type !== 'property' || line.key !== '')
    .map(textOf)
    .join('\n');

const propertyLine = (key: string, value: PropertyValue): PropertiesLine => ({
  type: 'property',
  original: `${key}=${escapePropertyValueForFile(value)}`,
  key,
  value,
});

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
    return propertyLine(line.key, value);
  });
  const added = [...wanted].filter(([key]) => !found.has(key));
  return parsed([...changed, ...added.map(([key, value]) => propertyLine(key, value))]);
}

/** Takes every line with one of these keys out. */
export const withoutServerProperties = (
  { lines }: ParsedServerProperties,
  keys: readonly string[],
): ParsedServerProperties =>
  parsed(lines.filter((line) => line.type !== 'property' || !keys.includes(line.key)));

/** What a backslash and the letters behind it stand for. */
const readEscapes = (written: string): string =>
  written.replace(/\\(?:u([\da-f]{4})|(.))/gi, (_, code?: string, letter = '') =>
    code ? String.fromCharCode(Number.parseInt(code, 16)) : letter,
  );

/** The folder of the world. It is read as it is written: a world called "1.20" is not the world "1.2". */
export function levelNameOf({ lines }: ParsedServerProperties): string {
  for (const wanted of ['level-name', 'LevelName']) {
    const line = lines.findLast((candidate) => candidate.type === 'property' && candidate.key === wanted);
    const name = line && readEscapes(line.original.slice(line.original.indexOf('=') + 1)).trim();
    if (name) return name;
  }
  return 'world';
}

/** The text of a new file, without a line break at its end. */
export const serializeServerProperties = (properties: Readonly<Record<string, PropertyValue>>): string =>
  Object.entries(properties)
    .map(([key, value]) => `${key}=${escapePropertyValueForFile(value)}`)
    .join('\n');
