import { valueForGame } from '#shared/rules/game-settings';
import {
  escapePropertyValueForFile,
  readsOnlyCharacterCodes,
  withCharacterCodes,
} from '#shared/rules/server-properties';
import type { PropertyFields } from '#shared/types/control/sync';
import { changeServerProperties, parsePropertiesText, readPropertyValue, splitPropertyLine } from '../files';

type Field = Exclude<keyof PropertyFields, 'skipServerProperties'>;

/** Where each field stands in the file. */
const SERVER_PROPERTY_FIELDS: readonly (readonly [Field, key: string])[] = [
  ['port', 'server-port'],
  ['maxPlayers', 'max-players'],
  ['motd', 'motd'],
  ['whitelist', 'white-list'],
  ['difficulty', 'difficulty'],
  ['gamemode', 'gamemode'],
  ['worldName', 'level-name'],
  ['pvp', 'pvp'],
  ['onlineMode', 'online-mode'],
];

const FLAGS: readonly Field[] = ['whitelist', 'pvp', 'onlineMode'];

/** Sets properties where they stand, and new ones at the end. Every other line stays as it is. */
function mergeProperties(values: ReadonlyMap<string, string>, text: string): string {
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
export async function applyPropertyFields(
  request: PropertyFields,
  game: { readonly serverType: string; readonly version: string },
): Promise<readonly string[]> {
  if (request.skipServerProperties === true) return [];
  const changes = new Map<string, string>();
  await changeServerProperties((text) => {
    const present = parsePropertiesText(text);
    for (const [field, key] of SERVER_PROPERTY_FIELDS) {
      const value = request[field];
      if (value === undefined || value === null || typeof value === 'object') continue;
      const text = String(FLAGS.includes(field) ? Boolean(value) : value);
      const plain = escapePropertyValueForFile(valueForGame(key, text, game.version));
      const written = readsOnlyCharacterCodes(game) ? withCharacterCodes(plain) : plain;
      if (present.get(key) !== readPropertyValue(written)) changes.set(key, written);
    }
    return changes.size > 0 ? mergeProperties(changes, text) : text;
  });
  return [...changes.keys()];
}
