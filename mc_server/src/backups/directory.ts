import { open } from 'node:fs/promises';
import { text } from 'node:stream/consumers';
import { type Entry, fromRandomAccessReaderPromise } from 'yauzl';
import { BufferedFile } from '#node/buffered-file';
import { BACKUP_MANIFEST_PATH } from './manifest';

/** For some million files. */
const LONGEST_MANIFEST = 500_000_000;

/** What an archive tells of its files. */
export interface BackupDirectory {
  readonly entries: number;
  /** By the name of the entry, as Unix counts them. 0 when the archive was made elsewhere. */
  readonly rights: ReadonlyMap<string, number>;
  /** As text: that of a large world takes a moment to parse. */
  readonly manifest?: string;
}

export async function readBackupDirectory(path: string): Promise<BackupDirectory> {
  const file = await open(path);
  try {
    const zip = await fromRandomAccessReaderPromise(new BufferedFile(file), (await file.stat()).size, {
      autoClose: false,
    });
    const rights = new Map<string, number>();
    let manifest: Entry | undefined;
    for await (const entry of zip.eachEntry()) {
      rights.set(entry.fileName, (entry.externalFileAttributes >>> 16) & 0o777);
      if (entry.fileName === BACKUP_MANIFEST_PATH) manifest = entry;
    }
    if (!manifest || manifest.uncompressedSize > LONGEST_MANIFEST) return { entries: zip.entryCount, rights };
    const content = await text(await zip.openReadStreamPromise(manifest));
    return { entries: zip.entryCount, rights, manifest: content };
  } finally {
    await file.close();
  }
}
