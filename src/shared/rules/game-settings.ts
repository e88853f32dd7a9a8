import type { ServerType } from '../types/server-record';
import type { WizardConfig } from '../types/wizard-config';
import { compareGameVersions } from './game-versions';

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

type Edition = 'java' | 'bedrock';

/** The game's world types; those of only one edition name it. */
const WORLD_TYPES = {
  default: undefined,
  flat: undefined,
  large_biomes: 'java',
  amplified: 'java',
  legacy: 'bedrock',
} as const satisfies Readonly<Record<string, Edition | undefined>>;

export type WorldType = keyof typeof WORLD_TYPES;

export function worldTypesFor(serverType: ServerType): readonly WorldType[] {
  const edition: Edition = serverType === 'bedrock' ? 'bedrock' : 'java';
  return (Object.keys(WORLD_TYPES) as WorldType[]).filter(
    (type) => (WORLD_TYPES[type] ?? edition) === edition,
  );
}

/** Returns the default type when the server's edition does not support the chosen one. */
export const worldTypeOf = ({
  serverType,
  worldType,
}: Pick<WizardConfig, 'serverType' | 'worldType'>): WorldType =>
  worldTypesFor(serverType).find((type) => type === worldType) ?? 'default';
