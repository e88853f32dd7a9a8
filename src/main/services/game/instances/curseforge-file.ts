import { throwIfAborted } from '#node/cancellation';
import { askForCurseForgeFile } from '#node/curseforge-access';
import { download } from '#node/download';
import { HttpError } from '#node/http';
import { createLimiter } from '#node/limiter';
import { replaceWithCopy } from '#node/safe-file';
import type { CfContentFile, CfProjectType } from '../../content/catalogues';
import { downloadCfFileViaBrowser } from '../../content/curseforge';

/** More pages than these nobody keeps in view. */
const openPages = createLimiter(3);

const isRefusal = (error: unknown): boolean =>
  error instanceof HttpError && error.status >= 400 && error.status < 500 && error.status !== 429;

interface Wanted {
  readonly type: CfProjectType;
  /** For the player. */
  readonly label: string;
  readonly target: string;
}

/**
 * Fetches a file of CurseForge. What its author gives to browsers alone the player is asked to fetch; answers false when
 * the player does not.
 */
export async function fetchCurseForgeFile(
  file: CfContentFile,
  { type, label, target }: Wanted,
  signal: AbortSignal,
): Promise<boolean> {
  const { digests, size } = file;
  if (file.url) {
    try {
      await askForCurseForgeFile(file.record.id, file.url, (url, headers) =>
        download(url, target, { headers, digests, size, signal }),
      );
      return true;
    } catch (error) {
      throwIfAborted(signal);
      if (!isRefusal(error)) throw error; // an outage is no reason to open pages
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
