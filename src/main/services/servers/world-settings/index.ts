import { readFile } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { promisify } from 'node:util';
import { gunzip, gzip } from 'node:zlib';
import { throwIfAborted } from '#node/cancellation';
import { codeOf, messageOf } from '#node/errors';
import { FailureError } from '#node/failure';
import { isHeld } from '#node/held-file';
import { isWithin } from '#node/places';
import { replaceFileWith } from '#node/safe-file';
import { levelNameOf, parseServerPropertiesRobust } from '#shared/rules/server-properties';
import type { StoredServer } from '#shared/types/server-record';
import { readServerProperties } from '../properties';
import { BEDROCK_LEVEL_DAT_MAPPINGS, changesFor, LEVEL_DAT_MAPPINGS } from './mappings';
import { changeTags, type TagChange } from './tag-edit';

export { followGameRules } from './game-rules';

/** More than any mod has written there. */
const LARGEST = 256 * 1024 * 1024;
/** The Bedrock Edition writes two numbers of four bytes first: its format, and the length of what follows. */
const BEDROCK_HEADER = 8;

/** What a file becomes by the changes. Nothing when they change nothing; a damaged file fails. */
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
  /** Below the server's folder. */
  readonly worlds: string;
  /** What the game locks while it has a world open. */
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
  const before = await readFile(file).catch((error) => {
    if (codeOf(error) === 'ENOENT' || codeOf(error) === 'ENOTDIR') return undefined;
    throw error;
  });
  if (!before) return false; // the game has not made the world yet
  const changed = await rewrite(before, changes);
  if (!changed) return false;
  await replaceFileWith(file, async (aside) => {
    await aside.writeFile(changed);
    await aside.sync();
    // Whoever plays in the world by now writes this file, too.
    throwIfAborted(signal);
    if (await isHeld(join(dirname(file), lock))) throw new Error('The game has the world open');
  });
  return true;
}

/**
 * Some settings stand in the properties of a server and once more in its world, where the game reads them from after
 * the first start. Takes them over into the world, which nobody may be playing in. Returns whether that changed anything.
 */
export async function mapServerPropertiesToLevelDat(
  { name, serverPath = '', serverType }: Pick<StoredServer, 'name' | 'serverPath' | 'serverType'>,
  signal?: AbortSignal,
): Promise<boolean> {
  const edition = serverType === 'bedrock' ? BEDROCK : JAVA;
  const properties = parseServerPropertiesRobust(await readServerProperties(serverPath));
  const worlds = join(serverPath, edition.worlds);
  const world = join(worlds, levelNameOf(properties));
  // The name may come from anybody, and leads to no file outside the server.
  if (world === worlds || !isWithin(world, worlds)) return false;
  const changes = changesFor(edition.mappings, properties.properties);
  if (changes.length === 0) return false;
  try {
    return await rewriteLevel(join(world, 'level.dat'), changes, edition, signal);
  } catch (cause) {
    throwIfAborted(signal);
    const values = { server: name, world: basename(world), detail: messageOf(cause) };
    throw new FailureError('worldSettingsNotTaken', values, { cause });
  }
}
