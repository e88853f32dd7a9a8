/*
 * Connects the window's requests for CurseForge files, the creation cache and server packs to the
 * code that does the work. A direct download is tried first; if it is not possible, the answer
 * returns the request for the window to send again as a browser download. Both ways choose the
 * same target folder and record a file for a new server in the cache once it is complete. Browser
 * downloads of the wizard share one abort signal, which is replaced after each cancelling.
 */
import { basename, extname, join } from 'node:path';
import { askForCurseForgeFile } from '#node/curseforge-access';
import { download } from '#node/download';
import { messageOf } from '#node/errors';
import { refusalOf } from '#node/failure';
import { HttpError } from '#node/http';
import { makeFolder } from '#node/paths';
import { serverKindOf } from '#shared/rules/server-kinds';
import type { CfDownloadRequest } from '#shared/types/contract/content/curseforge';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { handle, handlePlain } from '../../../channels';
import { getServerRecord, getServersPath } from '../../servers/list';
import { type CfContentFile, cfProjectTypeOf, curseForgeCatalogue } from '../catalogues';
import { cancelBrowserDownload } from './browser-download';
import { creationCache, openCfBrowserDownload } from './by-hand';
import { installPackOnServer } from './pack-to-server';
import { downloadPageOf } from './site';

/**
 * The context of a request for a server that does not exist yet. Other contexts need a server id.
 */
const CACHE = 'cache';

/** The target folder of a download: that of a server, or the cache for a server that does not exist yet. */
async function resolveCfSavePath({ context, serverId = '' }: CfDownloadRequest): Promise<string> {
  if (context === CACHE) return creationCache.folder;
  const folder = await getServersPath(serverId);
  const server = await getServerRecord(serverId);
  // An unknown server or type falls back to mods. A paper server, for example, gets plugins.
  return join(folder, serverKindOf(server?.serverType)?.content ?? 'mods');
}

/** Adds a download for a new server to the cache. */
async function noteInCache(request: CfDownloadRequest, fileID: number, fileName: string): Promise<void> {
  // Files for a present server are not recorded, as they already lie in its folder.
  if (request.context !== CACHE) return;
  const { projectId = 0, slug, modName, mcVersion, loader, projectType } = request;
  await creationCache.add({
    projectId,
    fileID,
    slug,
    modName,
    fileName,
    mcVersion,
    loader,
    source: 'curseforge',
    projectType: projectType === 'modpack' ? 'modpack' : 'mod',
  });
}

/**
 * A failed lookup counts as no record: the download then relies on the address in the request and
 * goes without expected digests.
 */
const lookUp = (fileId: number): Promise<CfContentFile | undefined> =>
  curseForgeCatalogue.file(String(fileId)).catch(() => undefined);

/** Aborted when the user leaves the wizard, which cancels its downloads. */
let wizardDownloads = new AbortController();

/**
 * Tells whether the file itself is refused, so that the browser may still help: 403 and 404 do,
 * while 429 and 503 concern the whole service and do not.
 */
const isRefusal = (error: unknown) =>
  error instanceof HttpError && error.status < 500 && error.status !== 429;

export function registerDownloads(): void {
  handle(IPC_CHANNELS.OPEN_CURSEFORGE_DOWNLOAD, async (_event, request) => {
    try {
      const folder = await resolveCfSavePath(request);
      await makeFolder(folder);
      const [file] = request.latestFiles ?? [];
      if (!file) throw new Error('No file selected for download');
      const record = await lookUp(file.id);
      // An empty address counts as missing, which is why this is not a check for undefined only.
      const address = file.downloadUrl || record?.url;
      // Keeps the last part of the name, with backslashes read as separators, so that the file
      // stays in the chosen folder: "a\b.jar" becomes "b.jar".
      const fileName = basename((file.fileName || record?.fileName || '').replaceAll('\\', '/'));
      const browserParams = { ...request, projectType: cfProjectTypeOf(request.projectType) };
      const byHand = { success: false, needsManualBrowser: true, browserParams } as const;
      // Names without a usable last part would point to the folder itself or its parent.
      if (!address || ['', '.', '..'].includes(fileName)) return byHand;
      const filePath = join(folder, fileName);
      try {
        await askForCurseForgeFile(file.id, address, (url, headers) =>
          download(url, filePath, { headers, digests: record?.digests }),
        );
      } catch (error) {
        if (isRefusal(error)) return byHand;
        throw error; // a download in the browser would fail too
      }
      // Comes after the download, because the cache expects the file to be in its folder when the
      // entry is added.
      await noteInCache(request, file.id, fileName);
      return { success: true, fileName, filePath, fileID: file.id, method: 'direct' };
    } catch (error) {
      return refusalOf(error);
    }
  });

  handle(IPC_CHANNELS.OPEN_CURSEFORGE_DOWNLOAD_BROWSER, async (_event, request) => {
    // Read before the first await, so that leaving the wizard during the lookups below still
    // cancels this download. Downloads for a present server get no signal and go on.
    const signal = request.context === CACHE ? wizardDownloads.signal : undefined;
    try {
      const [file] = request.latestFiles ?? [];
      if (!file) throw new Error('No file to download');
      const folder = await resolveCfSavePath(request);
      const type = cfProjectTypeOf(request.projectType);
      const saved = await openCfBrowserDownload({
        pageUrl: downloadPageOf({ fileId: file.id, type, slug: request.slug }),
        label: request.modName,
        folder,
        digests: (await lookUp(file.id))?.digests,
        signal,
      });
      // The user closed the window or cancelled, which is reported without a failure.
      if (!saved) return { success: false, fileID: file.id };
      await noteInCache(request, file.id, saved.fileName);
      return { success: true, ...saved, method: 'browser', fileID: file.id };
    } catch (error) {
      return refusalOf(error);
    }
  });

  handle(IPC_CHANNELS.CANCEL_CF_BROWSER_DOWNLOADS, async (_event, which) => {
    if ('downloadId' in which) cancelBrowserDownload(which.downloadId);
    else {
      // An aborted signal stays aborted, so later downloads need a new controller or they would
      // end at once.
      wizardDownloads.abort();
      wizardDownloads = new AbortController();
    }
    return { success: true };
  });
}

export function registerCreationCache(): void {
  handle(IPC_CHANNELS.GET_CF_CACHED_MODS, async () => {
    try {
      return { success: true, mods: await creationCache.list() };
    } catch (error) {
      // The empty list lets the window show the result in the same way as a successful one.
      return { success: false, mods: [], error: messageOf(error) };
    }
  });

  handlePlain(IPC_CHANNELS.CLEAR_CF_CACHE, () => creationCache.clear());

  handlePlain(IPC_CHANNELS.DELETE_CF_CACHED_FILE, async (_event, request) => {
    const given = String(request?.fileName ?? '').trim();
    // Accepts a bare name only: "../x.jar" shortens to "x.jar", differs from the given text and is
    // refused.
    if (given === '' || basename(given.replaceAll('\\', '/')) !== given) throw new Error('Invalid file name');
    // Also keeps the cache's own metadata.json and by-hand folder from being deleted by name.
    if (!['.jar', '.zip'].includes(extname(given).toLowerCase())) throw new Error('Invalid file type');
    await creationCache.delete(given);
  });
}

export function registerPackExtraction(): void {
  handlePlain(IPC_CHANNELS.CF_EXTRACT_PACK_TO_SERVER, (_event, { serverId, zipPath }) =>
    installPackOnServer(serverId, zipPath),
  );
}
