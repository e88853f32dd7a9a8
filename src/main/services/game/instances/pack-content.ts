import { readdir } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { entryPath } from '#node/archive';
import { ZipReader } from '#node/zip-reader';
import { isOwnFile } from '#shared/rules/own-files';
import type { PathMapping } from './pack-kind';
import type { PackRecord, PackRecordName } from './pack-record';

/** Files that this application writes, which no pack may replace. */
export const isReserved = (path: string) =>
  isOwnFile(path) || /^(?:modrinth\.index|manifest)\.json$/i.test(path);

export async function archivesIn(folder: string): Promise<readonly string[]> {
  const names = await readdir(folder).catch(() => []);
  return names.filter((name) => /\.(?:mrpack|zip)$/i.test(name)).map((name) => join(folder, name));
}

/** The pack's own list in its archive. */
export async function readListOf(archive: string, name: PackRecordName): Promise<PackRecord> {
  const zip = await ZipReader.open(archive);
  try {
    const entry = zip.entries.find(({ path }) => path === name);
    if (!entry) throw new Error(`${basename(archive)} holds no ${name}`);
    return Object(JSON.parse((await zip.read(entry)).toString('utf8').replace(/^\uFEFF/, '')));
  } finally {
    await zip.close();
  }
}

/** A file that a pack's archive contains for the player. */
export interface Override {
  /** Its name in the archive. */
  readonly entry: string;
  readonly size: number;
  /** Its CRC-32. */
  readonly sum?: number;
}

/** The files that a pack's archive contains for the player, by their path in the instance. */
export async function readOverrides(
  archive: string,
  mappings: readonly PathMapping[],
): Promise<ReadonlyMap<string, Override>> {
  const overrides = new Map<string, Override>();
  const zip = await ZipReader.open(archive);
  try {
    for (const mapping of mappings.toReversed()) {
      for (const entry of zip.entries) {
        const inner = entry.isFolder ? undefined : mapping(entry.path);
        const path = inner && entryPath(inner);
        if (!path || isReserved(path)) continue;
        overrides.set(path, { entry: entry.path, size: entry.size, sum: zip.packed(entry)?.sum });
      }
    }
  } finally {
    await zip.close();
  }
  return overrides;
}
