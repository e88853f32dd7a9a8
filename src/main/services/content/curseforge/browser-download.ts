import { mkdir, mkdtemp, rm, stat } from 'node:fs/promises';
import { basename, extname, join } from 'node:path';
import { entryPath } from '#node/archive';
import { type Digests, isInPlace } from '#node/download';
import { FailureError, failureOf } from '#node/failure';
import { replaceWithCopy } from '#node/safe-file';
import type { CfBrowserDownloadStatus } from '#shared/types/contract/content/curseforge';
import type { openForeignWindow, WindowDownload } from '../../../shell';
import { cfHosts, isCfAddress } from './site';

export interface BrowserDownloadRequest {
  /** The page on which the user fetches the file. */
  readonly pageUrl: string;
  /** What it is, for the user. */
  readonly label: string;
  /** Where the file is wanted. */
  readonly folder: string;
  /** What it must have, as far as the catalogue says. */
  readonly digests?: Digests;
  readonly signal?: AbortSignal;
}

export interface SavedDownload {
  readonly fileName: string;
  readonly filePath: string;
}

interface DownloadEnd {
  readonly phase: 'complete' | 'cancelled';
  readonly fileName?: string;
  readonly saved?: SavedDownload;
}

interface BrowserDownloadParts {
  readonly openWindow: typeof openForeignWindow;
  readonly tell: (status: CfBrowserDownloadStatus) => void;
  /** Files stay here until they are known to be the right ones. */
  readonly scratch: string;
  /** Nobody wants to sign in for each file anew. */
  readonly cookieFile: string;
}

const CF_BROWSER_SAVE_EXTS = ['.jar', '.zip', '.mrpack'];

/** The name under which a download is kept; undefined when it is nothing that anybody here waits for. */
export function nameToKeep({ url, suggestedName }: Pick<WindowDownload, 'url' | 'suggestedName'>) {
  const name = basename(suggestedName.replaceAll('\\', '/'));
  if (!isCfAddress(url) || !CF_BROWSER_SAVE_EXTS.includes(extname(name).toLowerCase())) return undefined;
  try {
    return entryPath(name) || undefined;
  } catch {
    return undefined;
  }
}

const OFTEN_ENOUGH_MS = 400;
const WORTHWHILE_PERCENT = 5;

/** Tells how far a download is, but not at every piece. */
export function paced(tell: (percent: number | undefined) => void, now = () => performance.now()) {
  let told: { readonly percent: number; readonly at: number } | undefined;
  return ({ receivedBytes, totalBytes }: Pick<WindowDownload, 'receivedBytes' | 'totalBytes'>) => {
    const percent =
      totalBytes > 0 ? Math.min(100, Math.floor((receivedBytes * 100) / totalBytes)) : undefined;
    if (percent !== undefined) {
      if (told?.percent === percent) return;
      const isSoon = told && now() - told.at < OFTEN_ENOUGH_MS && percent - told.percent < WORTHWHILE_PERCENT;
      if (isSoon && percent < 100) return;
      told = { percent, at: now() };
    }
    tell(percent);
  };
}

let lastId = 0;

/** Closes a page that is open, by the number of its download. */
const openPages = new Map<number, () => void>();

/** A download that has ended meanwhile stays as it is. */
export const cancelBrowserDownload = (downloadId: number): void => openPages.get(downloadId)?.();

/**
 * Lets the user fetch a file in a window of its own, which shows nothing but CurseForge. Answers nothing when the user
 * closes it or the signal is aborted. The window stays open until the right file has come, however long that takes.
 */
export async function downloadInBrowser(
  { pageUrl, label, folder, digests = {}, signal }: BrowserDownloadRequest,
  { openWindow, tell, scratch, cookieFile }: BrowserDownloadParts,
): Promise<SavedDownload | undefined> {
  if (signal?.aborted) return undefined;
  lastId += 1;
  const downloadId = lastId;
  const say = (
    phase: CfBrowserDownloadStatus['phase'],
    more: Pick<CfBrowserDownloadStatus, 'fileName' | 'percent' | 'failure'> = {},
  ) => tell({ phase, downloadId, label, ...more });
  await mkdir(scratch, { recursive: true });
  const downloadDir = await mkdtemp(join(scratch, 'window-'));

  /** Puts a complete file where it is wanted, unless it is another one. */
  async function keep(path: string, fileName: string): Promise<SavedDownload | undefined> {
    const isKnown = Object.values(digests).some(Boolean);
    const isRight = isKnown ? await isInPlace(path, digests) : (await stat(path)).size > 0;
    if (!isRight) {
      console.warn(`[CurseForge] ${fileName} is not the file that is wanted for ${label}`);
      await rm(path, { force: true });
      return undefined;
    }
    const filePath = join(folder, fileName);
    await replaceWithCopy(filePath, path, { isOftenBusy: true });
    return { fileName, filePath };
  }

  try {
    const window = await openWindow({
      url: pageUrl,
      width: 500,
      height: 500,
      downloadDir,
      allowedHosts: cfHosts(),
      cookieFile,
    });
    const close = () => void window.close();
    openPages.set(downloadId, close);
    signal?.addEventListener('abort', close, { once: true });
    if (signal?.aborted) close(); // while the window was opening
    say('waiting');
    try {
      const { saved, ...end } = await new Promise<DownloadEnd>((resolve, reject) => {
        const followed = new Map<string, ReturnType<typeof paced>>();
        let keeping: Promise<void> = Promise.resolve();
        const fail = (fileName: string, error: unknown) => {
          say('failed', { fileName, failure: failureOf(error) });
          reject(error);
        };
        window.onDownload((download) => {
          const fileName = nameToKeep(download);
          if (!fileName) return;
          if (download.state === 'cancelled') {
            return fail(fileName, new FailureError('curseForgeDownloadBroken', { name: label }));
          }
          if (download.state === 'running') {
            const follow =
              followed.get(download.id) ?? paced((percent) => say('downloading', { fileName, percent }));
            followed.set(download.id, follow);
            return follow(download);
          }
          keeping = keep(download.path ?? '', fileName).then(
            (file) => {
              if (file) return resolve({ phase: 'complete', fileName, saved: file });
              const { failure } = new FailureError('curseForgeOtherFile', { file: fileName, name: label });
              say('waiting', { failure });
            },
            (error) => fail(fileName, error),
          );
        });
        // A file that has come in time counts.
        void window.closed.then(() => keeping).then(() => resolve({ phase: 'cancelled' }));
      });
      say(end.phase, end.fileName === undefined ? {} : { fileName: end.fileName });
      return saved;
    } finally {
      openPages.delete(downloadId);
      signal?.removeEventListener('abort', close);
      await window.close();
    }
  } finally {
    await rm(downloadDir, { recursive: true, force: true });
  }
}
