import { valueForGame } from '#shared/rules/game-settings';
import {
  escapePropertyValueForFile,
  propertiesTextFor,
  withProperties,
} from '#shared/rules/server-properties';
import type { PropertyFields } from '#shared/types/control/sync';
import { changeServerProperties, parsePropertiesText, readPropertyValue } from '../files';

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

/** Brings `server.properties` in line with the record and answers the keys that had another value. */
export async function applyPropertyFields(
  request: PropertyFields,
  game: { readonly serverType: string; readonly version: string },
): Promise<readonly string[]> {
  if (request.skipServerProperties === true) return [];
  const changes: Record<string, string> = {};
  await changeServerProperties((text) => {
    const present = parsePropertiesText(text);
    for (const [field, key] of SERVER_PROPERTY_FIELDS) {
      const value = request[field];
      if (value === undefined || value === null || typeof value === 'object') continue;
      const wanted = valueForGame(key, String(FLAGS.includes(field) ? Boolean(value) : value), game.version);
      const read = readPropertyValue(escapePropertyValueForFile(wanted));
      if (present.get(key) !== read) changes[key] = wanted;
    }
    if (Object.keys(changes).length === 0) return text;
    const changed = withProperties(text, changes);
    return propertiesTextFor(game, text === '' ? `${changed.trimStart()}\n` : changed, text);
  });
  return Object.keys(changes);
}
