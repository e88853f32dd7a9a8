import type { DevTools } from './devtools';
import type { TargetInfo } from './protocol';

export interface OpenedPage {
  readonly id: string;
  readonly sessionId: string;
}

interface PageOptions {
  readonly developerTools: boolean;
  /**
   * Called with the address of each web page, local file or new window that the system opens in this browser instead
   * of the user's own. A web page is not loaded, because a sign-in link works only once.
   */
  readonly linkArrived?: (url: string) => void;
}

/** Web pages, local files, and the page of a new window, such as "chrome://newtab/". */
const FOR_USERS_BROWSER = /^(?:https?|file):|^\w+:\/\/newtab\//;

/**
 * Returns the page that the browser opens at its start, and closes any other page that the browser's menus
 * and shortcuts open. Pages of other browser contexts belong to separate windows.
 */
export function keepOnlyFirstPage(
  devTools: DevTools,
  { developerTools, linkArrived }: PageOptions,
): Promise<OpenedPage> {
  return new Promise((resolve, reject) => {
    let main: TargetInfo | undefined;
    const closing = new Set<string>();
    devTools.on('Target.attachedToTarget', ({ sessionId, targetInfo }) => {
      const { targetId, browserContextId, type, url, openerId } = targetInfo;
      if (type !== 'page' || targetId === main?.targetId) return;
      if (!main) {
        main = targetInfo;
        resolve({ id: targetId, sessionId });
      } else if (
        browserContextId === main.browserContextId &&
        !(developerTools && url.startsWith('devtools:'))
      ) {
        closing.add(targetId);
        devTools.send('Target.closeTarget', { targetId }).catch(() => {});
        if (!openerId && FOR_USERS_BROWSER.test(url)) linkArrived?.(url);
      }
    });
    if (linkArrived) {
      devTools.on('Fetch.requestPaused', ({ requestId, frameId }) => {
        if (!closing.has(frameId)) devTools.send('Fetch.continueRequest', { requestId }).catch(() => {});
      });
      const patterns = [{ urlPattern: 'http*', resourceType: 'Document' }] as const;
      devTools.send('Fetch.enable', { patterns }).catch(reject);
    }
    devTools
      .send('Target.setAutoAttach', {
        autoAttach: true,
        waitForDebuggerOnStart: false,
        flatten: true,
        filter: [{ type: 'page' }],
      })
      .catch(reject);
  });
}
