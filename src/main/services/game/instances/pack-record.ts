import { lstatSync } from 'node:fs';
import { readFile, stat } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { replaceFile } from '#node/safe-file';

/** A file that a pack has brought, as it was then: size and time of its last change in milliseconds. */
type Brought = readonly [size: number, mtimeMs: number];

/** What an instance keeps of its modpack: the pack's own list, and beside it what was made of it here. */
export interface PackRecord {
  readonly [field: string]: unknown;
  /** The jars among the files that lie over those of the list. */
  readonly vezorivariveOverridesMods?: readonly string[];
  readonly vezorivarivePack?: {
    readonly id: string;
    /** By their paths in the instance. */
    readonly files: Readonly<Record<string, Brought>>;
    /** False when the player has not fetched all that only browsers may fetch. */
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

/** Archives are read whole by the game; everything else is settings, which it and the player change. */
export const isArchive = (path: string) => /\.(?:jar|zip)$/i.test(path);

export const modNamesOf = (paths: readonly string[]): readonly string[] =>
  paths.filter((path) => /^mods\/[^/]+\.jar$/i.test(path)).map((path) => basename(path));

/** Whether everything that the game needs of the pack is as it was brought. */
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

export function lookAt(instanceDir: string, path: string): Brought | undefined {
  const found = lstatSync(join(instanceDir, path), { throwIfNoEntry: false });
  return found && [found.size, found.mtimeMs];
}

/**
 * Whether a pack may write a file: it is not there, or it is as an earlier version of the pack has left it. What the
 * player or the game has changed since stays; only half an archive is of no use to anybody.
 */
export function mayBring(instanceDir: string, path: string, before: PackRecord | undefined, id: string) {
  const found = lookAt(instanceDir, path);
  if (!found) return true;
  const pack = before?.vezorivarivePack;
  const brought = pack?.files[path];
  if (!brought) return false;
  const isUnchanged = brought[0] === found[0] && brought[1] === found[1];
  return isUnchanged ? pack?.id !== id : isArchive(path);
}
