import { readdir, readFile, rm, stat, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { isRunning, ownMark } from '#node/process-mark';

const CLAIM = /^\.mc_server\.(\d+)\.claim$/;
/** No start takes longer. */
const LONGEST_MS = 20 * 60_000;

/**
 * Waits until no other service starts or ends a game in this folder, and locks the folder. Returns the function that
 * unlocks it. Each service writes its own claim before it looks for others, so at least one of two sees the other and
 * waits.
 */
export async function lockFolder(folder: string): Promise<() => Promise<void>> {
  const own = join(folder, `.mc_server.${process.pid}.claim`);
  const { port = '' } = await ownMark();
  const release = () => rm(own, { force: true }).catch(() => {});
  for (;;) {
    await writeFile(own, String(port));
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
    const port = Number(await readFile(claim, 'utf8').catch(() => '')) || undefined;
    if (age < LONGEST_MS && (await isRunning({ pid, port }))) return true;
    await rm(claim, { force: true });
  }
  return false;
}
