import { readdir, readFile, stat } from 'node:fs/promises';
import { join } from 'node:path';
import type { LoaderType, StoredServer } from '#shared/types/server-record';
import { codeOf } from './errors';
import { replaceFile } from './safe-file';

export interface InstalledLoader {
  readonly loader: LoaderType;
  /** As its makers write it: Forge's begins with the game version. */
  readonly loaderVersion: string;
  /** The folder of this version. */
  readonly folder: string;
}

/** The folders below `libraries` that contain one folder for each installed version. */
const PLACES: readonly (readonly [place: string, loader: LoaderType])[] = [
  ['net/neoforged/neoforge', 'neoforge'],
  ['net/neoforged/forge', 'neoforge'],
  ['net/minecraftforge/forge', 'forge'],
  ['net/fabricmc/fabric-loader', 'fabric'],
  ['org/quiltmc/quilt-loader', 'quilt'],
];

/** When something was last put into a folder. An installer that runs again replaces the files of its version. */
async function changedAt(folder: string): Promise<number> {
  const paths = [folder, ...(await readdir(folder)).map((name) => join(folder, name))];
  return Math.max(...(await Promise.all(paths.map(async (path) => (await stat(path)).mtimeMs))));
}

/** All loaders that are installed in the `libraries` of a server folder, the last installed first. */
export async function listInstalledLoaders(serverDir: string): Promise<readonly InstalledLoader[]> {
  const loaders = PLACES.map(async ([place, loader]) => {
    const parent = join(serverDir, 'libraries', place);
    const versions = (await readdir(parent, { withFileTypes: true }).catch(() => [])).filter((entry) =>
      entry.isDirectory(),
    );
    return Promise.all(
      versions.map(async ({ name }) => {
        const folder = join(parent, name);
        return { loader, loaderVersion: name, folder, at: await changedAt(folder) };
      }),
    );
  });
  return (await Promise.all(loaders)).flat().toSorted((one, other) => other.at - one.at);
}

/**
 * The loader that was last installed in a server folder. Modpacks install it with their own scripts, so only the folder
 * tells. Undefined for servers without a loader, and for the oldest versions of Forge.
 */
export async function findInstalledLoader(serverDir: string): Promise<InstalledLoader | undefined> {
  const [last] = await listInstalledLoaders(serverDir);
  return last;
}

/** What the application itself has installed last in a server folder. */
interface LoaderNote {
  readonly loader: string;
  /** The chosen version in the forms in which records name it. */
  readonly loaderVersions: readonly (string | undefined)[];
  readonly minecraftVersion: string;
}

export const LOADER_NOTE = '.vezorivarive/loader.json';
const noteIn = (folder: string) => join(folder, LOADER_NOTE);

export const noteLoader = (folder: string, note: LoaderNote): Promise<void> =>
  replaceFile(noteIn(folder), JSON.stringify(note));

async function readLoaderNote(folder: string): Promise<Partial<LoaderNote>> {
  try {
    return Object(JSON.parse(await readFile(noteIn(folder), 'utf8')));
  } catch (error) {
    if (codeOf(error) === 'ENOENT' || error instanceof SyntaxError) return {};
    throw error;
  }
}

/**
 * Whether the application has installed another loader than the server's record names, or the same one for another game.
 * False if the user or the pack has installed the program that has last run here.
 */
export async function hasOtherLoader(
  folder: string,
  loader: LoaderType,
  {
    version,
    loaderVersion,
    playedVersion,
  }: Pick<StoredServer, 'version' | 'loaderVersion' | 'playedVersion'>,
): Promise<boolean> {
  const { loader: noted, loaderVersions, minecraftVersion } = await readLoaderNote(folder);
  if (!Array.isArray(loaderVersions)) return false;
  const isGame = [undefined, minecraftVersion, playedVersion].includes(version);
  const isVersion = loaderVersion === undefined || loaderVersions.includes(loaderVersion);
  if (isGame && isVersion && noted === loader) return false;
  const installed = await findInstalledLoader(folder);
  return !isGame || installed?.loader !== loader || installed.loaderVersion !== loaderVersion;
}
