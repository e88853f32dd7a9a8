import { escapePropertyValueForFile } from '#shared/rules/server-properties';
import type { PropertyFields } from '#shared/types/control/sync';
import { changeServerProperties, parsePropertiesText, readPropertyValue, splitPropertyLine } from '../files';

type Field = Exclude<keyof PropertyFields, 'skipServerProperties'>;

const asText = (value: unknown) => escapePropertyValueForFile(String(value));
const asFlag = (value: unknown) => String(Boolean(value));

/** Where each field stands in the file and how it is written there. */
const SERVER_PROPERTY_FIELDS: readonly (readonly [Field, key: string, write: (value: unknown) => string])[] =
  [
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

/** Sets properties where they stand, and new ones at the end. Every other line stays as it is. */
export function mergeProperties(values: ReadonlyMap<string, string>, text: string): string {
  const written = ([key, value]: readonly [string, string]) => `${key}=${value}`;
  if (text === '') return [...values].map((entry) => `${written(entry)}\n`).join('');
  const missing = new Map(values);
  const lines = text.split(/\r?\n/).map((line) => {
    const [key = ''] = splitPropertyLine(line) ?? [];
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
    const present = parsePropertiesText(text);
    for (const [field, key, write] of SERVER_PROPERTY_FIELDS) {
      const value = request[field];
      if (value === undefined || value === null || typeof value === 'object') continue;
      const written = write(value);
      if (present.get(key) !== readPropertyValue(written)) changes.set(key, written);
    }
    return changes.size > 0 ? mergeProperties(changes, text) : text;
  });
  return [...changes.keys()];
}
