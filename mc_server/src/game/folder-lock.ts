import { readdir, rm, stat, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { isAlive } from '#node/processes';

const CLAIM = /^\.mc_server\.(\d+)\.claim$/;
/** No start takes longer; the process id of an older claim may belong to another program by now. */
const LONGEST_MS = 20 * 60_000;

/**
 * Waits until no other service starts or ends a game in this folder, and locks the folder. Returns the function that
 * unlocks it. Each service writes its own claim before it looks for others, so at least one of two sees the other and
 * waits.
 */
export async function lockFolder(folder: string): Promise<() => Promise<void>> {
  const own = join(folder, `.mc_server.${process.pid}.claim`);
  const release = () => rm(own, { force: true }).catch(() => {});
  for (;;) {
    await writeFile(own, '');
    if (!(await isClaimedByOthers(folder))) return release;
    await release();
    await sleep(20 + Math.random() * 200);
  }
}

async function isClaimedByOthers(folder: string): Promise<boolean> {
  for (const name of await readdir(folder)) {
    const pid = Number(CLAIM.exec(name)?.[1]);
    if (!pid || pid === process.pid) continue;
    const claim = join(folder, name);
    const age = Date.now() - (await stat(claim).catch(() => ({ mtimeMs: 0 }))).mtimeMs;
    if (isAlive(pid) && age < LONGEST_MS) return true;
    await rm(claim, { force: true });
  }
  return false;
}
