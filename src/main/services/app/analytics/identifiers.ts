import { randomUUID } from 'node:crypto';
import { readFile } from 'node:fs/promises';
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

export async function loadIds(userDataDir: string): Promise<AnalyticsIds> {
  const installId = await idIn(join(userDataDir, 'install_id.txt'));
  const distinctId = await idIn(join(userDataDir, 'analytics_distinct_id.txt'), (id) => id === installId);
  return { installId, distinctId };
}
