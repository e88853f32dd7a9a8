import { existsSync } from 'node:fs';
import { readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { isInnerPath } from '#node/archive';
import { digestOf } from '#node/download';
import { codeOf } from '#node/errors';
import { readServerPropertiesIn } from '#node/game-text';
import { createLimiter } from '#node/limiter';
import { replaceFile } from '#node/safe-file';
import { isSettingOfServer, keptFromPacks } from '#shared/rules/kept-from-packs';
import { config } from '../configuration';
import { recordFileWrite } from '../files';
import { findJars, readInstalledJars } from '../jars';
import { filesIn, jarsIn } from './folders';

/*
 * Records which files of a server come from its pack. The next version of the pack removes or replaces those that the user
 * has not changed. Mods are recorded with all other installed jars, and worlds belong to the players.
 */

/** Digests by path. */
type PackFiles = ReadonlyMap<string, string>;

const recordIn = (folder: string) => join(folder, '.vezorivarive', 'pack-files.json');

/** The folder of the world to which a path belongs, if any. */
async function worldsIn(folder: string): Promise<(path: string) => string | undefined> {
  const properties = await readServerPropertiesIn(folder).catch(() => '');
  const isKept = keptFromPacks(properties, (world) => existsSync(join(folder, world, 'level.dat')));
  const worldOf = (path: string): string | undefined => {
    const end = path.lastIndexOf('/');
    if (end <= 0) return undefined;
    const above = path.slice(0, end);
    return isKept(above, true) ? above : worldOf(above);
  };
  return worldOf;
}

/** Adds the record to an unpacked pack, and returns the recorded paths. */
export async function recordPackFiles(pack: string): Promise<readonly string[]> {
  const jars = await jarsIn(pack);
  const worldOf = await worldsIn(pack);
  const paths = (await filesIn(pack)).filter((path) => !jars.includes(path) && !worldOf(path));
  const limit = createLimiter(8);
  const files = await Promise.all(
    paths.map(async (path) => [path, await limit(() => digestOf(join(pack, path)))]),
  );
  await replaceFile(recordIn(pack), JSON.stringify(Object.fromEntries(files)));
  return paths;
}

async function readPackFiles(): Promise<PackFiles> {
  try {
    const files = Object(JSON.parse(await readFile(recordIn(config().serverDir), 'utf8')));
    return new Map(Object.entries<string>(files).filter(([path]) => isInnerPath(path)));
  } catch (error) {
    if (codeOf(error) === 'ENOENT' || error instanceof SyntaxError) return new Map();
    throw error;
  }
}

/** Files that decide which game and loader run. They always come from the new pack. */
const STARTS_GAME = /^(?:[^/]+\.(?:sh|bat|ps1|jar)|variables\.txt)$/i;

const pathInServer = (path: string) => join(config().serverDir, path);

/** The unchanged files of the former pack that the new one does not contain. */
export async function findUnneededFiles(
  ofNewPack: readonly string[],
  { keepsLaunch }: { readonly keepsLaunch: boolean },
): Promise<readonly string[]> {
  const needed = new Set(ofNewPack);
  const worldOf = await worldsIn(config().serverDir);
  const unneeded: string[] = [];
  for (const [path, digest] of await readPackFiles()) {
    if (needed.has(path) || worldOf(path) || (keepsLaunch && STARTS_GAME.test(path))) continue;
    if ((await digestOf(pathInServer(path))) === digest) unneeded.push(path);
  }
  for (const { path, source, sha512 } of await readInstalledJars()) {
    if (source !== 'pack' || needed.has(path)) continue;
    for (const jar of await findJars(path)) if (jar.sha512 === sha512) unneeded.push(jar.path);
  }
  return unneeded;
}

/** Removes from an unpacked pack what must not replace the user's worlds, settings and changed files. */
export async function removeKeptFiles(pack: string): Promise<void> {
  const worldOf = await worldsIn(config().serverDir);
  const recorded = await readPackFiles();
  const jars = await jarsIn(pack);
  const isKept = async (path: string): Promise<boolean> => {
    const world = worldOf(path);
    if (world) return existsSync(pathInServer(world));
    if (!existsSync(pathInServer(path)) || STARTS_GAME.test(path) || jars.includes(path)) return false;
    const digest = recorded.get(path);
    return digest ? (await digestOf(pathInServer(path))) !== digest : isSettingOfServer(path);
  };
  for (const path of await filesIn(pack)) {
    if (!(await isKept(path))) continue;
    await rm(join(pack, path));
    await recordFileWrite({ relPath: path }); // other members of a shared world no longer get it from the former pack
  }
}
