import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { withFolderTimeout } from '#node/folders/folder-timeout';
import { listInstalledJavas } from '#node/java/managed-folder';
import { COMPATIBLE_JAVA_VERSIONS } from '#shared/rules/java-compatibility';
import { roughJavaMajorOf } from '#shared/rules/java-versions';
import type { FoundJava } from './java-list';
import { JAVA_NAME, probeJava } from './probe';

const OLDEST = 8;

type Environment = Readonly<Record<string, string | undefined>>;

const WINDOWS_FOLDERS = [
  'C:\\Program Files\\Eclipse Adoptium',
  'C:\\Program Files\\Java',
  'C:\\Program Files (x86)\\Java',
];

/** Homebrew's own folders. Its other Java paths are links to these. */
const HOMEBREW_FOLDERS = ['/opt/homebrew/opt', '/usr/local/opt'].flatMap((folder) =>
  ['openjdk', ...COMPATIBLE_JAVA_VERSIONS.map((major) => `openjdk@${major}`)].map(
    (name) => `${folder}/${name}/libexec`,
  ),
);

/** The usual Java folders on each operating system. */
export function commonPaths(
  platform: NodeJS.Platform = process.platform,
  env: Environment = process.env,
): readonly string[] {
  const folders: Partial<Record<NodeJS.Platform, readonly (string | undefined)[]>> = {
    darwin: [
      '/Library/Java/JavaVirtualMachines',
      ...HOMEBREW_FOLDERS,
      '/usr/bin',
      env.JAVA_HOME,
      '/System/Library/Frameworks/JavaVM.framework/Versions',
    ],
    win32: [...WINDOWS_FOLDERS, env.JAVA_HOME, env.ProgramFiles, env['ProgramFiles(x86)']],
  };
  const others = [
    '/usr/lib/jvm',
    '/usr/java',
    '/opt/java',
    '/usr/bin',
    '/usr/local/bin',
    '/opt/openjdk',
    '/usr/lib/openjdk',
    env.JAVA_HOME,
  ];
  return (folders[platform] ?? others).filter((folder) => folder !== undefined);
}

const entriesIn = (folder: string) =>
  withFolderTimeout(folder, () => readdir(folder, { withFileTypes: true })).catch(() => []);

/** The Java executables below a folder. Reads one folder at a time to limit the load on the disk. */
export async function findJavaExecutables(folder: string, levels = 4): Promise<string[]> {
  const paths: string[] = [];
  for (const entry of await entriesIn(folder)) {
    const path = join(folder, entry.name);
    if (entry.isDirectory() && levels > 0) paths.push(...(await findJavaExecutables(path, levels - 1)));
    if (entry.isFile() && entry.name.toLowerCase() === JAVA_NAME) paths.push(path);
  }
  return paths;
}

/** The working Java runtimes in these folders. */
export async function findJavas(folders: readonly string[]): Promise<FoundJava[]> {
  const paths = new Set<string>();
  for (const folder of folders) for (const path of await findJavaExecutables(folder)) paths.add(path);
  const javas: FoundJava[] = [];
  for (const path of paths) {
    const java = await probeJava(path).catch(() => undefined);
    if (java && java.majorVersion >= OLDEST) javas.push(java);
  }
  return javas;
}

/** Sorts the newest major version first, and the application's own runtimes before others of the same version. */
function byPreference(a: FoundJava, b: FoundJava): number {
  if (a.majorVersion !== b.majorVersion) return b.majorVersion - a.majorVersion;
  const byVersion = b.version.localeCompare(a.version, 'en', { numeric: true }); // 17.0.10 is newer than 17.0.9
  if (byVersion !== 0) return byVersion;
  return Number(b.isQuorlJava ?? false) - Number(a.isQuorlJava ?? false);
}

/** All Java runtimes of this computer: the application's own in `root`, and others. */
export async function getAllJavaInstallations(
  root: string,
  folders: readonly string[],
): Promise<readonly FoundJava[]> {
  const own = (await listInstalledJavas(root)).map(
    ({ path, version }): FoundJava => ({
      path,
      version,
      majorVersion: roughJavaMajorOf(version),
      isQuorlJava: true,
    }),
  );
  const others = (await findJavas(folders)).filter(({ path }) => !own.some((java) => java.path === path));
  return [...own, ...others].sort(byPreference);
}
