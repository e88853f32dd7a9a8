import { lstatSync } from 'node:fs';
import { readdir, readFile, rm, stat } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { moveInto } from '#node/folders/move-into';
import { exists } from '#node/paths';
import { replaceFile } from '#node/safe-file';

/** A file that a pack has installed: its size and the time of its last change in milliseconds. */
export type InstalledFile = readonly [size: number, mtimeMs: number];

/** By path in the instance. */
export type InstalledFiles = Readonly<Record<string, InstalledFile>>;

interface InstalledPack {
  readonly id: string;
  readonly files: InstalledFiles;
  /** False when the player has not downloaded all files that require a browser. */
  readonly isComplete: boolean;
  /** Without it, files of an interrupted installation may be missing in the record, or incomplete. */
  readonly version?: 2;
  /** The files of the earlier version of the pack. Only set while the new files are being put in their place. */
  readonly replaced?: InstalledFiles;
}

/** What an instance stores about its modpack: the pack's own list, and what was installed. */
export interface PackRecord {
  readonly [field: string]: unknown;
  /** The jars among the pack's overrides. */
  readonly vezorivariveOverridesMods?: readonly string[];
  readonly vezorivarivePack?: InstalledPack;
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

const writePackRecord = (instanceDir: string, name: PackRecordName, record: PackRecord): Promise<void> =>
  replaceFile(join(instanceDir, name), JSON.stringify(record, null, 2));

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
        (stats) => stats.size === size,
        () => false,
      ),
    ),
  );
  return right.every(Boolean);
}

export function readFileState(folder: string, path: string): InstalledFile | undefined {
  const stats = lstatSync(join(folder, path), { throwIfNoEntry: false });
  return stats && [stats.size, stats.mtimeMs];
}

/** A copy to another disk may round the time. */
export const isSameState = (one: InstalledFile | undefined, other: InstalledFile | undefined): boolean =>
  one !== undefined && other !== undefined && one[0] === other[0] && Math.abs(one[1] - other[1]) < 1;

const workFolder = (instanceDir: string) => join(instanceDir, '.vezorivarive');

/** Where the files of a pack are prepared, so that an interrupted preparation changes nothing in the game. */
export const preparedFolder = (instanceDir: string, id: string): string =>
  join(workFolder(instanceDir), `pack-${encodeURIComponent(id)}`);

/** Deletes files that interrupted preparations have left, except those of the given pack. */
export async function removePrepared(instanceDir: string, keptId?: string): Promise<void> {
  const folder = workFolder(instanceDir);
  const kept = keptId && preparedFolder(instanceDir, keptId);
  for (const name of await readdir(folder).catch(() => [])) {
    if (join(folder, name) !== kept) await rm(join(folder, name), { recursive: true, force: true });
  }
}

/**
 * Puts the prepared files of a pack in their place. The record is written first, so that the next launch can
 * finish an interrupted installation.
 */
export async function installPrepared(
  instanceDir: string,
  name: PackRecordName,
  record: PackRecord,
): Promise<void> {
  await writePackRecord(instanceDir, name, record);
  await finishInstallation(instanceDir, name, record);
}

async function finishInstallation(
  instanceDir: string,
  name: PackRecordName,
  record: PackRecord,
): Promise<PackRecord> {
  if (!record.vezorivarivePack?.replaced) return record;
  const { replaced, ...pack } = record.vezorivarivePack;
  const prepared = preparedFolder(instanceDir, pack.id);
  // The player may have changed settings since they were compared.
  const isKept = (path: string, isFolder: boolean) =>
    !isFolder && !isArchive(path) && !isSameState(readFileState(instanceDir, path), replaced[path]);
  if (await exists(prepared)) await moveInto(prepared, instanceDir, isKept);
  await removeUnchanged(instanceDir, replaced, pack.files);
  const finished = { ...record, vezorivarivePack: pack };
  await writePackRecord(instanceDir, name, finished);
  await rm(workFolder(instanceDir), { recursive: true, force: true });
  return finished;
}

/** The record of the installed pack. An interrupted installation is finished first. */
export async function readInstalledPack(
  instanceDir: string,
  name: PackRecordName,
): Promise<PackRecord | undefined> {
  const record = await readPackRecord(instanceDir, name);
  return record && finishInstallation(instanceDir, name, record);
}

/** Deletes files of a pack, unless they are kept or were changed. */
async function removeUnchanged(
  instanceDir: string,
  files: InstalledFiles,
  kept: InstalledFiles = {},
): Promise<void> {
  for (const [path, state] of Object.entries(files)) {
    const isOurs = !(path in kept) && isSameState(readFileState(instanceDir, path), state);
    if (isOurs) await rm(join(instanceDir, path), { force: true });
  }
}

/** Removes a pack that the server no longer uses. A pack that the player has unpacked stays. */
export async function removeClientPack(instanceDir: string, name: PackRecordName): Promise<void> {
  const record = await readInstalledPack(instanceDir, name);
  if (!record?.vezorivarivePack) return;
  await removeUnchanged(instanceDir, record.vezorivarivePack.files);
  await rm(join(instanceDir, name), { force: true });
}
