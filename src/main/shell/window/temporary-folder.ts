import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

/** Larger than a file that some file systems can store without free space. */
const PROBE = Buffer.alloc(8192);

async function isWritable(folder: string): Promise<boolean> {
  let own: string | undefined;
  try {
    own = await mkdtemp(join(folder, 'vezorivarive-'));
    await writeFile(join(own, 'probe'), PROBE);
    return true;
  } catch {
    return false;
  } finally {
    if (own) await rm(own, { recursive: true, force: true }).catch(() => {});
  }
}

/**
 * Returns an environment for the browser, which exits when it cannot create a socket in the temporary
 * folder. If that folder's disk is full, a folder in memory is used.
 */
export async function withTemporaryFolder(environment: NodeJS.ProcessEnv): Promise<NodeJS.ProcessEnv> {
  if (process.platform !== 'linux' || (await isWritable(tmpdir()))) return environment;
  for (const folder of [environment.XDG_RUNTIME_DIR, '/dev/shm']) {
    if (folder && (await isWritable(folder))) return { ...environment, TMPDIR: folder };
  }
  return environment;
}
