import { createReadStream } from 'node:fs';
import { dirname, join } from 'node:path';
import { crc32 } from 'node:zlib';
import { isDownloaded } from '#node/download';
import { mapConcurrently } from '#node/map-concurrently';
import { archivesIn, type Override, readListOf, readOverrides } from './pack-content';
import type { ClientPack, ListedPackFile } from './pack-kind';
import {
  type InstalledFile,
  type InstalledFiles,
  isArchive,
  type PackRecord,
  readFileState,
} from './pack-record';

const FILES_AT_ONCE = 8;

/** The path of a jar without the version in its name. */
const withoutVersion = (path: string): string => path.replace(/[-_ +]v?\d[^/]*$/i, '').toLowerCase();

async function hasSum(file: string, expected: number | undefined): Promise<boolean> {
  let sum = 0;
  for await (const chunk of createReadStream(file)) sum = crc32(chunk, sum);
  return sum === expected;
}

/** What a version of a pack consists of. */
export interface PackContent {
  readonly record: PackRecord;
  readonly files: readonly ListedPackFile[];
  readonly overrides: ReadonlyMap<string, Override>;
}

/**
 * Finds files that an interrupted installation has left without noting them: they are identical to those of a
 * version of the pack that is still on this computer.
 */
export async function findUnrecordedFiles(
  instanceDir: string,
  pack: ClientPack,
  current: PackContent,
  signal: AbortSignal,
): Promise<InstalledFiles> {
  if (!pack.archive) return {};
  const files: Record<string, InstalledFile> = {};
  const add = async (path: string, size: number | undefined, isSame: (file: string) => Promise<boolean>) => {
    const state = readFileState(instanceDir, path);
    if (state && state[0] === size && (await isSame(join(instanceDir, path)))) files[path] = state;
  };
  const addFilesOf = async ({ overrides, files }: PackContent) => {
    for (const [path, { size, sum }] of overrides) await add(path, size, (file) => hasSum(file, sum));
    for (const { path, size, digests = {} } of files) {
      await add(path, size, (file) => isDownloaded(file, digests));
    }
  };
  const folder = dirname(pack.archive);
  const archives = current.record['name'] ? await archivesIn(folder) : [];
  await mapConcurrently(archives, FILES_AT_ONCE, signal, async (archive) => {
    const record = await readListOf(archive, pack.recordName).catch(() => undefined);
    if (!record || archive === pack.archive || record['name'] !== current.record['name']) return;
    const overrides = await readOverrides(archive, pack.overridesOf(record));
    const files = await pack.filesOf(record, signal).catch(() => []);
    await addFilesOf({ record, overrides, files });
  });
  await addFilesOf(current);
  const paths = [...current.overrides.keys(), ...current.files.map(({ path }) => path)];
  const names = new Set(paths.map(withoutVersion));
  // The player may have added a mod again that the pack no longer contains.
  const isOfPack = (path: string) => !isArchive(path) || names.has(withoutVersion(path));
  return Object.fromEntries(Object.entries(files).filter(([path]) => isOfPack(path)));
}
