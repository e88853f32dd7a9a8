import type { ServerType } from '../types/server-record';
import type { WizardConfig } from '../types/wizard-config';
import { compareGameVersions } from './game-versions';
import { type Edition, editionOf } from './server-kinds';

/*
 * Translates values in `server.properties`. This application uses the words of the current game version. Older
 * versions know other words, and silently use their default for an unknown one.
 */

interface OlderWords {
  /** The first version that knows the current words. */
  readonly until: string;
  /** Old words by the current ones. */
  readonly words: Readonly<Record<string, string>>;
}

const OLDER: Readonly<Record<string, OlderWords>> = {
  gamemode: {
    until: '1.14',
    words: { survival: '0', creative: '1', adventure: '2', spectator: '3' },
  },
  difficulty: { until: '1.14', words: { peaceful: '0', easy: '1', normal: '2', hard: '3' } },
  'level-type': { until: '1.19', words: { large_biomes: 'largeBiomes' } },
};

const olderWordsOf = (key: string): OlderWords | undefined =>
  Object.hasOwn(OLDER, key) ? OLDER[key] : undefined;

/** The value as a game version expects it. An unknown version counts as new. */
export function valueForGame(key: string, value: string, gameVersion = ''): string {
  const older = olderWordsOf(key);
  const isOld = older && gameVersion !== '' && compareGameVersions(gameVersion, older.until) < 0;
  return (isOld && Object.hasOwn(older.words, value) && older.words[value]) || value;
}

/** The current word for a value from a file of any version. */
export function currentValueOf(key: string, value: string): string {
  const words = Object.entries(olderWordsOf(key)?.words ?? {});
  return words.find(([, older]) => older === value)?.[0] ?? value;
}

/** The edition that alone supports a value; undefined for values of both editions. */
type Editions = Readonly<Record<string, Edition | undefined>>;

function valuesFor<Values extends Editions>(
  values: Values,
  serverType: ServerType,
): readonly (keyof Values)[] {
  const edition = editionOf(serverType);
  return Object.keys(values).filter((value) => (values[value] ?? edition) === edition);
}

const WORLD_TYPES = {
  default: undefined,
  flat: undefined,
  large_biomes: 'java',
  amplified: 'java',
  legacy: 'bedrock',
} as const satisfies Editions;

export type WorldType = keyof typeof WORLD_TYPES;

export const worldTypesFor = (serverType: ServerType): readonly WorldType[] =>
  valuesFor(WORLD_TYPES, serverType);

/** Returns the default type when the server's edition does not support the chosen one. */
export const worldTypeOf = ({
  serverType,
  worldType,
}: Pick<WizardConfig, 'serverType' | 'worldType'>): WorldType =>
  worldTypesFor(serverType).find((type) => type === worldType) ?? 'default';

const GAME_MODES = {
  survival: undefined,
  creative: undefined,
  adventure: undefined,
  spectator: 'java',
} as const satisfies Editions;

export type GameMode = keyof typeof GAME_MODES;

export const gameModesFor = (serverType: ServerType): readonly GameMode[] =>
  valuesFor(GAME_MODES, serverType);

/** Returns the default mode when the server's edition does not support the chosen one. */
export const gameModeOf = ({
  serverType,
  gamemode,
}: Pick<WizardConfig, 'serverType' | 'gamemode'>): GameMode =>
  gameModesFor(serverType).find((mode) => mode === gamemode) ?? 'survival';
