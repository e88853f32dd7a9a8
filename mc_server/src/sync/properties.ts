import { escapePropertyValueForFile } from '#shared/rules/server-properties';
import { changeServerProperties } from '../files';

/** The settings of a server's record that also stand in its `server.properties`. */
export interface PropertyFields {
  readonly port?: number;
  readonly maxPlayers?: number;
  readonly motd?: string;
  readonly whitelist?: boolean;
  readonly difficulty?: string;
  readonly gamemode?: string;
  readonly worldName?: string;
  readonly pvp?: boolean;
  readonly onlineMode?: boolean;
  /** Leaves the file alone. */
  readonly skipServerProperties?: boolean;
}

type Field = Exclude<keyof PropertyFields, 'skipServerProperties'>;

const asText = (value: unknown) => escapePropertyValueForFile(String(value));
const asFlag = (value: unknown) => String(Boolean(value));

/** Where each field stands in the file and how it is written there. */
const SERVER_PROPERTY_FIELDS: readonly (readonly [Field, key: string, write: (value: unknown) => string])[] = [
  ['port', 'server-port', asText],
  ['maxPlayers', 'max-players', asText],
  ['motd', 'motd', asText],
  ['whitelist', 'white-list', asFlag],
  ['difficulty', 'difficulty', asText],
  ['gamemode', 'gamemode', asText],
  ['worldName', 'level-name', asText],
  ['pvp', 'pvp', asFlag],
  ['onlineMode', 'online-mode', asFlag],
];

const CONTROLS: Readonly<Record<string, string>> = { n: '\n', r: '\r', t: '\t', f: '\f' };

/** What a value means to the game, which writes the same one with more backslashes than others do. */
const readAsGame = (raw: string): string =>
  raw
    .replace(/\\(u[\da-f]{4}|.)/gi, (_, escaped: string) =>
      escaped.length > 1
        ? String.fromCharCode(Number.parseInt(escaped.slice(1), 16))
        : (CONTROLS[escaped] ?? escaped),
    )
    .trim();

/** The key and the written value of a line, or nothing for comments and the like. */
function propertyIn(line: string): readonly [key: string, raw: string] | undefined {
  const equals = line.indexOf('=');
  if (equals < 0 || line.trimStart().startsWith('#')) return undefined;
  return [line.slice(0, equals).trim(), line.slice(equals + 1)];
}

/** Sets properties where they stand, and new ones at the end. Every other line stays as it is. */
export function mergeProperties(values: ReadonlyMap<string, string>, text: string): string {
  const written = ([key, value]: readonly [string, string]) => `${key}=${value}`;
  if (text === '') return [...values].map((entry) => `${written(entry)}\n`).join('');
  const missing = new Map(values);
  const lines = text.split(/\r?\n/).map((line) => {
    const [key = ''] = propertyIn(line) ?? [];
    const value = values.get(key);
    if (value === undefined) return line;
    missing.delete(key);
    return written([key, value]);
  });
  return [...lines, ...Array.from(missing, written)].join('\n');
}

/** Brings `server.properties` in line with the record and answers the keys that had another value. */
export async function applyPropertyFields(request: PropertyFields): Promise<readonly string[]> {
  if (request.skipServerProperties === true) return [];
  const changes = new Map<string, string>();
  await changeServerProperties((text) => {
    const present = new Map(text.split(/\r?\n/).flatMap((line) => [propertyIn(line) ?? []]) as [string, string][]);
    for (const [field, key, write] of SERVER_PROPERTY_FIELDS) {
      const value = request[field];
      if (value === undefined || value === null || typeof value === 'object') continue;
      const written = write(value);
      const raw = present.get(key);
      if (raw === undefined || readAsGame(raw) !== readAsGame(written)) changes.set(key, written);
    }
    return changes.size > 0 ? mergeProperties(changes, text) : text;
  });
  return [...changes.keys()];
}
