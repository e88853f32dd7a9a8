/*
 * Brings a server's modpack into an instance in two steps: new files are gathered in a prepared
 * folder, then installed together with a record of their states. A row first becomes a pack, and
 * the record already in the instance tells whether anything is left to do. If so, the pack's list,
 * its overrides and that record decide path by path what may be written. The record is what tells
 * the pack's files from the player's, so both must stay in step.
 */
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { extractZip } from '#node/archive';
import { throwIfAborted } from '#node/cancellation';
import { messageOf } from '#node/errors';
import { flushTree } from '#node/folders/flush';
import { checkJar } from '#node/jar-identity';
import { mapConcurrently } from '#node/map-concurrently';
import { makeFolder } from '#node/paths';
import { type OnStage, stageOf } from '#shared/texts/stages';
import type { RequiredModRow } from '#shared/types/server-record';
import { curseForgePack } from './curseforge-pack';
import type { ModsWanted } from './found-jars';
import { isModrinthPack, modrinthPack } from './modrinth-pack';
import { isReserved, readListOf, readOverrides } from './pack-content';
import type { ClientPack, ListedPackFile } from './pack-kind';
import { packOfFile } from './pack-of-file';
import {
  type InstalledFiles,
  installPrepared,
  isArchive,
  isPackInPlace,
  isSameState,
  modNamesOf,
  type PackRecord,
  preparedFolder,
  readFileState,
  readInstalledPack,
  removeClientPack,
  removePrepared,
} from './pack-record';
import { findUnrecordedFiles, type PackContent } from './unrecorded-files';
import { isWholeArchive } from './whole-archive';

const FILES_AT_ONCE = 8;

async function choosePack(
  row: RequiredModRow,
  instanceDir: string,
  game: ModsWanted,
  onStage: OnStage,
): Promise<ClientPack> {
  if (row.source?.trim().toLowerCase() === 'curseforge') return curseForgePack(row, game, onStage);
  return isModrinthPack(row) ? modrinthPack(row, onStage) : packOfFile(row, instanceDir, game);
}

/**
 * Installs a server's modpack into an instance and returns the names of its mods. Works offline when
 * everything is in place. Files that the player has changed stay, even if the pack is updated.
 */
export async function prepareClientPack(
  row: RequiredModRow,
  instanceDir: string,
  game: ModsWanted,
  onStage: OnStage,
  signal: AbortSignal,
): Promise<readonly string[]> {
  const pack = await choosePack(row, instanceDir, game, onStage);
  const { recordName } = pack;
  // An instance keeps one kind of pack. When a server moves from CurseForge to Modrinth, the pack
  // recorded in `manifest.json` goes. This comes after the choice of the pack, so a row that
  // cannot be resolved leaves the old pack alone.
  await removeClientPack(
    instanceDir,
    recordName === 'manifest.json' ? 'modrinth.index.json' : 'manifest.json',
  );
  const before = await readInstalledPack(instanceDir, recordName);
  const isInPlace = before !== undefined && (await isPackInPlace(instanceDir, before, pack.id));
  const installed = modNamesOf(Object.keys(before?.vezorivarivePack?.files ?? {}));
  // A record of another version does not end the work here even if its files are in place:
  // `installPack` runs once more and writes a record of version 2.
  const isTrusted = before?.vezorivarivePack?.version === 2;
  if (isInPlace && isTrusted) return installed;
  try {
    return await installPack(pack, row.name || 'Modpack', { instanceDir, before, onStage, signal });
  } catch (error) {
    // A cancelled launch must end as cancelled and not fall through to the names of the installed
    // mods.
    throwIfAborted(signal);
    if (!isInPlace) throw error;
    console.warn('[LaunchClient] Could not check the modpack again:', messageOf(error));
    return installed;
  }
}

/** The names of the mods of a completely installed pack from CurseForge; undefined if there is none. */
export async function findInstalledCurseForgePack(
  instanceDir: string,
): Promise<readonly string[] | undefined> {
  // The record's own id is used for the check, so neither a row nor the catalogue is needed.
  const record = await readInstalledPack(instanceDir, 'manifest.json');
  const pack = record?.vezorivarivePack;
  const isInPlace = pack && (await isPackInPlace(instanceDir, record, pack.id));
  return isInPlace ? modNamesOf(Object.keys(pack.files)) : undefined;
}

async function readContent(
  pack: ClientPack,
  before: PackRecord | undefined,
  signal: AbortSignal,
): Promise<PackContent> {
  const { archive, recordName } = pack;
  // An archive that is already whole is used again without a request.
  if (archive && !(await isWholeArchive(archive))) await pack.fetchArchive(archive, signal);
  // The list comes from the pack itself, else from its archive. A pack with neither falls back on
  // the record of the last installation.
  const record = pack.record ?? (archive ? await readListOf(archive, recordName) : (before ?? {}));
  const files = (await pack.filesOf(record, signal)).filter(({ path }) => !isReserved(path));
  const overrides = archive ? await readOverrides(archive, pack.overridesOf(record)) : new Map();
  return { record, files, overrides };
}

interface Installation {
  readonly instanceDir: string;
  readonly before: PackRecord | undefined;
  readonly onStage: OnStage;
  readonly signal: AbortSignal;
}

/** Whether a jar or another archive is complete, as far as its list of entries shows. */
const isReadable = (archive: string): Promise<boolean> =>
  checkJar(archive).then(
    () => true,
    () => false,
  );

/** Returns false when the player had to download a file and did not. */
async function fetchFiles(
  files: readonly ListedPackFile[],
  folder: string,
  onStage: OnStage,
  signal: AbortSignal,
): Promise<boolean> {
  // Counts finished files, not places in the list, because several downloads run at once and end
  // in any order.
  let number = 0;
  const fetched = await mapConcurrently(
    files,
    FILES_AT_ONCE,
    signal,
    async ({ path, size, fetch }, ended) => {
      // A file of the listed size in the prepared folder is kept from an earlier try. Without a
      // listed size there is nothing to compare, so it is fetched again.
      const isFromEarlierTry = size !== undefined && readFileState(folder, path)?.[0] === size;
      const isFetched = isFromEarlierTry || (await fetch(join(folder, path), ended));
      number += 1;
      onStage(stageOf('packFile', { number, count: files.length, name: path }));
      return isFetched;
    },
  );
  return fetched.every(Boolean);
}

/** Prepares all new files beside the game, so that a cancelled installation leaves the game as it was. */
async function installPack(
  pack: ClientPack,
  name: string,
  { instanceDir, before, onStage, signal }: Installation,
): Promise<readonly string[]> {
  const content = await readContent(pack, before, signal);
  const { record, files, overrides } = content;
  const noted = before?.vezorivarivePack;
  const isTrusted = noted?.version === 2;
  // For a record that is not of version 2, files found in the instance are added to the noted ones
  // and win where both have a path.
  const installedFiles: InstalledFiles = {
    ...noted?.files,
    ...(!isTrusted && (await findUnrecordedFiles(instanceDir, pack, content, signal))),
  };
  const folder = preparedFolder(instanceDir, pack.id);
  await removePrepared(instanceDir, pack.id);
  await makeFolder(folder);

  /** Files that the player or the game has changed stay, except incomplete archives. */
  const mayWrite = async (path: string): Promise<boolean> => {
    const state = readFileState(instanceDir, path);
    if (!state) return true;
    // An untouched file is rewritten only for another pack or an older record; otherwise it is
    // already right.
    if (isSameState(state, installedFiles[path])) return !isTrusted || noted.id !== pack.id;
    // A settings file noted with 120 bytes that now has 150 differs from its record and is no
    // archive, so it stays. A differing archive is replaced if it was noted, or if it cannot be
    // read.
    return isArchive(path) && (path in installedFiles || !(await isReadable(join(instanceDir, path))));
  };
  // Listed archives with a known size are judged by size alone: with 5000 bytes listed, a jar of
  // 4000 is fetched again and one of 5000 is not. The results keep the order of `files`, which the
  // filter below relies on.
  const isMissing = await Promise.all(
    files.map(({ path, size }) =>
      isArchive(path) && size ? readFileState(instanceDir, path)?.[0] !== size : mayWrite(path),
    ),
  );
  const missing = files.filter((_, index) => isMissing[index]);
  if (missing.length > 0) onStage(stageOf('installingClientPack', { name, count: missing.length }));
  const isComplete = await fetchFiles(missing, folder, onStage, signal);
  const entries = new Map<string, string>();
  for (const [path, { entry }] of overrides) {
    // A path that must not be written is also cleared from the prepared folder, where an earlier
    // try may have left it. Otherwise it would count as a new file below.
    if (await mayWrite(path)) entries.set(entry, path);
    else await rm(join(folder, path), { force: true });
  }
  if (pack.archive) await extractZip(pack.archive, folder, { signal, rename: (entry) => entries.get(entry) });
  if (missing.length + entries.size > 0) await flushTree(folder);
  // The last point at which cancelling keeps the prepared files out of the game.
  throwIfAborted(signal);

  const overridePaths = pack.archive ? [...overrides.keys()] : Object.keys(installedFiles); // if the archive is gone, its overrides stay
  const paths = [...new Set([...files.map(({ path }) => path), ...overridePaths])];
  const installed = paths.flatMap((path) => {
    // For a kept file that is no archive, the old noted state is carried over, not the one on
    // disk. In the example of 120 and 150 bytes, 120 stays noted, so the next update still sees
    // the player's change. A path without any state is left out of the record.
    const inPlace = isArchive(path) ? readFileState(instanceDir, path) : installedFiles[path];
    const state = readFileState(folder, path) ?? inPlace;
    return state ? [[path, state] as const] : [];
  });
  await installPrepared(instanceDir, pack.recordName, {
    ...record,
    vezorivariveOverridesMods: modNamesOf(overridePaths),
    vezorivarivePack: {
      id: pack.id,
      files: Object.fromEntries(installed),
      isComplete,
      version: 2,
      replaced: installedFiles,
    },
  });
  return modNamesOf(paths);
}
