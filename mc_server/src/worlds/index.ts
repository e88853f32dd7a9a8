import { access, mkdir, readdir, readFile, rm, stat } from 'node:fs/promises';
import { dirname, join, resolve } from 'node:path';
import { throwIfAborted } from '#node/cancellation';
import { codeOf, messageOf } from '#node/errors';
import { isWithin, placeOf } from '#node/places';
import { renameWhenFree } from '#node/safe-file';
import type { PrepareRequest } from '#shared/types/prepare-request';
import { copyDirRecursive } from '../files';
import type { OnStage } from '../jars';

/** A world's name as the name of its folder. */
export function safeWorldFolderName(
  worldName?: string,
  platform: NodeJS.Platform = process.platform,
): string {
  const forbidden = platform === 'win32' ? /[<>"/\\|?*:\x00-\x1f]/g : /[<>"/\\|?*\x00-\x1f]/g;
  return (worldName ?? '').replace(forbidden, '').replace(/^[.\s]+|[.\s]+$/g, '') || 'world';
}

/** Removes a world, so that the game makes a new one. Without a name there is none to remove. */
export async function resetWorldFolder(serverDir: string, worldName?: string): Promise<void> {
  if (!worldName) return;
  await rm(join(serverDir, safeWorldFolderName(worldName)), { recursive: true, force: true });
}

const DIMENSIONS = [
  { suffix: '_nether', inner: 'DIM-1', since26: 'dimensions/minecraft/the_nether' },
  { suffix: '_the_end', inner: 'DIM1', since26: 'dimensions/minecraft/the_end' },
] as const;

function countsByYears(gameVersion = ''): boolean {
  const [, major] = /^(\d+)\.\d+/.exec(gameVersion) ?? [];
  return Number(major) >= 26;
}

export interface ImportedWorld {
  readonly worldPath: string;
  readonly worldName: string;
  readonly serverType: string;
  readonly gameVersion?: string;
}

async function isFolder(path: string): Promise<boolean> {
  const found = await stat(path).catch(() => undefined);
  return found?.isDirectory() === true;
}

/**
 * Copies a world of the user into the server folder, with its nether and end where the server looks for them. The
 * user's world stays as it is. The copy takes the place of an older world only when it is complete.
 */
export async function copyImportedWorld(
  serverDir: string,
  { worldPath, worldName, serverType, gameVersion }: ImportedWorld,
  signal?: AbortSignal,
): Promise<void> {
  const name = safeWorldFolderName(worldName);
  const [chosen, target] = await Promise.all([placeOf(worldPath), placeOf(join(serverDir, name))]);
  if (isWithin(target, chosen)) return; // it is there already
  if (!(await isFolder(worldPath))) throw new Error(`World directory not found at: ${worldPath}`);

  const staging = join(serverDir, '.world-import');
  const fresh = join(staging, 'new');
  try {
    if (isWithin(chosen, target)) throw new Error('The chosen world lies inside the one it would replace');
    await rm(staging, { recursive: true, force: true }); // of an import that was cut short
    const source = await findWorld(worldPath, name, worldName);
    await refuseWorldInUse(source);
    for (const { from, to } of await copiesOf(source, name, serverType, gameVersion)) {
      await copyDirRecursive(from, join(fresh, to), { signal, without: ['session.lock'] });
    }
    for (const folder of await readdir(fresh)) {
      await replaceFolder(join(serverDir, folder), join(fresh, folder), join(staging, `old ${folder}`));
    }
  } catch (error) {
    throwIfAborted(signal);
    const isBusy = codeOf(error) === 'EBUSY';
    throw new Error(
      isBusy
        ? 'Imported world is currently in use by another process.'
        : `Failed to import world: ${messageOf(error)}`,
      { cause: error },
    );
  } finally {
    await rm(staging, { recursive: true, force: true }).catch(() => {});
  }
}

/** What was chosen is a world, or a server folder that holds one of that name. */
async function findWorld(chosen: string, name: string, worldName: string): Promise<string> {
  const whole = resolve(chosen);
  const isServerFolder = await access(join(whole, 'server.properties')).then(
    () => true,
    () => false,
  );
  if (!isServerFolder) return whole;
  const world = join(whole, name);
  if (await isFolder(world)) return world;
  throw new Error(`World directory '${worldName}' not found in selected server directory`);
}

/** While a game on Windows has a world open, nobody else can read its lock. That the lock exists says nothing. */
async function refuseWorldInUse(world: string): Promise<void> {
  await readFile(join(world, 'session.lock')).catch((error) => {
    if (codeOf(error) === 'EBUSY') throw error;
  });
}

/** What is copied, and where to in the server folder. Paper keeps nether and end in folders beside the world. */
async function copiesOf(source: string, name: string, serverType: string, gameVersion?: string) {
  const copies = [{ from: source, to: name }];
  for (const { suffix, inner, since26 } of DIMENSIONS) {
    const beside = join(dirname(source), name + suffix);
    if (!(await isFolder(beside))) continue;
    if (countsByYears(gameVersion)) copies.push({ from: beside, to: join(name, since26) });
    else if (serverType === 'paper') copies.push({ from: beside, to: name + suffix });
    else {
      const nested = join(beside, inner);
      copies.push({ from: (await isFolder(nested)) ? nested : beside, to: join(name, inner) });
    }
  }
  return copies;
}

/** Puts a folder in the place of another, which comes back when that fails. */
export async function replaceFolder(path: string, by: string, aside: string): Promise<void> {
  const existed = await renameWhenFree(path, aside).then(
    () => true,
    (error) => {
      if (codeOf(error) === 'ENOENT') return false;
      throw error;
    },
  );
  try {
    await renameWhenFree(by, path);
  } catch (error) {
    if (existed) await renameWhenFree(aside, path);
    throw error;
  }
}

/** Every new Java server's folder begins so: with a copy of the user's world, or with none, and the game makes one. */
export async function beginServerFolder(
  serverDir: string,
  serverType: string,
  { isImportedWorld, worldPath, worldName, minecraftVersion }: PrepareRequest,
  onStage: OnStage,
  signal?: AbortSignal,
): Promise<void> {
  await mkdir(serverDir, { recursive: true });
  onStage('Creating directories');
  if (isImportedWorld !== true || !worldPath) return resetWorldFolder(serverDir, worldName);
  if (worldName) {
    const world = { worldPath, worldName, serverType, gameVersion: minecraftVersion };
    await copyImportedWorld(serverDir, world, signal);
  }
  onStage('Importing world');
}
