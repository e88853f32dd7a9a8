/*
 * Translates settings of server.properties into changes of tags in level.dat. Each table row joins
 * a property to a tag path and a conversion, and changesFor turns the rows whose property is
 * present into changes, in table order. A property may fill several rows, so one setting can reach
 * every place where some version of the game looks for it.
 */
import type { ParsedServerProperties, PropertyValue } from '#shared/rules/server-properties';
import type { TagChange } from './tag-edit';

interface LevelDatMapping {
  readonly levelKeyPath: readonly string[];
  readonly propKey: string;
  /**
   * A number or a text here also decides the tag type when the tag has to be created.
   */
  readonly valueTransform: (value: PropertyValue) => number | string;
}

/**
 * The position is the stored number, so the order must stay: peaceful is 0 and hard is 3.
 */
const DIFFICULTIES: readonly string[] = ['peaceful', 'easy', 'normal', 'hard'];
const EASY = 1;

/**
 * Anything outside these four values gives 0, so "yes" counts as false.
 */
const flag = (value: PropertyValue): number => Number([true, 'true', 1, '1'].includes(value));

/**
 * Numbers pass unchanged, "Hard" becomes 3, and an unknown name becomes 1.
 */
function difficultyNumber(value: PropertyValue): number {
  if (typeof value === 'number') return value;
  const number = DIFFICULTIES.indexOf(String(value).trim().toLowerCase());
  return number < 0 ? EASY : number;
}

/**
 * The counterpart for tags that hold a name: 3 becomes "hard", and a number outside 0 to 3 becomes
 * "easy".
 */
const difficultyName = (value: PropertyValue): string =>
  typeof value === 'string' ? value.trim().toLowerCase() : (DIFFICULTIES[Number(value)] ?? 'easy');

const row = (
  path: string,
  propKey: string,
  valueTransform: LevelDatMapping['valueTransform'],
): LevelDatMapping => ({ levelKeyPath: path.split('/'), propKey, valueTransform });

/** Includes the old and the new place of the difficulty, which moved in 26.1; each version ignores the other one. */
export const LEVEL_DAT_MAPPINGS: readonly LevelDatMapping[] = [
  row('Data/hardcore', 'hardcore', flag),
  row('Data/IsHardcore', 'hardcore', flag),
  row('Data/difficulty_settings/hardcore', 'hardcore', flag),
  row('Data/Difficulty', 'difficulty', difficultyNumber),
  row('Data/difficulty', 'difficulty', difficultyName),
  row('Data/difficulty_settings/difficulty', 'difficulty', difficultyName),
  row('Data/DifficultyLocked', 'difficulty-lock', flag),
  row('Data/difficulty_settings/locked', 'difficulty-lock', flag),
];

/**
 * Unlike the Java table, this one includes pvp and command blocks, because Bedrock gets these
 * rules through the file and not as commands.
 */
export const BEDROCK_LEVEL_DAT_MAPPINGS: readonly LevelDatMapping[] = [
  row('hardcore', 'hardcore', flag),
  row('IsHardcore', 'hardcore', flag),
  row('experiments/experimental_creator_cameras', 'experimental', flag),
  row('experiments/experiments_ever_used', 'experimental', flag),
  row('experiments/gametest', 'experimental', flag),
  row('experiments/saved_with_toggled_experiments', 'experimental', flag),
  row('experiments/upcoming_creator_features', 'experimental', flag),
  row('experiments/villager_trades_rebalance', 'experimental', flag),
  row('Difficulty', 'difficulty', difficultyNumber),
  row('difficulty', 'difficulty', difficultyNumber),
  row('pvp', 'pvp', flag),
  row('abilities/mayfly', 'allow-flight', flag),
  row('commandblocksenabled', 'enable-command-block', flag),
];

/** The changes of a world file for the given properties. */
export const changesFor = (
  mappings: readonly LevelDatMapping[],
  properties: ParsedServerProperties['properties'],
): readonly TagChange[] =>
  mappings.flatMap(({ levelKeyPath, propKey, valueTransform }) => {
    // A missing property yields no change, so the world keeps its own value.
    const value = properties[propKey];
    return value === undefined ? [] : [{ path: levelKeyPath, value: valueTransform(value) }];
  });
