import { lstatSync } from 'node:fs';
import { readFile, stat } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { replaceFile } from '#node/safe-file';

/** A file that a pack has installed: its size and the time of its last change in milliseconds. */
type InstalledFile = readonly [size: number, mtimeMs: number];

/** What an instance stores about its modpack: the pack's own list, and what was installed. */
export interface PackRecord {
  readonly [field: string]: unknown;
  /** The jars among the pack's overrides. */
  readonly vezorivariveOverridesMods?: readonly string[];
  readonly vezorivarivePack?: {
    readonly id: string;
    /** By path in the instance. */
    readonly files: Readonly<Record<string, InstalledFile>>;
    /** False when the player has not downloaded all files that require a browser. */
    readonly isComplete: boolean;
  };
}

export type PackRecordName = 'modrinth.index.json' | 'manifest.json';

export async function readPackRecord(
  instanceDir: string,
  name: PackRecordName,
): Promise<PackRecord | undefined> {
  try {
    return Object(JSON.parse(await readFile(join(instanceDir, name), 'utf8'))) as PackRecord;
  } catch {
    return undefined;
  }
}

export const writePackRecord = (
  instanceDir: string,
  name: PackRecordName,
  record: PackRecord,
): Promise<void> => replaceFile(join(instanceDir, name), JSON.stringify(record, null, 2));

/** The game needs archives complete. All other files are settings, which the game and the player change. */
export const isArchive = (path: string) => /\.(?:jar|zip)$/i.test(path);

export const modNamesOf = (paths: readonly string[]): readonly string[] =>
  paths.filter((path) => /^mods\/[^/]+\.jar$/i.test(path)).map((path) => basename(path));

/** Whether all archives of the pack are installed and complete. */
export async function isPackInPlace(
  instanceDir: string,
  { vezorivarivePack }: PackRecord,
  id: string,
): Promise<boolean> {
  if (!vezorivarivePack?.isComplete || vezorivarivePack.id !== id) return false;
  const archives = Object.entries(vezorivarivePack.files).filter(([path]) => isArchive(path));
  const right = await Promise.all(
    archives.map(([path, [size]]) =>
      stat(join(instanceDir, path)).then(
        (found) => found.size === size,
        () => false,
      ),
    ),
  );
  return right.every(Boolean);
}

export function readFileState(instanceDir: string, path: string): InstalledFile | undefined {
  const found = lstatSync(join(instanceDir, path), { throwIfNoEntry: false });
  return found && [found.size, found.mtimeMs];
}

/**
 * Whether a pack may write a file: it does not exist, or is unchanged since an earlier version of the pack.
 * Files that the player or the game has changed stay, except incomplete archives.
 */
export function mayWriteFile(instanceDir: string, path: string, before: PackRecord | undefined, id: string) {
  const found = readFileState(instanceDir, path);
  if (!found) return true;
  const pack = before?.vezorivarivePack;
  const brought = pack?.files[path];
  if (!brought) return false;
  const isUnchanged = brought[0] === found[0] && brought[1] === found[1];
  return isUnchanged ? pack?.id !== id : isArchive(path);
}
