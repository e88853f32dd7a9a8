import { readdir } from 'node:fs/promises';
import { basename, dirname, join, sep } from 'node:path';
import { isFile } from './java-list';

/**
 * The major version in a path: 17 for "/usr/lib/jvm/java-17-openjdk-amd64/bin/java", 8 for "jdk1.8.0_202", 0 if there
 * is none.
 */
function getMajorVersion(path: string): number {
  for (const piece of path.split(/[\\/]/).reverse()) {
    const major = /^(?:jdk|jre|java)[-_]?(?:1\.)?(\d+)(?:$|[._+-])/i.exec(piece)?.[1];
    if (major) return Number(major);
  }
  return 0;
}

/** The path from a runtime's folder to its executables on macOS. */
const BUNDLE = join('Contents', 'Home', 'bin');

/**
 * Finds the replacement for a missing executable, because updates rename the folder of a runtime: the newest runtime
 * beside it with the same major version.
 */
export async function findReplacement(javaPath: string): Promise<string | undefined> {
  const major = getMajorVersion(javaPath);
  if (major === 0) return undefined;
  const bin = dirname(javaPath);
  const layout = bin.endsWith(sep + BUNDLE) ? BUNDLE : 'bin';
  const root = join(bin, ...layout.split(sep).map(() => '..'), '..');
  const entries = await readdir(root, { withFileTypes: true }).catch(() => []);
  const candidates = entries
    .filter(
      (entry) => entry.isDirectory() && /jdk|jre/.test(entry.name) && getMajorVersion(entry.name) === major,
    )
    .map(({ name }) => name)
    .sort((a, b) => b.localeCompare(a, 'en', { numeric: true }));
  for (const name of candidates) {
    const path = join(root, name, layout, basename(javaPath));
    if (await isFile(path)) return path;
  }
  return undefined;
}
