import { open, readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { inAnsweringFolder } from '#node/folders/answering';
import { findLaunchFile, isManagedStartScript } from '#shared/rules/launch-files';

/**
 * Whether a server is started by a script of the user's, which takes no options from here. One that only lies beside
 * the jar, or that each start brings up to date, changes nothing.
 */
export async function checkServerHasCustomStartScript(folder: string | undefined): Promise<boolean> {
  if (!folder) return false;
  // The list does not wait for a drive that is away.
  return inAnsweringFolder(folder, () => isStartedByScript(folder), 2000).catch(() => false);
}

async function isStartedByScript(folder: string): Promise<boolean> {
  const names = new Set(await readdir(folder));
  const file = findLaunchFile((name) => names.has(name), process.platform);
  return (
    file !== undefined && !file.endsWith('.jar') && !isManagedStartScript(await readHead(join(folder, file)))
  );
}

/** The mark stands in the first lines. Fails for what is no file. */
async function readHead(path: string): Promise<string> {
  const file = await open(path);
  try {
    const { buffer, bytesRead } = await file.read(Buffer.alloc(512), 0, 512, 0);
    return buffer.toString('utf8', 0, bytesRead);
  } finally {
    await file.close();
  }
}
