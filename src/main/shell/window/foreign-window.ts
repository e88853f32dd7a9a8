/*
 * Opens a web page in a browser context of its own within the running browser, and keeps its main
 * frame on a list of hosts. The address is checked first, then a context is created, stored
 * cookies are restored and a blank window is opened. The real address is loaded only after the
 * listeners and the request interception are in place. From then on DevTools events drive
 * everything, and the end of the page or of the connection starts the clean-up that `closed` waits
 * for.
 */
import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { messageOf } from '#node/errors';
import type { ForeignWindow, ForeignWindowOptions, WindowDownload } from '../types';
import { type DevTools, PageSession } from './devtools';
import type { Events } from './protocol';
import { SiteCookies } from './site-cookies';

type Listener = (download: WindowDownload) => void;

const STATES = { inProgress: 'running', completed: 'completed', canceled: 'cancelled' } as const;

/** Whether an address belongs to one of the hosts or their subdomains. */
export function isOnHosts(hosts: readonly string[], url: string): boolean {
  // An address that cannot be parsed is refused instead of throwing.
  if (!URL.canParse(url)) return false;
  const { protocol, hostname } = new URL(url);
  return (
    /^https?:$/.test(protocol) && hosts.some((host) => `.${hostname}`.endsWith(`.${host.toLowerCase()}`))
  );
}

/** Reports the downloads of a page. The browser names each file by the download's id. */
function followDownloads(page: PageSession, folder: string): (listener: Listener) => () => void {
  const listeners = new Set<Listener>();
  // Progress events carry only the id, so the address and the suggested name are kept from the
  // first event until the download ends.
  const begun = new Map<string, Events['Browser.downloadWillBegin']>();
  page.on('Browser.downloadWillBegin', (download) => begun.set(download.guid, download));
  page.on('Browser.downloadProgress', ({ guid, state, receivedBytes, totalBytes }) => {
    const download = begun.get(guid);
    if (!download) return;
    if (state !== 'inProgress') begun.delete(guid);
    const event: WindowDownload = {
      id: guid,
      url: download.url,
      suggestedName: download.suggestedFilename,
      state: STATES[state],
      receivedBytes,
      totalBytes,
      ...(state === 'completed' && { path: join(folder, guid) }),
    };
    for (const listener of listeners) listener(event);
  });
  return (listener) => {
    listeners.add(listener);
    return () => listeners.delete(listener);
  };
}

/** Opens a web page in a separate browser context, with its own cookies. */
export async function openForeignPage(
  devTools: DevTools,
  options: ForeignWindowOptions,
): Promise<ForeignWindow> {
  const { url, downloadDir } = options;
  // Checked before anything is created, so a refusal leaves neither a folder nor a context behind.
  if (!isOnHosts(options.allowedHosts, url)) throw new Error(`${url} is not among the allowed hosts`);
  if (downloadDir) await mkdir(downloadDir, { recursive: true });
  const { browserContextId } = await devTools.send('Target.createBrowserContext', { disposeOnDetach: true });
  try {
    // The `await` is needed: without it a rejection would bypass the `catch`, and the context
    // would stay.
    return await openIn(browserContextId, devTools, options);
  } catch (error) {
    devTools.send('Target.disposeBrowserContext', { browserContextId }).catch(() => {});
    throw error;
  }
}

async function openIn(
  browserContextId: string,
  devTools: DevTools,
  { url, width, height, downloadDir, allowedHosts, cookieFile }: ForeignWindowOptions,
): Promise<ForeignWindow> {
  const cookies = cookieFile ? new SiteCookies(devTools, browserContextId, cookieFile) : undefined;
  // Restored before the window exists, so that its first request already carries the cookies. A
  // failure costs only the cookies, not the window.
  await cookies
    ?.restore()
    .catch((error) => console.warn('[Window] Could not read cookies:', messageOf(error)));
  const stops: (() => void)[] = [];
  // Listens before the window is created, because the event may arrive before the reply to
  // `Target.createTarget`. The first page of this context becomes the window, and later ones, such
  // as popups, are closed.
  const attached = new Promise<PageSession>((resolve) => {
    let first = true;
    const stop = devTools.on('Target.attachedToTarget', ({ sessionId, targetInfo }) => {
      if (targetInfo.browserContextId !== browserContextId || targetInfo.type !== 'page') return;
      if (first) resolve(new PageSession(devTools, sessionId));
      else devTools.send('Target.closeTarget', { targetId: targetInfo.targetId }).catch(() => {});
      first = false;
    });
    stops.push(stop);
  });
  const { targetId } = await devTools.send('Target.createTarget', {
    url: 'about:blank',
    browserContextId,
    newWindow: true,
    width,
    height,
  });
  const page = await attached;
  // The page can end alone, or together with the connection to the browser. Either resolves this
  // promise.
  const gone = new Promise<void>((resolve) => {
    stops.push(
      devTools.on('Target.detachedFromTarget', ({ sessionId }) => sessionId === page.id && resolve()),
    );
    void devTools.closed.then(resolve);
  });
  // The order matters: disposing of the context deletes its cookies, so they must be stored
  // before. A failure to store them is only logged, so `closed` still resolves.
  const closed = gone.then(async () => {
    for (const stop of stops) stop();
    // Saved before `closed` resolves, so that the next window finds the cookies.
    await cookies
      ?.keep((host) => isOnHosts(allowedHosts, `https://${host}`))
      .catch((error) => console.warn('[Window] Could not store cookies:', messageOf(error)));
    devTools.send('Target.disposeBrowserContext', { browserContextId }).catch(() => {});
  });

  const goTo = (address: string) => {
    if (isOnHosts(allowedHosts, address)) page.send('Page.navigate', { url: address }).catch(() => {});
  };
  const pages = new Set<(url: string) => void>();
  page.on('Fetch.requestPaused', ({ requestId, frameId, request }) => {
    // Only the page itself is restricted. Sign-in pages load many frames from other hosts.
    const follow = frameId !== targetId || isOnHosts(allowedHosts, request.url);
    // A paused request waits for an answer, so both cases send one.
    const answer = follow
      ? page.send('Fetch.continueRequest', { requestId })
      : page.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
    answer.catch(() => {});
    // Listeners hear of an address when it is requested, before the page has loaded.
    if (follow && frameId === targetId) for (const listener of pages) listener(request.url);
  });
  page.on('Page.windowOpen', (asked) => goTo(asked.url)); // the new window itself is closed above
  const onDownload = followDownloads(page, downloadDir ?? '');
  // All of these must be confirmed before the first navigation, or it could pass without
  // interception. The empty permission list refuses every permission, and `eventsEnabled` is what
  // makes the browser report downloads.
  await Promise.all([
    page.send('Page.enable', {}),
    page.send('Fetch.enable', { patterns: [{ urlPattern: '*', resourceType: 'Document' }] }),
    devTools.send('Browser.grantPermissions', { permissions: [], browserContextId }),
    page.send('Browser.setDownloadBehavior', {
      behavior: downloadDir ? 'allowAndName' : 'deny',
      browserContextId,
      downloadPath: downloadDir,
      eventsEnabled: true,
    }),
  ]);
  goTo(url);

  return {
    closed,
    onDownload,
    onPage(listener) {
      pages.add(listener);
      return () => pages.delete(listener);
    },
    async show() {
      const { windowId } = await devTools.send('Browser.getWindowForTarget', { targetId });
      await devTools.send('Browser.setWindowBounds', { windowId, bounds: { windowState: 'normal' } });
      await page.send('Page.bringToFront', {});
    },
    async close() {
      const ask = () => void devTools.send('Target.closeTarget', { targetId }).catch(() => {});
      ask();
      // Repeated, because the browser may ignore the command while a page loads.
      const again = setInterval(ask, 500);
      // Also waits for the cookies to be stored, so a caller can open the next window right away.
      // For a window that is already closed it returns at once.
      await closed;
      clearInterval(again);
    },
  };
}
