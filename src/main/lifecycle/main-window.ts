import { abortableSleep } from '#node/cancellation';
import { application } from '../application';
import { listen, receiveFromPage, sendToWindow } from '../channels';
import { setBroadcastRendererWindow } from '../services/app/broadcast';
import { engagementService } from '../services/app/engagement';
import { userPreferencesService } from '../services/app/preferences';
import { hideToTray } from '../services/app/tray';
import { cleanupSubscriptionsForWindow } from '../services/online/mirror';
import { openMainWindow, type ShellWindow } from '../shell';
import type { DeepLinks } from './deep-links';
import type { Host } from './host';
import { openLink } from './page-requests';
import { quitOrAsk, resetUnsavedChanges } from './quit-question';
import { ShowHandshake } from './show-handshake';
import { mainWindowOptions, startsHidden } from './window-options';

let current: ShellWindow | undefined;
let handshake: ShowHandshake | undefined;
/** The delivery of data to the pages, one after another. */
let filling: Promise<void> = Promise.resolve();
/** While the page does not listen, the host cannot ask the user anything in it. */
let pageListens = false;
let pendingMessage = () => {};

/**
 * Sends something that the page must not miss. While the page is still loading, only the last message is
 * kept for it.
 */
export function runWhenPageListens(send: () => void): void {
  if (pageListens) send();
  else pendingMessage = send;
}

let markWindowReady = () => {};
const windowReady = new Promise<void>((resolve) => {
  markWindowReady = resolve;
});

/** How long the later start steps wait for the first page. */
const PAGE_LIMIT_MS = 10_000;

/** Resolves when the first window is visible, or when its hidden page is loaded. Less urgent work waits for this. */
export const whenWindowReady = (): Promise<unknown> =>
  Promise.race([windowReady, abortableSleep(PAGE_LIMIT_MS)]);

export const currentMainWindow = (): ShellWindow | undefined => current;

/** The main window while its page can ask the user something. */
export const listeningWindow = (): ShellWindow | undefined => (pageListens ? current : undefined);

/** Follows the page's own messages. Call once, before the first window exists. */
export function listenToPage(deepLinks: DeepLinks, fill: () => Promise<void>): void {
  listen('GLOBAL_LISTENERS_READY', ({ window }) => {
    pageListens = true;
    deepLinks.pageListens(window);
    // A page that reloads asks again; its requests are answered in order.
    filling = filling.then(async () => {
      await fill();
      pendingMessage();
      pendingMessage = () => {};
      handshake?.filled();
      if (startsHidden) markWindowReady();
    });
  });
  listen('GLOBAL_LISTENERS_ENDED', () => {
    pageListens = false;
    deepLinks.pageListens(undefined);
  });
  listen('RENDERER_OK_TO_SHOW', () => handshake?.pageReady());
}

/** Decides what closing the window does: quit, hide the window, or ask the user first. */
function mayClose(window: ShellWindow, host: Host): boolean {
  if (application.isQuiting) return true;
  const { closeBehavior } = userPreferencesService.getSnapshot();
  if (closeBehavior === undefined && pageListens) {
    sendToWindow(window, 'SHOW_CLOSE_BEHAVIOR_DIALOG');
    return false;
  }
  if (closeBehavior === 'tray') {
    hideToTray(window).catch((error) => console.error('[Window] Could not hide the window:', error));
    return false;
  }
  quitOrAsk(host, listeningWindow());
  return false;
}

export async function createWindow(host: Host, opening = openMainWindow(mainWindowOptions)): Promise<void> {
  const window = await opening;
  current = window;
  const pageIsGone = () => {
    pageListens = false;
    resetUnsavedChanges();
    cleanupSubscriptionsForWindow(window);
    host.deepLinks.pageListens(undefined);
    engagementService.pageLeft();
  };
  handshake = new ShowHandshake({
    hidden: startsHidden,
    askPage: () => sendToWindow(window, 'MAIN_REQUEST_SHOW'),
    show: () =>
      void window.show().then(() => {
        markWindowReady();
        sendToWindow(window, 'MAIN_WINDOW_SHOWN');
      }),
  });
  window.load({
    openLink: (url) =>
      void openLink(url).catch((error) => console.error('[Window] Could not open a link:', error)),
    receive: (from, message) => void receiveFromPage(from, message),
    loaded: (loaded) => setBroadcastRendererWindow(loaded),
    left: pageIsGone,
    mayClose: (closing) => mayClose(closing, host),
    closed: () => {
      handshake?.end();
      pageIsGone();
      current = undefined;
      if (!application.isQuiting && process.platform !== 'darwin') host.quit();
    },
  });
}

/** Shows the window after a second start of the application, or a hidden start without a tray. */
export async function bringToFront(host: Host): Promise<void> {
  const first = await host.firstWindow;
  if (first.destroyed && !current) await createWindow(host);
  handshake?.end();
  await (current ?? first).show();
}
