import { join } from 'node:path';
import { promisify } from 'node:util';
import { gunzip } from 'node:zlib';
import { TagReader } from '#node/tag-reader';
import { readWorldFile } from './untrusted-files';

/** Larger than any level.dat, even with mods. */
const LARGEST = 64 * 1024 * 1024;
/**
 * Limits the memory for malicious files, which can unpack to a thousand times their size. The game's files unpack to
 * about five times.
 */
const MAX_COMPRESSION_RATIO = 100;
const SMALL = 1024 * 1024;
/** Bedrock files begin with two 4-byte numbers. */
const BEDROCK_HEADER = 8;

/** The used fields of a level.dat. */
export interface LevelData {
  readonly gameType?: number;
  readonly version?: string;
  readonly allowsCommands: boolean;
  readonly isHardcore: boolean;
  /** A number as in the files of older games, or the word of newer ones. */
  readonly difficulty?: number | string;
}

/** Reads the whole document, and throws if any part is damaged. */
function readWhole(bytes: Buffer, isLittle: boolean): TagReader {
  const level = new TagReader(bytes, isLittle);
  level.endMarkOf(level.root);
  return level;
}

/** Throws if the file is missing or invalid. */
export async function readJavaLevel(world: string): Promise<LevelData> {
  const bytes = await readWorldFile(join(world, 'level.dat'), LARGEST);
  const isPacked = bytes[0] === 0x1f && bytes[1] === 0x8b;
  const maxOutputLength = Math.min(LARGEST, Math.max(SMALL, MAX_COMPRESSION_RATIO * bytes.length));
  const level = readWhole(isPacked ? await promisify(gunzip)(bytes, { maxOutputLength }) : bytes, false);
  const data = level.compoundIn(level.root, 'Data');
  if (data === undefined) throw new Error('The level.dat has no "Data" compound');
  const version = level.compoundIn(data, 'Version');
  const since26 = level.compoundIn(data, 'difficulty_settings');
  return {
    gameType: level.numberIn(data, 'GameType'),
    version: version === undefined ? undefined : level.textIn(version, 'Name'),
    allowsCommands: Boolean(level.numberIn(data, 'allowCommands')),
    isHardcore: Boolean(level.numberIn(since26 ?? data, 'hardcore')),
    difficulty: since26 ? level.textIn(since26, 'difficulty') : level.numberIn(data, 'Difficulty'),
  };
}

export async function readBedrockLevel(
  world: string,
): Promise<Pick<LevelData, 'gameType' | 'allowsCommands' | 'difficulty'>> {
  const bytes = await readWorldFile(join(world, 'level.dat'), LARGEST);
  const level = readWhole(bytes.subarray(BEDROCK_HEADER), true);
  return {
    gameType: level.numberIn(level.root, 'GameType'),
    allowsCommands: Boolean(level.numberIn(level.root, 'cheatsEnabled')),
    difficulty: level.numberIn(level.root, 'Difficulty'),
  };
}
