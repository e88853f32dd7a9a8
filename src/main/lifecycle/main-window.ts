import { join } from 'node:path';
import { abortableSleep } from '#node/cancellation';
import { walk } from '#node/steps';
import { APP_BRANDING, application } from '../application';
import { listen, receiveFromPage, sendToWindow } from '../channels';
import { setBroadcastRendererWindow } from '../services/app/broadcast';
import { userPreferencesService } from '../services/app/preferences';
import { hasTray, safeUpdateTrayMenu } from '../services/app/tray';
import { openMainWindow, type ShellWindow } from '../shell';
import type { DeepLinks } from './deep-links';
import { hydration } from './hydration';
import { openLink } from './page-requests';
import { ShowHandshake } from './show-handshake';

export interface Host {
  readonly deepLinks: DeepLinks;
  /** Begins the ordered end of the application. */
  readonly quit: () => void;
}

let current: ShellWindow | undefined;
let handshake: ShowHandshake | undefined;
let filling: Promise<void> = Promise.resolve();
/** Nobody can answer a question while the page does not listen. */
let pageListens = false;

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

/** Started in the background, as at login: the window waits until it is asked for. */
export const startsHidden = application.argv.includes('--hidden') || application.argv.includes('--minimized');

/** Hears what the page says about itself. Called once, before the first window exists. */
export function listenToPage(deepLinks: DeepLinks): void {
  let hydratedBefore = false;
  listen('GLOBAL_LISTENERS_READY', ({ window }) => {
    pageListens = true;
    deepLinks.pageListens(window);
    // A page that reloads asks again; what it asks for is sent in the order of the asking.
    filling = filling.then(async () => {
      const first = !hydratedBefore;
      hydratedBefore = true;
      await walk('Hydration', hydration(first), { on: undefined });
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
  if (closeBehavior === 'tray' && hasTray()) {
    void window.hide().then(safeUpdateTrayMenu);
    return false;
  }
  // Without a tray there would be no way back to a hidden window.
  host.quit();
  return false;
}

export async function createWindow(host: Host): Promise<void> {
  current = await openMainWindow({
    title: `${APP_BRANDING.NAME} v${application.version}`,
    iconPath: join(application.resourcesDir, 'icon.png'),
    backgroundColor: '#0b1220',
    minimumSize: { width: 800, height: 600 },
    pageDir: application.pageDir,
    bridgeScript: application.bridgeScript,
    profileDir: join(application.userDataDir, 'window'),
    developerTools: !application.isPackaged,
    startsHidden,
    openLink: (url) =>
      void openLink(url).catch((error) => console.error('[Window] A link was not opened:', error)),
    receive: (window, said) => void receiveFromPage(window, said),
    loaded: (window) => setBroadcastRendererWindow(window),
    mayClose: (window) => mayClose(window, host),
    closed: () => {
      handshake?.end();
      pageListens = false;
      host.deepLinks.pageListens(undefined);
      current = undefined;
      if (!application.isQuiting && process.platform !== 'darwin') host.quit();
    },
  });
  const window = current;
  handshake = new ShowHandshake({
    hidden: startsHidden,
    askPage: () => sendToWindow(window, 'MAIN_REQUEST_SHOW'),
    show: () =>
      void window.show().then(() => {
        settled();
        sendToWindow(window, 'MAIN_WINDOW_SHOWN');
      }),
  });
}

/** Brings the application to the user: a second start, a click on the tray or the dock. */
export async function bringToFront(host: Host): Promise<void> {
  if (!current || current.destroyed) await createWindow(host);
  handshake?.end();
  await current?.show();
}
