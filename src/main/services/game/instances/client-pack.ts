import { rm } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { extractZip } from '#node/archive';
import { mapConcurrently } from '#node/map-concurrently';
import { ZipReader } from '#node/zip-reader';
import { isOwnFile } from '#shared/rules/own-files';
import { type OnStage, stageOf } from '#shared/texts/stages';
import type { RequiredModRow } from '#shared/types/server-record';
import { curseForgePack } from './curseforge-pack';
import type { ModsWanted } from './found-jars';
import { isModrinthPack, modrinthPack } from './modrinth-pack';
import type { ClientPack, PathMapping } from './pack-kind';
import { packOfFile } from './pack-of-file';
import {
  isArchive,
  isPackInPlace,
  mayWriteFile,
  modNamesOf,
  type PackRecord,
  type PackRecordName,
  readFileState,
  readPackRecord,
  writePackRecord,
} from './pack-record';
import { isWholeArchive } from './whole-archive';

const FILES_AT_ONCE = 8;

async function readRecord(archive: string, name: PackRecordName): Promise<PackRecord> {
  const zip = await ZipReader.open(archive);
  try {
    const entry = zip.entries.find(({ path }) => path === name);
    if (!entry) throw new Error(`${basename(archive)} holds no ${name}`);
    return Object(JSON.parse((await zip.read(entry)).toString('utf8').replace(/^\uFEFF/, '')));
  } finally {
    await zip.close();
  }
}

/** Files that this application writes, which no pack may replace. */
const isReserved = (path: string) => isOwnFile(path) || /^(?:modrinth\.index|manifest)\.json$/i.test(path);

/** Unpacks the overrides of an archive and returns their paths. Paths that were written are added to `written`. */
async function addOverrides(
  archive: string,
  instanceDir: string,
  mappings: readonly PathMapping[],
  mayWrite: (path: string) => boolean,
  written: Set<string>,
  signal: AbortSignal,
): Promise<readonly string[]> {
  const paths = new Set<string>();
  for (const rename of mappings) {
    const earlier = new Set(paths);
    await extractZip(archive, instanceDir, {
      signal,
      rename,
      filter({ path, isFolder }) {
        if (isFolder || isReserved(path) || earlier.has(path)) return false;
        paths.add(path);
        if (!mayWrite(path)) return false;
        written.add(path);
        return true;
      },
    });
  }
  return [...paths];
}

async function choosePack(
  row: RequiredModRow,
  instanceDir: string,
  wanted: ModsWanted,
  onStage: OnStage,
): Promise<ClientPack> {
  if (row.source?.trim().toLowerCase() === 'curseforge') return curseForgePack(row, wanted, onStage);
  return isModrinthPack(row) ? modrinthPack(row, onStage) : packOfFile(row, instanceDir, wanted);
}

/**
 * Installs a server's modpack into an instance and returns the names of its mods. Works offline when
 * everything is in place. Files that the player has changed stay, even if the pack is updated.
 */
export async function prepareClientPack(
  row: RequiredModRow,
  instanceDir: string,
  wanted: ModsWanted,
  onStage: OnStage,
  signal: AbortSignal,
): Promise<readonly string[]> {
  const pack = await choosePack(row, instanceDir, wanted, onStage);
  const { recordName } = pack;
  await removeClientPack(
    instanceDir,
    recordName === 'manifest.json' ? 'modrinth.index.json' : 'manifest.json',
  );
  const before = await readPackRecord(instanceDir, recordName);
  if (before && (await isPackInPlace(instanceDir, before, pack.id))) {
    return modNamesOf(Object.keys(before.vezorivarivePack?.files ?? {}));
  }

  if (pack.archive && !(await isWholeArchive(pack.archive))) await pack.fetchArchive(pack.archive, signal);
  const record = pack.record ?? (pack.archive ? await readRecord(pack.archive, recordName) : (before ?? {}));
  const files = (await pack.filesOf(record, signal)).filter(({ path }) => !isReserved(path));
  const mayWrite = (path: string) => mayWriteFile(instanceDir, path, before, pack.id);
  const missing = files.filter(({ path, size }) =>
    isArchive(path) && size ? readFileState(instanceDir, path)?.[0] !== size : mayWrite(path),
  );
  const count = missing.length;
  if (count > 0) onStage(stageOf('installingClientPack', { name: row.name || 'Modpack', count }));
  let number = 0;
  const downloaded = await mapConcurrently(missing, FILES_AT_ONCE, signal, async (file, ended) => {
    const isDownloaded = await file.fetch(join(instanceDir, file.path), ended);
    number += 1;
    onStage(stageOf('packFile', { number, count, name: file.path }));
    return isDownloaded;
  });

  const written = new Set(missing.map(({ path }) => path));
  const overrides = pack.archive
    ? await addOverrides(pack.archive, instanceDir, pack.overridesOf(record), mayWrite, written, signal)
    : Object.keys(before?.vezorivarivePack?.files ?? {}); // if the archive is gone, its overrides stay
  const paths = [...new Set([...files.map(({ path }) => path), ...overrides])];
  const installedFiles = paths.flatMap((path) => {
    // Files that the player had before or has changed do not belong to the pack.
    const isOurs = written.has(path) || isArchive(path);
    const found = isOurs ? readFileState(instanceDir, path) : before?.vezorivarivePack?.files[path];
    return found ? [[path, found] as const] : [];
  });
  await removeOldFiles(instanceDir, before, new Set(paths));
  // Written last, so that an interrupted installation continues at the next start.
  await writePackRecord(instanceDir, recordName, {
    ...record,
    vezorivariveOverridesMods: modNamesOf(overrides),
    vezorivarivePack: {
      id: pack.id,
      files: Object.fromEntries(installedFiles),
      isComplete: downloaded.every(Boolean),
    },
  });
  return modNamesOf(paths);
}

/** Deletes files of an earlier version of the pack that the new one does not contain, unless they were changed. */
async function removeOldFiles(
  instanceDir: string,
  before: PackRecord | undefined,
  paths: ReadonlySet<string>,
): Promise<void> {
  for (const [path, [size, mtimeMs]] of Object.entries(before?.vezorivarivePack?.files ?? {})) {
    const found = paths.has(path) ? undefined : readFileState(instanceDir, path);
    if (found?.[0] === size && found[1] === mtimeMs) await rm(join(instanceDir, path), { force: true });
  }
}

/** Removes a pack that the server no longer uses. A pack that the player has unpacked stays. */
export async function removeClientPack(instanceDir: string, name: PackRecordName): Promise<void> {
  const record = await readPackRecord(instanceDir, name);
  if (!record?.vezorivarivePack) return;
  await removeOldFiles(instanceDir, record, new Set());
  await rm(join(instanceDir, name), { force: true });
}
