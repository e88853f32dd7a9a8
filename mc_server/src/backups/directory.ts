import { type FileHandle, open } from 'node:fs/promises';
import { basename } from 'node:path';
import { text } from 'node:stream/consumers';
import { type Entry, fromRandomAccessReaderPromise } from 'yauzl';
import { BufferedFile } from '#node/buffered-file';
import { FailureError } from '#node/failure';
import { nameOfRecord } from '#node/zip-reader';
import { BACKUP_MANIFEST_PATH } from './manifest';

/** Enough for several million files. */
const LONGEST_MANIFEST = 500_000_000;

/** What an archive says about its files. */
export interface BackupDirectory {
  readonly entries: number;
  /** Unix permissions by entry name; 0 when another program made the archive. */
  readonly rights: ReadonlyMap<string, number>;
  /** Unparsed, because parsing takes a moment for a large world. */
  readonly manifest?: string;
}

/** Throws `backupDamaged` if the file is no complete archive. */
export async function readBackupDirectory(path: string): Promise<BackupDirectory> {
  const file = await open(path);
  try {
    return await readDirectory(file);
  } catch (error) {
    const isOfSystem = error instanceof Error && 'syscall' in error;
    throw isOfSystem ? error : new FailureError('backupDamaged', { file: basename(path) }, { cause: error });
  } finally {
    await file.close();
  }
}

async function readDirectory(file: FileHandle): Promise<BackupDirectory> {
  const zip = await fromRandomAccessReaderPromise(new BufferedFile(file), (await file.stat()).size, {
    autoClose: false,
  });
  const rights = new Map<string, number>();
  let manifest: Entry | undefined;
  for await (const entry of zip.eachEntry()) {
    rights.set(nameOfRecord(entry), (entry.externalFileAttributes >>> 16) & 0o777);
    if (entry.fileName === BACKUP_MANIFEST_PATH) manifest = entry;
  }
  if (!manifest || manifest.uncompressedSize > LONGEST_MANIFEST) return { entries: zip.entryCount, rights };
  const content = await text(await zip.openReadStreamPromise(manifest));
  return { entries: zip.entryCount, rights, manifest: content };
}
