import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { valueForGame } from '#shared/rules/game-settings';
import { editionOf } from '#shared/rules/server-kinds';
import {
  type GameOfServer,
  levelNameOf,
  parseServerPropertiesRobust,
  propertiesTextFor,
  withProperties,
} from '#shared/rules/server-properties';
import type { PropertyFields } from '#shared/types/control/sync';
import { config } from '../configuration';
import { changeServerProperties, parsePropertiesText } from '../files';

type Field = Exclude<keyof PropertyFields, 'skipServerProperties'>;

/** The keys of the fields in the file. */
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

/** An old game silently uses its default for a word of newer games, such as "difficulty=hard". */
function withWordsOf({ serverType, version }: Required<GameOfServer>, text: string): string {
  if (editionOf(serverType) === 'bedrock') return text;
  const words = Object.entries(parseServerPropertiesRobust(text).properties)
    .map(([key, value]) => [key, String(value), valueForGame(key, String(value), version)] as const)
    .filter(([, present, value]) => present !== value);
  return withProperties(text, Object.fromEntries(words.map(([key, , value]) => [key, value])));
}

/**
 * Converts the text for the game version of the server, which may be older than the one that has written it. When an
 * old game has misread the name of its world, the world is stored under the misread name, and that name is kept.
 */
function convertForGame(game: Required<GameOfServer>, given: string): string {
  const text = withWordsOf(game, given);
  const readable = propertiesTextFor(game, text);
  if (readable === text) return text;
  const present = parseServerPropertiesRobust(text);
  const isMisread = present.lines.some(
    (line) => line.type === 'property' && line.key === 'level-name' && /[\u0080-\uffff]/.test(line.original),
  );
  if (!isMisread) return readable;
  const world = levelNameOf(present);
  const misread = Buffer.from(world).toString('latin1');
  const isThere = (name: string) => existsSync(join(config().serverDir, name));
  if (isThere(world) || !isThere(misread)) return readable;
  return propertiesTextFor(game, withProperties(text, { 'level-name': misread }));
}

/** Writes the fields of the record to `server.properties`, and returns the keys whose values have changed. */
export async function applyPropertyFields(
  request: PropertyFields,
  game: Required<GameOfServer>,
): Promise<readonly string[]> {
  if (request.skipServerProperties === true) return [];
  const { serverType, version } = game;
  const changedFields = SERVER_PROPERTY_FIELDS.flatMap(
    ([field, key]): readonly (readonly [string, string])[] => {
      const value = request[field];
      if (value === undefined || value === null || typeof value === 'object') return [];
      return [[key, valueForGame(key, String(FLAGS.includes(field) ? Boolean(value) : value), version)]];
    },
  );
  const read = (text: string) => parsePropertiesText(text, serverType);
  const wantedValues = read(withProperties('', Object.fromEntries(changedFields), serverType));
  let changes: Readonly<Record<string, string>> = {};
  await changeServerProperties((text) => {
    const present = read(text);
    changes = Object.fromEntries(changedFields.filter(([key]) => present.get(key) !== wantedValues.get(key)));
    if (Object.keys(changes).length === 0) return convertForGame(game, text);
    const changed = withProperties(text, changes, serverType);
    return convertForGame(game, text === '' ? `${changed.trimStart()}\n` : changed);
  });
  return Object.keys(changes);
}
