import { lstat, mkdir, stat } from 'node:fs/promises';
import { basename, dirname, join, resolve } from 'node:path';
import { throwIfAborted } from '#node/cancellation';
import { codeOf, messageOf } from '#node/errors';
import { FailureError } from '#node/failure';
import { copyTree } from '#node/folders/copy';
import { exchangeFolders } from '#node/folders/exchange';
import { removeTree } from '#node/folders/remove';
import { canonicalPath, exists, isWithin } from '#node/paths';
import { folderNameOf, safeWorldFolderName } from '#node/world-folder-name';
import { compareGameVersions } from '#shared/rules/game-versions';
import { serverKindOf } from '#shared/rules/server-kinds';
import { stageOf } from '#shared/texts/stages';
import type { PrepareRequest } from '#shared/types/prepare-request';
import type { OnStage } from '../jars';
import { guardWorldCopy } from './guard-copy';

export { guardWorldCopy } from './guard-copy';

/** Removes a world, so that the game creates a new one. Does nothing without a name. */
export async function resetWorldFolder(serverDir: string, worldName?: string): Promise<void> {
  if (!worldName) return;
  await removeTree(join(serverDir, safeWorldFolderName(worldName)));
}

const DIMENSIONS = [
  { suffix: '_nether', inner: 'DIM-1', since26: 'dimensions/minecraft/the_nether' },
  { suffix: '_the_end', inner: 'DIM1', since26: 'dimensions/minecraft/the_end' },
] as const;

/** Since 26.1, every server keeps its nether and end in the world's own folder `dimensions`. */
const hasDimensionsFolder = (gameVersion = ''): boolean => compareGameVersions(gameVersion, '26.1') >= 0;

interface ImportedWorld {
  readonly worldPath: string;
  readonly worldName: string;
  readonly serverType: string;
  readonly gameVersion?: string;
}

async function isFolder(path: string): Promise<boolean> {
  const stats = await stat(path).catch(() => undefined);
  return stats?.isDirectory() === true;
}

/**
 * Whether a folder beside the chosen world is a real folder. Links are refused: the author of a downloaded world
 * could copy any folder of the user into the server.
 */
async function isOwnFolder(path: string): Promise<boolean> {
  const stats = await lstat(path).catch(() => undefined);
  if (stats?.isSymbolicLink()) console.warn(`[Worlds] ${path} is a link and is not copied`);
  return stats?.isDirectory() === true;
}

/** Without these files the game would create a new world. */
const ESSENTIAL = ['level.dat', 'region', 'dimensions/minecraft/overworld/region'];

/** Linked parts are not copied. */
async function checkIsComplete(copy: string, world: string): Promise<void> {
  for (const part of ESSENTIAL) {
    if ((await exists(join(copy, part))) || !(await exists(join(world, part)))) continue;
    throw new FailureError('worldPartElsewhere', { part, world: basename(world) });
  }
}

/**
 * Copies a world of the user into the server folder, with its nether and end in the places that the server expects.
 * The original stays unchanged. An older world is replaced only when the copy is complete.
 */
async function copyImportedWorld(
  serverDir: string,
  { worldPath, worldName, serverType, gameVersion }: ImportedWorld,
  signal?: AbortSignal,
): Promise<void> {
  const name = safeWorldFolderName(worldName);
  const [chosen, target] = await Promise.all([
    canonicalPath(worldPath),
    canonicalPath(join(serverDir, name)),
  ]);
  if (isWithin(target, chosen)) return; // the world is already in place
  if (!(await isFolder(worldPath))) throw new Error(`World directory not found at: ${worldPath}`);

  try {
    if (isWithin(chosen, target)) throw new Error('The chosen world lies inside the one it would replace');
    const source = await findWorld(worldPath, worldName);
    const copies = await planCopies(source, { worldName, name, serverType, gameVersion });
    const guarded = await guardWorldCopy({
      world: basename(source),
      lock: join(source, 'session.lock'),
      folders: copies.map(({ from }) => from),
    });
    await exchangeFolders(
      [...new Set(copies.map(({ folder }) => folder))].map((folder) => ({
        folder: join(serverDir, folder),
        async fill(fresh) {
          await guarded(async () => {
            for (const { from, inner } of copies.filter((copy) => copy.folder === folder)) {
              await copyTree(from, join(fresh, inner), {
                signal,
                without: ['session.lock'],
                isNewTarget: inner === '',
                isWritable: true,
              });
            }
          });
          if (folder === name) await checkIsComplete(fresh, source);
        },
      })),
    );
  } catch (error) {
    throwIfAborted(signal);
    const isBusy = codeOf(error) === 'EBUSY';
    throw new Error(
      isBusy
        ? 'Imported world is currently in use by another process.'
        : `Failed to import world: ${messageOf(error)}`,
      { cause: error },
    );
  }
}

/** Returns the chosen folder when it is a world, or otherwise the world of this name inside a chosen server folder. */
async function findWorld(chosen: string, worldName: string): Promise<string> {
  const whole = resolve(chosen);
  const isWorld = await exists(join(whole, 'level.dat'));
  if (isWorld || !(await exists(join(whole, 'server.properties')))) return whole;
  const world = join(whole, folderNameOf(worldName));
  if (await isOwnFolder(world)) return world;
  throw new Error(`World directory '${worldName}' not found in selected server directory`);
}

interface WorldCopy {
  readonly from: string;
  /** The top folder in the server folder, and the path inside that one. */
  readonly folder: string;
  readonly inner: string;
}

/** The folders to copy and their targets. */
async function planCopies(
  source: string,
  { worldName, name, serverType, gameVersion }: Omit<ImportedWorld, 'worldPath'> & { readonly name: string },
): Promise<readonly WorldCopy[]> {
  const copies: WorldCopy[] = [{ from: source, folder: name, inner: '' }];
  for (const { suffix, inner, since26 } of DIMENSIONS) {
    const beside = join(dirname(source), folderNameOf(worldName) + suffix);
    if (!(await isOwnFolder(beside))) continue;
    const nested = join(beside, inner);
    const content = (await isOwnFolder(nested)) ? nested : beside;
    if (hasDimensionsFolder(gameVersion)) copies.push({ from: content, folder: name, inner: since26 });
    else if (serverKindOf(serverType)?.splitsWorld)
      copies.push({ from: beside, folder: name + suffix, inner: '' });
    else copies.push({ from: content, folder: name, inner });
  }
  return copies;
}

/** Starts the folder of a new Java server with a copy of the user's world. Without one, the game creates a world. */
export async function prepareWorldFolder(
  serverDir: string,
  serverType: string,
  { isImportedWorld, worldPath, worldName, minecraftVersion }: PrepareRequest,
  onStage: OnStage,
  signal?: AbortSignal,
): Promise<void> {
  await mkdir(serverDir, { recursive: true });
  onStage(stageOf('creatingDirectories'));
  if (isImportedWorld !== true || !worldPath) return resetWorldFolder(serverDir, worldName);
  if (worldName) {
    const world = { worldPath, worldName, serverType, gameVersion: minecraftVersion };
    await copyImportedWorld(serverDir, world, signal);
  }
  onStage(stageOf('importingWorld'));
}
