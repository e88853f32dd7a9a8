import { readFile } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { promisify } from 'node:util';
import { gunzip, gzip } from 'node:zlib';
import { throwIfAborted } from '#node/cancellation';
import { messageOf } from '#node/errors';
import { FailureError } from '#node/failure';
import { isFileLocked } from '#node/file-lock';
import { exists } from '#node/paths';
import { replaceFileWith } from '#node/safe-file';
import { editionOf } from '#shared/rules/server-kinds';
import { parseServerPropertiesRobust } from '#shared/rules/server-properties';
import type { StoredServer } from '#shared/types/server-record';
import { readServerProperties } from '../properties';
import { BEDROCK_LEVEL_DAT_MAPPINGS, changesFor, LEVEL_DAT_MAPPINGS } from './mappings';
import { changeTags, type TagChange } from './tag-edit';
import {
  changedGameRules,
  forgetUnsavedRules,
  GAME_RULES,
  saveAppliedRules,
  worldFolderIn,
} from './world-folder';

export { followGameRules } from './game-rules';

/** Larger than any level.dat, even with mods. */
const LARGEST = 256 * 1024 * 1024;
/** Bedrock files begin with two 4-byte numbers: format and length. */
const BEDROCK_HEADER = 8;

/** Returns the changed file, or undefined without a change. Throws for a damaged file. */
type Rewrite = (file: Buffer, changes: readonly TagChange[]) => Promise<Buffer | undefined>;

const rewriteJava: Rewrite = async (file, changes) => {
  const isPacked = file[0] === 0x1f && file[1] === 0x8b;
  const level = isPacked ? await promisify(gunzip)(file, { maxOutputLength: LARGEST }) : file;
  const changed = changeTags(level, changes, false);
  return changed === level ? undefined : promisify(gzip)(changed);
};

const rewriteBedrock: Rewrite = async (file, changes) => {
  const end = BEDROCK_HEADER + file.readInt32LE(4);
  if (end > file.length) throw new RangeError('It is shorter than it says');
  const level = file.subarray(BEDROCK_HEADER, end);
  const changed = changeTags(level, changes, true);
  if (changed === level) return undefined;
  const length = Buffer.alloc(4);
  length.writeInt32LE(changed.length);
  return Buffer.concat([file.subarray(0, 4), length, changed, file.subarray(end)]);
};

interface Edition {
  /** The path of the worlds in the server's folder. */
  readonly worlds: string;
  /** The file that the game locks while a world is open. */
  readonly lock: string;
  readonly mappings: typeof LEVEL_DAT_MAPPINGS;
  readonly rewrite: Rewrite;
}

const JAVA: Edition = {
  worlds: '',
  lock: 'session.lock',
  mappings: LEVEL_DAT_MAPPINGS,
  rewrite: rewriteJava,
};
const BEDROCK: Edition = {
  worlds: 'worlds',
  lock: join('db', 'LOCK'),
  mappings: BEDROCK_LEVEL_DAT_MAPPINGS,
  rewrite: rewriteBedrock,
};

async function rewriteLevel(
  file: string,
  changes: readonly TagChange[],
  { lock, rewrite }: Edition,
  signal?: AbortSignal,
): Promise<boolean> {
  const changed = await rewrite(await readFile(file), changes);
  if (!changed) return false;
  await replaceFileWith(file, async (aside) => {
    await aside.writeFile(changed);
    await aside.sync();
    // A game that has opened the world meanwhile would overwrite this file.
    throwIfAborted(signal);
    if (await isFileLocked(join(dirname(file), lock))) throw new Error('The game has the world open');
  });
  return true;
}

/**
 * Copies settings from `server.properties` to the world, where the game reads them after the first start. The game must
 * not be running. Returns whether anything has changed.
 */
export async function mapServerPropertiesToLevelDat(
  { name, serverPath = '', serverType }: Pick<StoredServer, 'name' | 'serverPath' | 'serverType'>,
  signal?: AbortSignal,
): Promise<boolean> {
  const edition = editionOf(serverType) === 'bedrock' ? BEDROCK : JAVA;
  const properties = parseServerPropertiesRobust(await readServerProperties(serverPath), serverType);
  const worlds = join(serverPath, edition.worlds);
  const world = worldFolderIn(worlds, properties);
  if (!world) return false;
  // Java games get their rules as commands.
  if (edition === JAVA) await forgetUnsavedRules(world);
  const rules = edition === BEDROCK ? await changedGameRules(world, properties) : {};
  const settings = Object.entries(properties.properties).filter(
    ([key]) => key in rules || !GAME_RULES.includes(key),
  );
  const changes = changesFor(edition.mappings, Object.fromEntries(settings));
  const level = join(world, 'level.dat');
  // The world does not exist before the first start.
  if (changes.length === 0 || !(await exists(level))) return false;
  try {
    const hasChanged = await rewriteLevel(level, changes, edition, signal);
    await saveAppliedRules(world, rules);
    return hasChanged;
  } catch (cause) {
    throwIfAborted(signal);
    const values = { server: name, world: basename(world), detail: messageOf(cause) };
    throw new FailureError('worldSettingsNotTaken', values, { cause });
  }
}
