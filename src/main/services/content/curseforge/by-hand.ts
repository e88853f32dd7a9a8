import { join } from 'node:path';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { application } from '../../../application';
import { openForeignWindow } from '../../../shell';
import { sendToRenderer } from '../../app/broadcast';
import { type CfContentFile, type CfProjectType, fetchCfProjects } from '../catalogues';
import { type BrowserDownloadRequest, downloadInBrowser, type SavedDownload } from './browser-download';
import { CreationCache } from './creation-cache';
import { downloadPageOf } from './site';

/** The download cache, which is cleared at each start of the application. */
const folder = join(application.userDataDir, 'curseforge-server-creation-cache');

export const creationCache = new CreationCache(folder);

/** Opens a window in which the user downloads a file. Returns undefined if the user cancels. */
export const openCfBrowserDownload = (request: BrowserDownloadRequest): Promise<SavedDownload | undefined> =>
  downloadInBrowser(request, {
    openWindow: openForeignWindow,
    tell: (status) => sendToRenderer(IPC_CHANNELS.CF_BROWSER_DOWNLOAD_STATUS, status),
    scratch: join(folder, 'by-hand'),
    cookieFile: join(application.userDataDir, 'curseforge-cookies.json'),
  });

interface ByHandRequest {
  readonly file: CfContentFile;
  readonly type: CfProjectType;
  /** The name of the file for the user. */
  readonly label: string;
  readonly signal?: AbortSignal;
}

/** Lets the user download a file and returns its path. The file is cached, so that it is not needed twice. */
export async function downloadCfFileViaBrowser({
  file,
  type,
  label,
  signal,
}: ByHandRequest): Promise<string | undefined> {
  const fileId = file.record.id;
  const [project] = await fetchCfProjects([Number(file.projectId)]).catch(() => []);
  const saved = await openCfBrowserDownload({
    pageUrl: downloadPageOf({ fileId, type, slug: project?.slug, projectUrl: project?.links?.websiteUrl }),
    label,
    folder: creationCache.folderByHand(fileId),
    digests: file.digests,
    signal,
  });
  return saved?.filePath;
}
