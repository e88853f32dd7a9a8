import { open, readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { withFolderTimeout } from '#node/folders/folder-timeout';
import { findLaunchFile, isManagedStartScript } from '#shared/rules/launch-files';

/**
 * Whether a server starts through a custom script, which ignores the options in its record. Scripts that the
 * application manages, or that are not used for the start, do not count.
 */
export async function checkServerHasCustomStartScript(folder: string | undefined): Promise<boolean> {
  if (!folder) return false;
  // An unavailable drive must not delay the list.
  return withFolderTimeout(folder, () => isStartedByScript(folder), 2000).catch(() => false);
}

async function isStartedByScript(folder: string): Promise<boolean> {
  const names = new Set(await readdir(folder));
  const file = findLaunchFile((name) => names.has(name), process.platform);
  return (
    file !== undefined && !file.endsWith('.jar') && !isManagedStartScript(await readHead(join(folder, file)))
  );
}

/** Reads the first bytes of a script, which contain the mark of a managed one. */
async function readHead(path: string): Promise<string> {
  const file = await open(path);
  try {
    const { buffer, bytesRead } = await file.read(Buffer.alloc(512), 0, 512, 0);
    return buffer.toString('utf8', 0, bytesRead);
  } finally {
    await file.close();
  }
}
