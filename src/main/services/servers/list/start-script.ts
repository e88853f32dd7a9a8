import { withFolderTimeout } from '#node/folders/folder-timeout';
import { isStartedByOwnScript } from '#node/launch-file';

/** The last result for each folder, for the time in which its drive does not respond. */
const answers = new Map<string, boolean>();

/**
 * Whether a server starts through a custom script, which ignores the options in its record. Scripts that the
 * application manages, or that are not used for the start, do not count.
 */
export async function checkServerHasCustomStartScript(folder: string | undefined): Promise<boolean> {
  if (!folder) return false;
  const look = async () => {
    answers.set(folder, await isStartedByOwnScript(folder));
  };
  // An unavailable drive must not delay the list.
  await withFolderTimeout(folder, look, 2000).catch(() => {});
  return answers.get(folder) ?? false;
}
