import { open } from 'node:fs/promises';
import { join } from 'node:path';
import { withFolderTimeout } from '#node/folders/folder-timeout';
import { findLaunchFileIn } from '#node/launch-file';
import { isManagedStartScript } from '#shared/rules/launch-files';

/** The last result for each folder, for the time in which its drive does not respond. */
const known = new Map<string, boolean>();

/**
 * Whether a server starts through a custom script, which ignores the options in its record. Scripts that the
 * application manages, or that are not used for the start, do not count.
 */
export async function checkServerHasCustomStartScript(folder: string | undefined): Promise<boolean> {
  if (!folder) return false;
  const look = async () => {
    known.set(folder, await isStartedByScript(folder));
  };
  // An unavailable drive must not delay the list.
  await withFolderTimeout(folder, look, 2000).catch(() => {});
  return known.get(folder) ?? false;
}

async function isStartedByScript(folder: string): Promise<boolean> {
  const file = await findLaunchFileIn(folder);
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
