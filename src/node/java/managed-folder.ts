import { existsSync } from 'node:fs';
import { lstat, readdir, readFile, realpath, stat } from 'node:fs/promises';
import { isAbsolute, join, relative } from 'node:path';
import { exists } from '../paths';
import { JAVA_BINARIES, javaBinaryIn, readJavaVersion } from './runtime';

/*
 * The folder of the runtimes that the application manages. `jdk-<major>` contains an installed one. Updates are
 * stored beside it under unique names, and `current-<major>.json` names the current one.
 */

/** The content of `current-<major>.json`. */
export interface JavaCurrentPointer {
  readonly directory: string;
  readonly version: string;
  readonly releaseName: string;
}

export const pointerFile = (root: string, major: number): string => join(root, `current-${major}.json`);

/** The major version in a folder's name: 21 for "jdk-21" and "jdk-21.0.5+11", undefined for "jdk-21x". */
function majorOfFolder(name: string): number | undefined {
  const major = /^jdk-(\d+)(?:$|[._+-])/.exec(name)?.[1];
  return major === undefined ? undefined : Number(major);
}

/** Whether a folder contains an update of this major version. */
export const isUpdateOf = (major: number, name: string): boolean =>
  new RegExp(`^jdk-${major}-quorl-[0-9a-f-]+$`).test(name);

const containsPath = (folder: string, path: string): boolean => {
  const relativePath = relative(folder, path);
  return relativePath !== '' && !/^\.\.(?:$|[\\/])/.test(relativePath) && !isAbsolute(relativePath);
};

/** Resolves links first: files that they lead to outside the folder are not ours. */
async function containsRealPath(root: string, path: string): Promise<boolean> {
  return containsPath(await realpath(root), await realpath(path));
}

/** The executable of the current runtime according to the last update. */
export async function readCurrentPointer(root: string, major: number): Promise<string | undefined> {
  try {
    const { directory }: Partial<JavaCurrentPointer> = JSON.parse(
      await readFile(pointerFile(root, major), 'utf8'),
    );
    if (typeof directory !== 'string' || !isUpdateOf(major, directory)) return undefined;
    const folder = join(root, directory);
    if ((await lstat(folder)).isSymbolicLink()) return undefined;
    for (const binary of JAVA_BINARIES) {
      const path = join(folder, binary);
      if (existsSync(path) && (await stat(path)).isFile() && (await containsRealPath(root, path)))
        return path;
    }
  } catch {
    // Without a valid pointer, the installed runtime counts.
  }
  return undefined;
}

async function runtimeFolders(root: string): Promise<string[]> {
  const entries = await readdir(root, { withFileTypes: true }).catch(() => []);
  return entries
    .filter((entry) => entry.isDirectory() && entry.name.startsWith('jdk-'))
    .map(({ name }) => name);
}

/** The executable of the managed runtime for a major version. */
export async function findInstalledJava(root: string, major: number): Promise<string | undefined> {
  const current = await readCurrentPointer(root, major);
  if (current) return current;
  const folders = (await runtimeFolders(root)).filter((name) => majorOfFolder(name) === major);
  return folders.map((name) => javaBinaryIn(join(root, name))).find(Boolean);
}

export interface InstalledJava {
  readonly version: string;
  readonly path: string;
}

/** All managed runtimes that can be started. */
export async function listInstalledJavas(root: string): Promise<InstalledJava[]> {
  const javas: InstalledJava[] = [];
  for (const name of await runtimeFolders(root)) {
    const path = javaBinaryIn(join(root, name));
    const version = path && (await readJavaVersion(path).catch(() => undefined));
    if (path && version) javas.push({ version, path });
  }
  return javas;
}

/** The major version of a managed runtime by the path of its executable; undefined for all other paths. */
export async function managedMajorOf(root: string, javaPath: string): Promise<number | undefined> {
  if (!isAbsolute(javaPath) || !containsPath(root, javaPath)) return undefined;
  const [folder = '', ...rest] = relative(root, javaPath).replaceAll('\\', '/').split('/');
  if (!JAVA_BINARIES.some((binary) => binary === rest.join('/'))) return undefined;
  if ((await exists(javaPath)) && !(await containsRealPath(root, javaPath))) return undefined;
  return majorOfFolder(folder);
}
