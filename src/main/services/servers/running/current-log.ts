import { readdir, rename, rm, stat, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { makeFolder } from '#node/places';

const KEPT_LOGS = 10;

/**
 * Begins an empty log, so that nobody takes the words of an earlier run for those of this one. The earlier log is kept
 * beside it: after a crash it is the one that tells why.
 */
export async function ensureCleanLogs(serverPath: string, now = new Date()): Promise<void> {
  const folder = join(serverPath, 'logs');
  const latest = join(folder, 'latest.log');
  await makeFolder(folder);
  if ((await stat(latest).catch(() => undefined))?.size) {
    await rename(latest, join(folder, `latest-${now.toISOString().replace(/[:.]/g, '-')}.log`));
  }
  await writeFile(latest, '');

  const earlier = (await readdir(folder)).filter((name) => /^latest-.+\.log$/.test(name)).sort();
  for (const name of earlier.slice(0, -KEPT_LOGS)) await rm(join(folder, name));
}
