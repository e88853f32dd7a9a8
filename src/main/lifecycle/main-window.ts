import { abortableSleep } from '#node/cancellation';
import { application } from '../application';
import { listen, receiveFromPage, sendToWindow } from '../channels';
import { setBroadcastRendererWindow } from '../services/app/broadcast';
import { engagementService } from '../services/app/engagement';
import { userPreferencesService } from '../services/app/preferences';
import { putAway } from '../services/app/tray';
import { cleanupSubscriptionsForWindow } from '../services/online/mirror';
import { openMainWindow, type ShellWindow } from '../shell';
import type { DeepLinks } from './deep-links';
import type { Host } from './host';
import { openLink } from './page-requests';
import { forgetUnsavedChanges, quitOrAsk } from './quit-question';
import { ShowHandshake } from './show-handshake';
import { mainWindowOptions, startsHidden } from './window-options';

let current: ShellWindow | undefined;
let handshake: ShowHandshake | undefined;
let filling: Promise<void> = Promise.resolve();
/** Nobody can answer a question while the page does not listen. */
let pageListens = false;
let untold = () => {};

/** Tells the page something that it must not miss, also while it is only coming up. Then the last wish counts. */
export function tellPage(tell: () => void): void {
  if (pageListens) tell();
  else untold = tell;
}

let settled = () => {};
const firstPage = new Promise<void>((resolve) => {
  settled = resolve;
});

/** How long the rest of the start waits for a page that does not come up. */
const PAGE_LIMIT_MS = 10_000;

/** The first window stands before the user, or its page has all it needs unseen. Until then the machine is its. */
export const whenWindowSettled = (): Promise<unknown> =>
  Promise.race([firstPage, abortableSleep(PAGE_LIMIT_MS)]);

export const currentMainWindow = (): ShellWindow | undefined => current;

/** Hears what the page says about itself. Called once, before the first window exists. */
export function listenToPage(deepLinks: DeepLinks, fill: () => Promise<void>): void {
  listen('GLOBAL_LISTENERS_READY', ({ window }) => {
    pageListens = true;
    deepLinks.pageListens(window);
    // A page that reloads asks again; what it asks for is sent in the order of the asking.
    filling = filling.then(async () => {
      await fill();
      untold();
      untold = () => {};
      handshake?.filled();
      if (startsHidden) settled();
    });
  });
  listen('RENDERER_OK_TO_SHOW', () => handshake?.pageReady());
}

/** Closing the window: quits, hides it, or asks first, as the user has chosen. */
function mayClose(window: ShellWindow, host: Host): boolean {
  if (application.isQuiting) return true;
  const { closeBehavior } = userPreferencesService.getSnapshot();
  if (closeBehavior === undefined && pageListens) {
    sendToWindow(window, 'SHOW_CLOSE_BEHAVIOR_DIALOG');
    return false;
  }
  if (closeBehavior === 'tray') {
    putAway(window).catch((error) => console.error('[Window] It stays in sight:', error));
    return false;
  }
  quitOrAsk(host, pageListens ? window : undefined);
  return false;
}

export async function createWindow(host: Host, opening = openMainWindow(mainWindowOptions)): Promise<void> {
  const window = await opening;
  current = window;
  const pageIsGone = () => {
    pageListens = false;
    forgetUnsavedChanges();
    cleanupSubscriptionsForWindow(window);
    host.deepLinks.pageListens(undefined);
    engagementService.pageLeft();
  };
  handshake = new ShowHandshake({
    hidden: startsHidden,
    askPage: () => sendToWindow(window, 'MAIN_REQUEST_SHOW'),
    show: () =>
      void window.show().then(() => {
        settled();
        sendToWindow(window, 'MAIN_WINDOW_SHOWN');
      }),
  });
  window.load({
    openLink: (url) =>
      void openLink(url).catch((error) => console.error('[Window] A link was not opened:', error)),
    receive: (from, said) => void receiveFromPage(from, said),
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

/** Brings the application to the user: a second start, a click on the tray or the dock. */
export async function bringToFront(host: Host): Promise<void> {
  const first = await host.firstWindow;
  if (first.destroyed && !current) await createWindow(host);
  handshake?.end();
  await (current ?? first).show();
}
