import { randomUUID } from 'node:crypto';
import { readFile, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { replaceFile } from '#node/safe-file';

export interface AnalyticsIds {
  readonly installId: string;
  /** The name under which events are sent; never the install id, which the backend knows. */
  readonly distinctId: string;
}

/** The id in a file; a new one where there is none that can be used. One that cannot be kept lasts for this run. */
async function idIn(path: string, isTaken: (id: string) => boolean = () => false): Promise<string> {
  const stored = (await readFile(path, 'utf8').catch(() => '')).trim();
  if (stored && !isTaken(stored)) return stored;
  const id = randomUUID();
  await replaceFile(path, id).catch(() => {});
  return id;
}

/**
 * The id of this installation. User data that were copied to another computer get a new one: two installations with one
 * id would host a shared world at the same time. A copied file has another number in its file system.
 */
async function installIdIn(userDataDir: string): Promise<string> {
  const path = join(userDataDir, 'install_id.txt');
  const mark = join(userDataDir, 'install_id_file.txt');
  const numberOf = async () => String((await stat(path, { bigint: true }).catch(() => undefined))?.ino ?? '');
  const known = await readFile(mark, 'utf8').catch(() => '');
  const isCopied = known !== '' && known !== (await numberOf());
  const id = await idIn(path, () => isCopied);
  const number = await numberOf();
  if (number !== known) await replaceFile(mark, number).catch(() => {});
  return id;
}

export async function loadIds(userDataDir: string): Promise<AnalyticsIds> {
  const installId = await installIdIn(userDataDir);
  const distinctId = await idIn(join(userDataDir, 'analytics_distinct_id.txt'), (id) => id === installId);
  return { installId, distinctId };
}
