/*
 * Builds tiny Java and Bedrock worlds as maps from relative path to content, which can then be
 * written into a folder or, for Bedrock, zipped. Only `level.dat` is built as NBT from the
 * options: gzipped and big-endian for Java, little-endian behind a short header for Bedrock. The
 * other entries are short texts.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { gzipSync } from 'node:zlib';
import nbt, { type NBT } from 'prismarine-nbt';
import { zipOf } from '../zip';

/* Small worlds in the formats of the games, sufficient for listing, checking and copying, but not for playing. */

interface JavaWorld {
  readonly gameType?: number;
  /** Old worlds have no version. */
  readonly version?: string;
  readonly allowCommands?: boolean;
  readonly hardcore?: boolean;
  /** A word as since game version 26.1, or a number as before. */
  readonly difficulty?: number | string;
}

type Fields = Readonly<Record<string, NBT['value'][string]>>;

/**
 * Serves both as the root and as a nested tag. Only the root's name is written, because a nested
 * tag is named by its key in the parent.
 */
const compound = (fields: Fields): NBT => ({ type: 'compound', name: '', value: { ...fields } }) as NBT;
const int = (value: number) => ({ type: 'int', value }) as const;
/**
 * NBT has no boolean type, so true becomes the byte 1 and false the byte 0.
 */
const byte = (value: boolean) => ({ type: 'byte', value: Number(value) }) as const;
const text = (value: string) => ({ type: 'string', value }) as const;

/** The uncompressed `level.dat`. */
export function javaLevel(world: JavaWorld = {}): Buffer {
  const { gameType = 0, version, allowCommands = false, hardcore, difficulty } = world;
  // Spreading false adds nothing, so an option left out gives no tag, while `hardcore: false`
  // still gives a byte 0. A difficulty of 2 becomes the byte `Difficulty`; 'hard' becomes a
  // `difficulty_settings` compound, which carries its own `hardcore`, false unless given.
  const data = {
    GameType: int(gameType),
    allowCommands: byte(allowCommands),
    ...(hardcore !== undefined && { hardcore: byte(hardcore) }),
    ...(typeof difficulty === 'number' && { Difficulty: { type: 'byte', value: difficulty } }),
    ...(typeof difficulty === 'string' && {
      difficulty_settings: compound({ difficulty: text(difficulty), hardcore: byte(hardcore ?? false) }),
    }),
    ...(version !== undefined && { Version: compound({ Name: text(version), Id: int(3700) }) }),
  } as Fields;
  return nbt.writeUncompressed(compound({ Data: compound(data) }), 'big');
}

export const javaWorldFiles = (world?: JavaWorld): Readonly<Record<string, string | Uint8Array>> => ({
  'level.dat': gzipSync(javaLevel(world)),
  'session.lock': '☃',
  'region/r.0.0.mca': 'the overworld',
  'data/raids.dat': 'raids',
});

/**
 * The name ends up in `levelname.txt`; the other two options go into `level.dat`.
 */
interface BedrockWorld {
  readonly name?: string;
  readonly gameType?: number;
  readonly cheatsEnabled?: boolean;
}

function bedrockLevel({ gameType = 0, cheatsEnabled = false }: BedrockWorld): Buffer {
  const fields = { GameType: int(gameType), cheatsEnabled: byte(cheatsEnabled) } as Fields;
  const data = nbt.writeUncompressed(compound(fields), 'little');
  // Two little-endian integers precede the NBT. The second counts the NBT alone: for 36 bytes of
  // it the field holds 36 and the file has 44.
  const header = Buffer.alloc(8);
  header.writeInt32LE(10, 0); // format version
  header.writeInt32LE(data.length, 4);
  return Buffer.concat([header, data]);
}

export const bedrockWorldFiles = (
  world: BedrockWorld = {},
): Readonly<Record<string, string | Uint8Array>> => ({
  'level.dat': bedrockLevel(world),
  'levelname.txt': world.name ?? 'My World',
  'db/CURRENT': 'MANIFEST-000001\n',
  'db/MANIFEST-000001': 'the list of tables',
  'db/000005.ldb': 'the chunks',
});

/** A world in the export format of the Bedrock Edition. */
export const worldArchive = (world?: BedrockWorld): Promise<Buffer> => zipOf(bedrockWorldFiles(world));

/** Writes files by their relative paths and returns the folder. */
export function putFiles(folder: string, files: Readonly<Record<string, string | Uint8Array>>): string {
  for (const [path, content] of Object.entries(files)) {
    const file = join(folder, path);
    // A path such as `db/CURRENT` needs its folder first. The recursive form also creates `folder`
    // itself and accepts one that exists. Files already there are overwritten if listed and
    // otherwise left alone.
    mkdirSync(dirname(file), { recursive: true });
    writeFileSync(file, content);
  }
  return folder;
}
