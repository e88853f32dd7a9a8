import { constants } from 'node:fs';
import { access, readdir, realpath } from 'node:fs/promises';
import { basename, dirname, join, relative } from 'node:path';
import { FailureError } from '#node/failure';
import { isFileLocked } from '#node/file-lock';
import { decodeGameText, SERVER_PROPERTIES } from '#node/game-text';
import { canonicalPath, isWithin } from '#node/paths';
import { levelNameOf, parseServerPropertiesRobust } from '#shared/rules/server-properties';
import type { AcceptedWorld } from '#shared/types/contract/servers/worlds';
import { readJavaLevel } from './level-data';
import { isFolderAt, isThereAt, readWorldFile } from './untrusted-files';

/** The folder of the overworld since version 26. */
const MC26_WORLD_DIMENSIONS = { overworld: 'dimensions/minecraft/overworld' } as const;

interface Requirement {
  readonly relPath: string;
  readonly label: string;
}

const LEVEL: Requirement = { relPath: 'level.dat', label: 'level.dat' };
const REGION: Requirement = { relPath: 'region', label: 'region directory' };

/** The alternative sets of files that make a folder a world. */
const getWorldValidationRequirementSets = (): readonly (readonly Requirement[])[] => [
  [LEVEL, REGION, { relPath: 'data', label: 'data directory' }],
  [LEVEL, { relPath: `${MC26_WORLD_DIMENSIONS.overworld}/region`, label: 'overworld region directory' }],
  [LEVEL, REGION],
];

async function missingIn(world: string, requirements: readonly Requirement[]): Promise<readonly string[]> {
  const missing = await Promise.all(
    requirements.map(async ({ relPath, label }) => {
      const path = join(world, relPath);
      if (!(await isThereAt(path))) return [label];
      return relPath.endsWith('.dat') || (await isFolderAt(path)) ? [] : [`${label} (not a directory)`];
    }),
  );
  return missing.flat();
}

const WORLD_WRAPPER_IGNORE: readonly string[] = ['.DS_Store', 'Thumbs.db'];

/** Files that archive tools and file managers add beside a world. */
const isIgnoredWorldWrapperEntry = (name: string): boolean =>
  name.startsWith('__') || WORLD_WRAPPER_IGNORE.includes(name);

const hasLevelDatAt = (folder: string): Promise<boolean> => isThereAt(join(folder, 'level.dat'));

/** The chosen folder, or the only world in it, because unpacked archives often have an extra folder. */
async function resolveJavaWorldRoot(chosen: string): Promise<string> {
  if (await hasLevelDatAt(chosen)) return chosen;
  const entries = await readdir(chosen, { withFileTypes: true });
  const folders = entries.filter((entry) => entry.isDirectory() && !isIgnoredWorldWrapperEntry(entry.name));
  const [only] = folders;
  if (!only || folders.length > 1) return chosen;
  const inner = join(chosen, only.name);
  return (await hasLevelDatAt(inner)) ? inner : chosen;
}

const LARGEST_SETTINGS = 1024 * 1024;

/** The world folder of a server. The name in its settings is untrusted and must not lead outside the server. */
export async function worldOfServer(server: string, worlds = server): Promise<string> {
  const settings = await readWorldFile(join(server, SERVER_PROPERTIES), LARGEST_SETTINGS).then(
    decodeGameText,
    () => '',
  );
  const named = levelNameOf(parseServerPropertiesRobust(settings));
  for (const name of named === 'world' ? [named, 'World'] : [named]) {
    const world = join(worlds, name);
    if (isWithin(world, worlds) && (await hasLevelDatAt(world))) return world;
  }
  throw new FailureError('worldNotInServerFolder');
}

/** The game version that last saved the world of a server. Versions before 1.9 do not save it. */
export const versionOfWorldIn = async (server: string): Promise<string | undefined> =>
  (await readJavaLevel(await worldOfServer(server))).version;

async function findWorld(chosen: string): Promise<string> {
  const root = await resolveJavaWorldRoot(chosen);
  if (await hasLevelDatAt(root)) return root;
  if (await isThereAt(join(chosen, SERVER_PROPERTIES))) return worldOfServer(chosen);
  throw new FailureError('notAWorld');
}

/** Throws if essential parts are links: they are not copied, and without them the game would create a new world. */
async function checkIsInOnePlace(world: string): Promise<void> {
  const whole = await canonicalPath(world);
  for (const part of ['level.dat', 'region', `${MC26_WORLD_DIMENSIONS.overworld}/region`]) {
    if (isWithin(await canonicalPath(join(world, part)), whole)) continue;
    throw new FailureError('worldPartElsewhere', { part, world: basename(world) });
  }
}

/** The folders with parts of a world and of its dimensions. */
const PART_FOLDERS = [
  '',
  'DIM-1',
  'DIM1',
  'dimensions',
  ...['', '/overworld', '/the_nether', '/the_end'].map((name) => `dimensions/minecraft${name}`),
];
/** Some servers save the Nether and the End in separate folders beside the world. */
const DIMENSION_SUFFIXES = ['_nether', '_the_end'];

/** The links that lead out of a world. Their targets are not copied to the new server. */
async function partsElsewhere(world: string): Promise<readonly string[]> {
  const whole = await canonicalPath(world);
  const [parent, name] = [dirname(whole), basename(whole)];
  const linksIn = async (folder: string) => {
    const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
    return entries.flatMap((entry) => (entry.isSymbolicLink() ? join(folder, entry.name) : []));
  };
  const within = await Promise.all(PART_FOLDERS.map((folder) => linksIn(join(whole, folder))));
  const linksToWorld = (await linksIn(parent)).filter((link) =>
    DIMENSION_SUFFIXES.some((suffix) => basename(link) === name + suffix),
  );
  const leadOut = async (link: string) => {
    const place = await realpath(link).catch(() => undefined); // a broken link loses nothing
    return place === undefined || isWithin(place, whole)
      ? []
      : relative(whole, link).replace(/^\.\.[\\/]/, '');
  };
  const outerParts = await Promise.all([...within.flat(), ...linksToWorld].map(leadOut));
  return outerParts.flat().map((part) => part.replaceAll('\\', '/'));
}

/** Throws a failure that tells the user what to do if a server cannot use the chosen world. */
export async function checkJavaWorld(chosen: string): Promise<AcceptedWorld> {
  const world = await findWorld(chosen);
  const name = basename(world);
  const missing = await Promise.all(
    getWorldValidationRequirementSets().map((requirements) => missingIn(world, requirements)),
  );
  const [fewest = []] = missing.toSorted((a, b) => a.length - b.length);
  if (fewest.length > 0) {
    if (await isFolderAt(join(world, 'db'))) throw new FailureError('worldOfBedrock', { world: name });
    throw new FailureError('worldIncomplete', { missing: fewest.join(', ') });
  }
  await checkIsInOnePlace(world);
  await access(join(world, 'level.dat'), constants.R_OK);
  if (await isFileLocked(join(world, 'session.lock'))) throw new FailureError('worldInUse', { world: name });
  const { version } = await readJavaLevel(world).catch((cause) => {
    throw new FailureError('worldDamaged', { world: name }, { cause });
  });
  const elsewhere = await partsElsewhere(world);
  return {
    worldPath: world,
    worldName: name,
    ...(version && { minecraftVersion: version }),
    ...(elsewhere.length > 0 && { partsElsewhere: elsewhere }),
  };
}
