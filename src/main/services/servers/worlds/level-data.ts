import { join } from 'node:path';
import { promisify } from 'node:util';
import { gunzip } from 'node:zlib';
import { TagReader } from '#node/tag-reader';
import { readWorldFile } from './looking';

/** More than any mod has written there. */
const LARGEST = 64 * 1024 * 1024;
/**
 * What the game writes shrinks to a fifth or so. A tiny file of a stranger unpacks to a thousand times its size, and all
 * worlds are read at once.
 */
const MOST_TIMES = 100;
const SMALL = 1024 * 1024;
/** The Bedrock Edition writes two numbers of four bytes first. */
const BEDROCK_HEADER = 8;

/** What a world's own file says about it, as far as anybody asks. */
export interface LevelData {
  readonly gameType?: number;
  readonly version?: string;
  readonly allowsCommands: boolean;
}

/** Fails when the document is damaged anywhere. */
function readWhole(bytes: Buffer, isLittle: boolean): TagReader {
  const level = new TagReader(bytes, isLittle);
  level.endMarkOf(level.root);
  return level;
}

/** Fails when the file is missing, or no such file. */
export async function readJavaLevel(world: string): Promise<LevelData> {
  const bytes = await readWorldFile(join(world, 'level.dat'), LARGEST);
  const isPacked = bytes[0] === 0x1f && bytes[1] === 0x8b;
  const maxOutputLength = Math.min(LARGEST, Math.max(SMALL, MOST_TIMES * bytes.length));
  const level = readWhole(isPacked ? await promisify(gunzip)(bytes, { maxOutputLength }) : bytes, false);
  const data = level.compoundIn(level.root, 'Data');
  if (data === undefined) throw new Error('The level.dat says nothing about its world');
  const version = level.compoundIn(data, 'Version');
  return {
    gameType: level.numberIn(data, 'GameType'),
    version: version === undefined ? undefined : level.textIn(version, 'Name'),
    allowsCommands: Boolean(level.numberIn(data, 'allowCommands')),
  };
}

export async function readBedrockLevel(world: string): Promise<Omit<LevelData, 'version'>> {
  const bytes = await readWorldFile(join(world, 'level.dat'), LARGEST);
  const level = readWhole(bytes.subarray(BEDROCK_HEADER), true);
  return {
    gameType: level.numberIn(level.root, 'GameType'),
    allowsCommands: Boolean(level.numberIn(level.root, 'cheatsEnabled')),
  };
}
