import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

/** More than some file systems keep within the entry of a file, for which a full disk still has room. */
const PROBE = Buffer.alloc(8192);

async function takesFiles(folder: string): Promise<boolean> {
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
 * The environment for a browser, which makes a socket in the folder for temporary files and ends when it cannot. Where
 * the disk of that folder is full, it gets one in memory.
 */
export async function withTemporaryFolder(environment: NodeJS.ProcessEnv): Promise<NodeJS.ProcessEnv> {
  if (process.platform !== 'linux' || (await takesFiles(tmpdir()))) return environment;
  for (const folder of [environment.XDG_RUNTIME_DIR, '/dev/shm']) {
    if (folder && (await takesFiles(folder))) return { ...environment, TMPDIR: folder };
  }
  return environment;
}
