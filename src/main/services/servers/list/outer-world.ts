import { readlink, realpath } from 'node:fs/promises';
import { basename, dirname, isAbsolute, join, normalize, relative, resolve, sep } from 'node:path';
import { messageOf } from '#node/errors';
import { FailureError } from '#node/failure';
import { copyTree } from '#node/folders/copy';
import { folderState } from '#node/folders/folder-state';
import { canonicalPathWithTimeout, withFolderTimeout } from '#node/folders/folder-timeout';
import { readServerPropertiesIn, writeServerPropertiesIn } from '#node/game-text';
import { exists, isWithin } from '#node/paths';
import { safeWorldFolderName } from '#node/world-folder-name';
import { editionOf } from '#shared/rules/server-kinds';
import {
  levelNameOf,
  parseServerPropertiesRobust,
  propertiesTextFor,
  withProperties,
} from '#shared/rules/server-properties';
import type { StoredServer } from '#shared/types/server-record';
import { folderOf } from './server-list';

/*
 * A server can have its world outside its folder, as with `level-name=../far`. Such a name leads elsewhere after the
 * folder was copied or moved, and so does a full path into the folder itself.
 */

interface NamedWorld {
  readonly name: string;
  readonly folder: string;
  readonly isInside: boolean;
}

/** The system takes ".." from the target of a linked folder. */
const placeOf = (server: StoredServer): Promise<string> =>
  realpath(folderOf(server)).catch(() => folderOf(server));

/** The folder that `level-name` starts from. */
const worldsFolderOf = async (server: StoredServer): Promise<string> =>
  join(await placeOf(server), editionOf(server.serverType) === 'bedrock' ? 'worlds' : '');

async function worldOf(server: StoredServer): Promise<NamedWorld> {
  const settings = await readServerPropertiesIn(folderOf(server));
  const name = levelNameOf(parseServerPropertiesRobust(settings, server.serverType));
  const folder = resolve(await worldsFolderOf(server), name);
  return { name, folder, isInside: isWithin(folder, await placeOf(server)) };
}

async function renameWorld(server: StoredServer, name: string): Promise<void> {
  const settings = await readServerPropertiesIn(folderOf(server));
  const changed = withProperties(settings, { 'level-name': name.replaceAll(sep, '/') }, server.serverType);
  await writeServerPropertiesIn(folderOf(server), propertiesTextFor(server, changed, settings));
}

const setWorldFolder = async (server: StoredServer, folder: string): Promise<void> =>
  renameWorld(server, relative(await worldsFolderOf(server), folder) || '.');

/** Whether a world is there. Throws if it may be on a disconnected drive. */
async function hasWorld(server: StoredServer, folder: string): Promise<boolean> {
  const state = await folderState(folder);
  if (state === 'deleted') return false;
  if (state !== 'filled') throw new FailureError('outerWorldAway', { server: server.name, folder });
  return exists(join(folder, 'level.dat'));
}

/** Throws if the world of a played server lies on a disconnected drive: the game would create a new one in its place. */
export async function checkWorldIsConnected(server: StoredServer): Promise<void> {
  if (!server.lastStartedAt) return;
  const { folder, isInside } = await worldOf(server);
  const target = await readlink(folder).catch(() => undefined);
  if (isInside && target === undefined) return;
  if (['filled', 'deleted'].includes(await folderState(folder))) return;
  const place = resolve(dirname(folder), target ?? folder);
  throw new FailureError('outerWorldAway', { server: server.name, folder: place });
}

/** Throws if a folder contains the world of another server, which would lose it with the folder. */
export async function checkHoldsNoOtherWorld(folder: string, others: readonly StoredServer[]): Promise<void> {
  const place = await canonicalPathWithTimeout(folder);
  for (const server of others) {
    const { serverPath = '' } = server;
    const world = await withFolderTimeout(serverPath, () => worldOf(server)).catch(() => undefined);
    if (!world || !isWithin(await canonicalPathWithTimeout(world.folder), place)) continue;
    if (await exists(join(world.folder, 'level.dat'))) {
      throw new FailureError('worldOfOtherServer', { server: server.name, folder: world.folder });
    }
  }
}

/** Runs the move of a server's folder, after which the server has the same world. */
export async function moveWithWorld<Value>(
  server: StoredServer,
  move: () => Promise<Value>,
  findMoved: () => Promise<StoredServer>,
): Promise<Value> {
  const { name, folder, isInside } = await worldOf(server);
  if (isInside) {
    if (isAbsolute(name) || normalize(name).startsWith('..')) await setWorldFolder(server, folder);
    return move();
  }
  if (isAbsolute(name) || !(await hasWorld(server, folder))) return move();
  // A full path is valid before and after the move, which may be interrupted. Some games only read relative ones.
  await renameWorld(server, folder);
  try {
    return await move();
  } finally {
    await findMoved()
      .then((moved) => setWorldFolder(moved, folder))
      .catch((error) =>
        console.error(`[ServerList] The world of ${server.name} keeps its full path:`, messageOf(error)),
      );
  }
}

/** Gives the copy of a server a world of its own, since two servers must not use the same one. */
export async function copyWorld(server: StoredServer, copy: StoredServer): Promise<void> {
  const { name, folder, isInside } = await worldOf(server);
  const above = await worldsFolderOf(copy);
  if (isInside) {
    const inCopy = relative(await worldsFolderOf(server), folder) || '.';
    if (normalize(name) !== inCopy) await renameWorld(copy, inCopy);
    return;
  }
  let own = safeWorldFolderName(basename(folder));
  while (await exists(join(above, own))) own += '-world';
  if (await hasWorld(server, folder)) {
    for (const dimension of ['', '_nether', '_the_end']) {
      if (!(await exists(folder + dimension))) continue;
      await copyTree(folder + dimension, join(above, own + dimension), {
        outerLinks: 'follow',
        isNewTarget: true,
      });
    }
  }
  await renameWorld(copy, own);
}
