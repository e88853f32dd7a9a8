import { FailureError } from '#node/failure';
import type { ZipReader } from '#node/zip-reader';
import {
  findLoaderFile,
  LOADERS,
  LONGEST_SCRIPT,
  type LoaderOfScript,
  readScripts,
  scriptsAmong,
  withoutBlanks,
} from '#shared/rules/loader-of-scripts';
import { loaderAmong } from '#shared/rules/server-kinds';
import type { PackAnalysis } from '#shared/types/contract/content/packs';
import { type Segments, segmentsOf, withoutWrappers } from './wrapper-folders';

/** Matches game versions (from 1.7, and by year since 26.1), but not most mod versions. */
const GAME_VERSION = /(?<!\d|\d\.)(?:1\.(?:[789]|[12]\d)|(?:2[6-9]|[3-9]\d)\.\d)(?:\.\d{1,2})?(?![\d.]*\d)/;
/** Matches server jars and installers. */
const SERVER_JAR =
  /^(?:minecraft_server|server|(?:neo)?forge|fabric-server|quilt-server|paper|mohist|magma)[.-]/;

type Layout = Pick<
  PackAnalysis,
  'hasModsFolder' | 'hasManifestJson' | 'hasModsInOverrides' | 'hasInstallerScript'
>;

const RUNS_HERE = process.platform === 'win32' ? /\.(?:bat|exe)$/ : /\.sh$/;

function layoutOf(paths: readonly Segments[]): Layout {
  const names = paths.map((path) => path.join('/').toLowerCase());
  const has = (folder: string) => names.some((name) => name === folder || name.startsWith(`${folder}/`));
  const hasModsFolder = has('mods');
  const hasManifestJson = names.includes('manifest.json');
  const hasModsInOverrides = !hasModsFolder && has('overrides/mods');
  const hasMore = hasModsFolder || hasManifestJson || hasModsInOverrides;
  const programs = names.filter((name) => /^[^/]+\.(?:bat|sh|exe)$/.test(name));
  const hasInstallerScript = !hasMore && programs.some((name) => RUNS_HERE.test(name));
  if (!hasMore && !hasInstallerScript) {
    throw new FailureError(programs.length > 0 ? 'packWithoutMods' : 'packWithoutServer');
  }
  return { hasModsFolder, hasManifestJson, hasModsInOverrides, hasInstallerScript };
}

const nameOf = (path: Segments): string => path.at(-1)?.toLowerCase() ?? '';

/** Mods can have the same names as server jars, so only the folders of a server's own jars count. */
const isServerJar = (path: Segments): boolean =>
  (path.length === 1 || /^(?:libraries|versions)$/i.test(path[0] ?? '')) && SERVER_JAR.test(nameOf(path));

/** The most common value in the names of the first group that has any. */
function findMostCommon(
  groups: readonly (readonly Segments[])[],
  read: (name: string) => string | undefined,
): string | undefined {
  for (const group of groups) {
    const counts = new Map<string, number>();
    for (const value of group.flatMap((path) => read(nameOf(path)) ?? [])) {
      counts.set(value, (counts.get(value) ?? 0) + 1);
    }
    const [best] = [...counts].toSorted(([, one], [, other]) => other - one);
    if (best) return best[0];
  }
  return undefined;
}

/** Guesses loader and game version from the file names. */
export function guessFromNames(paths: readonly Segments[]): PackAnalysis & Layout {
  const inner = withoutWrappers(paths);
  const jars = inner.paths.filter((path) => nameOf(path).endsWith('.jar'));
  const serverJars = jars.filter(isServerJar);
  const groups = [serverJars, jars];
  return {
    ...layoutOf(inner.paths),
    loaderVersion: serverJars.map((path) => findLoaderFile(nameOf(path)).loaderVersion).find(Boolean),
    minecraftVersion: findMostCommon([...groups, inner.paths], (name) => GAME_VERSION.exec(name)?.[0]),
    loader: loaderAmong(findMostCommon(groups, (name) => LOADERS.find((loader) => name.includes(loader)))),
    duplicateDir: inner.wrappers > 0,
  };
}

const text = (value: unknown): string | undefined => (typeof value === 'string' && value.trim()) || undefined;

/** Reads the details in a modpack's manifest. There are two formats, and many manifests are invalid. */
export function readManifest(content: string): Partial<PackAnalysis> {
  const { name, minecraft, minecraftVersion, modloader, modloaderVersion } = JSON.parse(
    content.replace(/^\uFEFF/, ''),
  ) as Readonly<Record<string, unknown>>;
  const { version, modLoaders } = Object(minecraft) as Readonly<Record<string, unknown>>;
  const [first] = Array.isArray(modLoaders) ? modLoaders : [];
  const [, loader, loaderVersion] = /^([^-]+)-(.+)$/.exec(text(Object(first).id) ?? '') ?? [];
  return {
    title: text(name),
    minecraftVersion: text(version) ?? text(minecraftVersion),
    loader: loaderAmong(loader, modloader),
    loaderVersion: loaderVersion ?? text(modloaderVersion),
  };
}

/** Reads the file with this name that is nearest to the root of the archive. */
async function readHighest(zip: ZipReader, name: string): Promise<string | undefined> {
  const [entry] = zip.entries
    .filter(({ path }) => segmentsOf(path).at(-1)?.toLowerCase() === name)
    .toSorted((a, b) => segmentsOf(a.path).length - segmentsOf(b.path).length);
  return entry && (await zip.read(entry)).toString();
}

/** What the start scripts beside the mods run. */
async function readTopScripts(zip: ZipReader, wrappers: number): Promise<LoaderOfScript> {
  const topFiles = new Map(
    zip.entries
      .filter(({ isFolder, size }) => !isFolder && size <= LONGEST_SCRIPT)
      .map((entry) => [segmentsOf(entry.path), entry] as const)
      .filter(([path]) => path.length === wrappers + 1)
      .map(([path, entry]) => [path.at(-1) ?? '', entry]),
  );
  const texts: string[] = [];
  for (const name of scriptsAmong([...topFiles.keys()])) {
    const entry = topFiles.get(name);
    if (entry) texts.push((await zip.read(entry)).toString());
  }
  return readScripts(texts);
}

/** Reads the details of a server pack. Throws for other archives. */
export async function analyzeServerPack(zip: ZipReader): Promise<PackAnalysis> {
  const paths = zip.entries.map(({ path }) => segmentsOf(path));
  const guess = guessFromNames(paths);
  const stated = guess.hasManifestJson ? await readHighest(zip, 'manifest.json') : undefined;
  let manifest: Partial<PackAnalysis> = {};
  try {
    manifest = stated ? readManifest(stated) : {};
  } catch {
    // Many manifests are invalid.
  }
  const scripts = await readTopScripts(zip, withoutWrappers(paths).wrappers);
  return { ...guess, ...withoutBlanks(manifest), ...scripts };
}
