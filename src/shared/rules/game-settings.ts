import type { ServerType } from '../types/server-record';
import type { WizardConfig } from '../types/wizard-config';
import { compareGameVersions } from './game-versions';

/*
 * What some lines of `server.properties` say. Everything here uses the words of today. Older versions of the game know
 * others, and silently take their usual value for a word that they do not know.
 */

interface OlderWords {
  /** The first version that reads the words of today. */
  readonly until: string;
  /** By the word of today. */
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

/** How a version of the game has to be told a value. One that is unknown counts as new. */
export function valueForGame(key: string, value: string, gameVersion = ''): string {
  const older = olderWordsOf(key);
  const isOld = older && gameVersion !== '' && compareGameVersions(gameVersion, older.until) < 0;
  return (isOld && Object.hasOwn(older.words, value) && older.words[value]) || value;
}

/** The word of today for a value in a file, whichever version it was written for. */
export function valueOfToday(key: string, value: string): string {
  const words = Object.entries(olderWordsOf(key)?.words ?? {});
  return words.find(([, older]) => older === value)?.[0] ?? value;
}

type Edition = 'java' | 'bedrock';

/** How the game can make a new world; those of one edition alone with its name. */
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

/** The usual one where the server's edition does not have the chosen one. */
export const worldTypeOf = ({
  serverType,
  worldType,
}: Pick<WizardConfig, 'serverType' | 'worldType'>): WorldType =>
  worldTypesFor(serverType).find((type) => type === worldType) ?? 'default';
