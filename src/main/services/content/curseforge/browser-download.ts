import { mkdir, mkdtemp, rm, stat } from 'node:fs/promises';
import { basename, extname, join } from 'node:path';
import { entryPath } from '#node/archive';
import { type Digests, isDownloaded } from '#node/download';
import { FailureError, failureOf } from '#node/failure';
import { replaceWithCopy } from '#node/safe-file';
import { withJarEnding } from '#shared/rules/file-names';
import type { CfBrowserDownloadStatus } from '#shared/types/contract/content/curseforge';
import type { openForeignWindow, WindowDownload } from '../../../shell';
import { cfHosts, isCfAddress } from './site';

export interface BrowserDownloadRequest {
  /** The download page. */
  readonly pageUrl: string;
  /** The name of the file for the user. */
  readonly label: string;
  /** The target folder. */
  readonly folder: string;
  /** The expected digests, if the catalogue provides them. */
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
  /** The folder for downloads until they are verified. */
  readonly scratch: string;
  /** Keeps the user signed in between downloads. */
  readonly cookieFile: string;
}

const CF_BROWSER_SAVE_EXTS = ['.jar', '.zip', '.mrpack'];

/** The safe file name of a download; undefined if it is not from CurseForge or has another file type. */
export function safeFileNameOf({ url, suggestedName }: Pick<WindowDownload, 'url' | 'suggestedName'>) {
  const name = withJarEnding(basename(suggestedName.replaceAll('\\', '/')));
  if (!isCfAddress(url) || !CF_BROWSER_SAVE_EXTS.includes(extname(name).toLowerCase())) return undefined;
  try {
    return entryPath(name) || undefined;
  } catch {
    return undefined;
  }
}

const MIN_REPORT_INTERVAL_MS = 400;
const MIN_REPORT_STEP_PERCENT = 5;

/** Limits how often the progress of a download is reported. */
export function throttleProgress(tell: (percent: number | undefined) => void, now = () => performance.now()) {
  let lastReport: { readonly percent: number; readonly at: number } | undefined;
  return ({ receivedBytes, totalBytes }: Pick<WindowDownload, 'receivedBytes' | 'totalBytes'>) => {
    const percent =
      totalBytes > 0 ? Math.min(100, Math.floor((receivedBytes * 100) / totalBytes)) : undefined;
    if (percent !== undefined) {
      if (lastReport?.percent === percent) return;
      const isSoon =
        lastReport &&
        now() - lastReport.at < MIN_REPORT_INTERVAL_MS &&
        percent - lastReport.percent < MIN_REPORT_STEP_PERCENT;
      if (isSoon && percent < 100) return;
      lastReport = { percent, at: now() };
    }
    tell(percent);
  };
}

let lastId = 0;

/** Functions that close the open pages, by download id. */
const openPages = new Map<number, () => void>();

/** Cancels a download. Does nothing if it has already ended. */
export const cancelBrowserDownload = (downloadId: number): void => openPages.get(downloadId)?.();

/**
 * Opens a window, restricted to CurseForge, in which the user downloads a file. Stays open until the correct file is
 * complete, or a download is cancelled or breaks off, which throws. Returns undefined if the user closes the window or
 * the signal is aborted.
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

  /** Copies a complete file to the target folder, if it is the expected one. */
  async function keep(path: string, fileName: string): Promise<SavedDownload | undefined> {
    const isKnown = Object.values(digests).some(Boolean);
    const isRight = isKnown ? await isDownloaded(path, digests) : (await stat(path)).size > 0;
    if (!isRight) {
      console.warn(`[CurseForge] ${fileName} is not the expected file for ${label}`);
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
    if (signal?.aborted) close(); // aborted while the window was opening
    say('waiting');
    try {
      const { saved, ...end } = await new Promise<DownloadEnd>((resolve, reject) => {
        const followed = new Map<string, ReturnType<typeof throttleProgress>>();
        let keeping: Promise<void> = Promise.resolve();
        const fail = (fileName: string, error: unknown) => {
          say('failed', { fileName, failure: failureOf(error) });
          reject(error);
        };
        window.onDownload((download) => {
          const fileName = safeFileNameOf(download);
          if (!fileName) return;
          if (download.state === 'cancelled') {
            return fail(fileName, new FailureError('curseForgeDownloadBroken', { name: label }));
          }
          if (download.state === 'running') {
            const follow =
              followed.get(download.id) ??
              throttleProgress((percent) => say('downloading', { fileName, percent }));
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
        // A file that was complete before the window closed still counts.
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
