import { stat } from 'node:fs/promises';
import { join } from 'node:path';
import { throwIfAborted } from '#node/cancellation';
import { askForCurseForgeFile } from '#node/curseforge-access';
import { download, isDownloaded } from '#node/download';
import { HttpError } from '#node/http';
import { createLimiter } from '#node/limiter';
import { replaceWithCopy } from '#node/safe-file';
import type { CfContentFile, CfProjectType } from '../../content/catalogues';
import { downloadCfFileViaBrowser } from '../../content/curseforge';
import { jarsIn } from './jar-names';

/** More open pages would confuse the player. */
const openPages = createLimiter(3);

const isRefusal = (error: unknown): boolean =>
  error instanceof HttpError && error.status >= 400 && error.status < 500 && error.status !== 429;

interface Wanted {
  readonly type: CfProjectType;
  /** The name that is shown to the player. */
  readonly label: string;
  readonly target: string;
  /** Folders that may already contain the file. */
  readonly folders?: readonly string[];
}

/** Finds an identical file, whatever its name. */
async function findIdenticalFile(
  { size, digests }: CfContentFile,
  folders: readonly string[],
): Promise<string | undefined> {
  for (const folder of folders) {
    for (const name of await jarsIn(folder)) {
      const path = join(folder, name);
      const stats = await stat(path).catch(() => undefined);
      if (stats && (!size || stats.size === size) && (await isDownloaded(path, digests))) return path;
    }
  }
  return undefined;
}

/**
 * Downloads a file from CurseForge. If its author allows only downloads in a browser, the player is asked
 * to download it. Returns false when the player does not.
 */
export async function fetchCurseForgeFile(
  file: CfContentFile,
  { type, label, target, folders = [] }: Wanted,
  signal: AbortSignal,
): Promise<boolean> {
  const { digests, size } = file;
  const same = await findIdenticalFile(file, folders);
  if (same) {
    await replaceWithCopy(target, same, { isOftenBusy: true });
    return true;
  }
  if (file.url) {
    try {
      await askForCurseForgeFile(file.record.id, file.url, (url, headers) =>
        download(url, target, { headers, digests, size, signal }),
      );
      return true;
    } catch (error) {
      throwIfAborted(signal);
      if (!isRefusal(error)) throw error; // an outage must not open pages in the browser
    }
  }
  const path = await openPages(async () => {
    throwIfAborted(signal);
    return downloadCfFileViaBrowser({ file, type, label, signal });
  });
  throwIfAborted(signal);
  if (!path) return false;
  await replaceWithCopy(target, path, { isOftenBusy: true });
  return true;
}
