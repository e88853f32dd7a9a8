import { join } from 'node:path';
import { promisify } from 'node:util';
import { gunzip } from 'node:zlib';
import type { NBT, NBTFormat } from 'prismarine-nbt';
import { readWorldFile } from './looking';

/** More than any mod has written there. */
const LARGEST = 64 * 1024 * 1024;
/** The Bedrock Edition writes two numbers of four bytes first. */
const BEDROCK_HEADER = 8;

type Compound = NBT['value'];

/** What a world's own file says about it, as far as anybody asks. */
export interface LevelData {
  readonly gameType?: number;
  readonly version?: string;
  readonly allowsCommands: boolean;
}

/** The library takes a moment to load, and most sessions never look at a world. */
async function parse(bytes: Buffer, format: NBTFormat): Promise<Compound> {
  const { default: nbt } = await import('prismarine-nbt');
  return nbt.parseUncompressed(bytes, format).value;
}

function compoundIn(compound: Compound, name: string): Compound {
  const tag = compound[name];
  return tag?.type === 'compound' ? (tag.value as Compound) : {};
}

function numberIn(compound: Compound, name: string): number | undefined {
  const value = compound[name]?.value;
  return typeof value === 'number' ? value : undefined;
}

/** Fails when the file is missing, or no such file. */
export async function readJavaLevel(world: string): Promise<LevelData> {
  const bytes = await readWorldFile(join(world, 'level.dat'), LARGEST);
  const isPacked = bytes[0] === 0x1f && bytes[1] === 0x8b;
  const unpacked = isPacked ? await promisify(gunzip)(bytes, { maxOutputLength: LARGEST }) : bytes;
  const level = await parse(unpacked, 'big');
  if (level.Data?.type !== 'compound') throw new Error('The level.dat says nothing about its world');
  const data = compoundIn(level, 'Data');
  const version = compoundIn(data, 'Version').Name?.value;
  return {
    gameType: numberIn(data, 'GameType'),
    version: typeof version === 'string' ? version : undefined,
    allowsCommands: Boolean(numberIn(data, 'allowCommands')),
  };
}

export async function readBedrockLevel(world: string): Promise<Omit<LevelData, 'version'>> {
  const bytes = await readWorldFile(join(world, 'level.dat'), LARGEST);
  const data = await parse(bytes.subarray(BEDROCK_HEADER), 'little');
  return {
    gameType: numberIn(data, 'GameType'),
    allowsCommands: Boolean(numberIn(data, 'cheatsEnabled')),
  };
}
