import type { DevTools } from './devtools';
import type { TargetInfo } from './protocol';

export interface OpenedPage {
  readonly id: string;
  readonly sessionId: string;
}

/**
 * The page that the browser opens at its start. It stays the only one: the application has one window, and what the
 * browser's own menus and shortcuts open beside it is closed. Pages of other contexts are somebody else's.
 */
export function onlyPage(devTools: DevTools, developerTools: boolean): Promise<OpenedPage> {
  return new Promise((resolve, reject) => {
    let main: TargetInfo | undefined;
    devTools.on('Target.attachedToTarget', ({ sessionId, targetInfo }) => {
      const { targetId, browserContextId, type, url } = targetInfo;
      if (type !== 'page' || targetId === main?.targetId) return;
      if (!main) {
        main = targetInfo;
        resolve({ id: targetId, sessionId });
      } else if (
        browserContextId === main.browserContextId &&
        !(developerTools && url.startsWith('devtools:'))
      ) {
        devTools.send('Target.closeTarget', { targetId }).catch(() => {});
      }
    });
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
