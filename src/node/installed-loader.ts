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

const noteIn = (folder: string) => join(folder, '.vezorivarive', 'loader.json');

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

/** Whether a server folder has another loader, or the same one for another game, than the server's record names. */
export async function hasOtherLoader(
  folder: string,
  loader: LoaderType,
  { version, loaderVersion }: Pick<StoredServer, 'version' | 'loaderVersion'>,
): Promise<boolean> {
  const { loader: noted, loaderVersions, minecraftVersion } = await readLoaderNote(folder);
  if (Array.isArray(loaderVersions)) {
    const isVersion = loaderVersion === undefined || loaderVersions.includes(loaderVersion);
    return noted !== loader || !isVersion || (version !== undefined && minecraftVersion !== version);
  }
  const installed = await findInstalledLoader(folder);
  if (!installed || loaderVersion === undefined) return false;
  return installed.loader !== loader || !`-${installed.loaderVersion}`.endsWith(`-${loaderVersion}`);
}
