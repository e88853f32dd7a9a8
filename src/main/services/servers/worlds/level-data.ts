import { join } from 'node:path';
import { promisify } from 'node:util';
import { gunzip } from 'node:zlib';
import { type Tag, TagReader } from '#node/tag-reader';
import { readWorldFile } from './looking';

/** More than any mod has written there. */
const LARGEST = 64 * 1024 * 1024;
/** What the game writes shrinks to a fifth or so. A tiny file of a stranger may unpack to anything. */
const MOST_UNPACKED = { times: 100, orBytes: 1024 * 1024 };
/** The Bedrock Edition writes two numbers of four bytes first. */
const BEDROCK_HEADER = 8;

/** What a world's own file says about it, as far as anybody asks. */
export interface LevelData {
  readonly gameType?: number;
  readonly version?: string;
  readonly allowsCommands: boolean;
}

/** A document of the game as far as anybody asks: names from the outermost compound down to a value. */
class Level {
  readonly #reader: TagReader;

  /** Fails when the document is damaged anywhere. */
  constructor(bytes: Buffer, isLittle: boolean) {
    this.#reader = new TagReader(bytes, isLittle);
    this.#reader.endMarkOf(this.#reader.root);
  }

  #find(path: readonly string[]): Tag | undefined {
    let found: Tag | undefined;
    for (const [depth, name] of path.entries()) {
      if (found && found.type !== COMPOUND) return undefined;
      found = this.#reader.find(found?.start ?? this.#reader.root, name);
      if (!found) return undefined;
    }
    return found;
  }

  has(...path: readonly string[]): boolean {
    return this.#find(path)?.type === COMPOUND;
  }

  number(...path: readonly string[]): number | undefined {
    const tag = this.#find(path);
    return tag && this.#reader.numberIn(tag);
  }

  text(...path: readonly string[]): string | undefined {
    const tag = this.#find(path);
    return tag && this.#reader.textIn(tag);
  }
}

/** Fails when the file is missing, or no such file. */
export async function readJavaLevel(world: string): Promise<LevelData> {
  const bytes = await readWorldFile(join(world, 'level.dat'), LARGEST);
  const isPacked = bytes[0] === 0x1f && bytes[1] === 0x8b;
  const largest = Math.min(LARGEST, Math.max(MOST_UNPACKED.orBytes, MOST_UNPACKED.times * bytes.length));
  const unpacked = isPacked ? await promisify(gunzip)(bytes, { maxOutputLength: largest }) : bytes;
  const level = new Level(unpacked, false);
  if (!level.has('Data')) throw new Error('The level.dat says nothing about its world');
  return {
    gameType: level.number('Data', 'GameType'),
    version: level.text('Data', 'Version', 'Name'),
    allowsCommands: Boolean(level.number('Data', 'allowCommands')),
  };
}

export async function readBedrockLevel(world: string): Promise<Omit<LevelData, 'version'>> {
  const bytes = await readWorldFile(join(world, 'level.dat'), LARGEST);
  const level = new Level(bytes.subarray(BEDROCK_HEADER), true);
  return {
    gameType: level.number('GameType'),
    allowsCommands: Boolean(level.number('cheatsEnabled')),
  };
}
