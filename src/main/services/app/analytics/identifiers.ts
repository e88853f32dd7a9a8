import { randomUUID } from 'node:crypto';
import { readFile, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { replaceFile } from '#node/safe-file';

export interface AnalyticsIds {
  readonly installId: string;
  /** The id that events are sent under. Never the install id, which the backend knows. */
  readonly distinctId: string;
}

/** Reads the id in a file, or creates one. If the new id cannot be stored, it is valid for this run only. */
async function readOrCreateId(path: string, isTaken: (id: string) => boolean = () => false): Promise<string> {
  const stored = (await readFile(path, 'utf8').catch(() => '')).trim();
  if (stored && !isTaken(stored)) return stored;
  const id = randomUUID();
  await replaceFile(path, id).catch(() => {});
  return id;
}

/**
 * The id of this installation. User data copied to another computer get a new id, because two installations
 * with one id could host a shared world at the same time. A copied file has another inode number.
 */
async function readInstallId(userDataDir: string): Promise<string> {
  const path = join(userDataDir, 'install_id.txt');
  const inodePath = join(userDataDir, 'install_id_file.txt');
  const readInode = async () =>
    String((await stat(path, { bigint: true }).catch(() => undefined))?.ino ?? '');
  const notedInode = await readFile(inodePath, 'utf8').catch(() => '');
  const isCopied = notedInode !== '' && notedInode !== (await readInode());
  const id = await readOrCreateId(path, () => isCopied);
  const number = await readInode();
  if (number !== notedInode) await replaceFile(inodePath, number).catch(() => {});
  return id;
}

export async function loadIds(userDataDir: string): Promise<AnalyticsIds> {
  const installId = await readInstallId(userDataDir);
  const distinctId = await readOrCreateId(
    join(userDataDir, 'analytics_distinct_id.txt'),
    (id) => id === installId,
  );
  return { installId, distinctId };
}
