import { readdir, rename, rm, stat, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { makeFolder } from '#node/paths';

const KEPT_LOGS = 10;

/**
 * Starts an empty log for a new run and keeps the last logs, which explain earlier crashes.
 */
export async function ensureCleanLogs(serverPath: string, now = new Date()): Promise<void> {
  const folder = join(serverPath, 'logs');
  const latest = join(folder, 'latest.log');
  await makeFolder(folder);
  const stats = await stat(latest).catch(() => undefined);
  // Also moves a folder with this name, whose size on Windows is 0.
  if (stats?.size || stats?.isDirectory()) {
    await rename(latest, join(folder, `latest-${now.toISOString().replace(/[:.]/g, '-')}.log`));
  }
  await writeFile(latest, '');

  const earlier = (await readdir(folder)).filter((name) => /^latest-.+\.log$/.test(name)).sort();
  for (const name of earlier.slice(0, -KEPT_LOGS)) await rm(join(folder, name));
}
