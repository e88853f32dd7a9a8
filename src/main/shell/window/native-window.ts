import { messageOf } from '#node/errors';
import type { NativeWindow, WindowSystem } from '../types';
import { createWindowSystem } from '../window-system';
import type { Browser } from './browser';
import type { Display } from './switches';
import type { OpenedPage } from './targets';

/** Without a screen there is nothing to show; the page runs all the same. */
const unseen: NativeWindow = {
  hide: async () => {},
  show: async () => {},
  setIcon: async () => {},
  setMinimumSize: async () => {},
};

/** What the browser can do itself, where no other program may touch its window: hiding means minimising. */
export function minimising({ devTools }: Browser, targetId: string): NativeWindow {
  return {
    ...unseen,
    async hide() {
      const { windowId } = await devTools.send('Browser.getWindowForTarget', { targetId });
      await devTools.send('Browser.setWindowBounds', { windowId, bounds: { windowState: 'minimized' } });
    },
    async show() {
      const { windowId, bounds } = await devTools.send('Browser.getWindowForTarget', { targetId });
      if (bounds.windowState !== 'minimized') return;
      await devTools.send('Browser.setWindowBounds', { windowId, bounds: { windowState: 'normal' } });
    },
  };
}

/** Finds the windows of browsers on this machine's screen. */
export class Screen {
  readonly #system: Promise<WindowSystem> | undefined;

  constructor(
    private readonly display: Display,
    /** What the title of every new window begins with. */
    private readonly title: string,
    backgroundColor: string,
  ) {
    if (display === 'native' || display === 'x11') this.#system = createWindowSystem(backgroundColor);
    this.#system?.catch(() => {}); // told when a window is looked for
  }

  /** The window of a browser that has just been started, out of sight wherever that is possible. */
  async windowOf(browser: Browser, page: Promise<OpenedPage>): Promise<NativeWindow> {
    if (this.display === 'none') return unseen;
    try {
      const found = await (await this.#system)?.find(browser.pid, this.title);
      if (found) return found;
    } catch (error) {
      console.warn('[Window] Hiding only minimises:', messageOf(error));
    }
    return minimising(browser, (await page).id);
  }

  async close(): Promise<void> {
    await (await this.#system?.catch(() => undefined))?.close();
  }
}
