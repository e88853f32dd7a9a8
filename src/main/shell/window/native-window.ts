import { messageOf } from '#node/errors';
import type { NativeWindow, WindowSystem } from '../types';
import { createWindowSystem } from '../window-system';
import type { Browser } from './browser';
import type { Display } from './switches';
import type { OpenedPage } from './targets';

/** Used without a display, where the page runs in headless mode. */
const headlessWindow: NativeWindow = {
  hide: async () => {},
  show: async () => {},
  setIcon: async () => {},
  setMinimumSize: async () => {},
};

/** Minimises the window through the browser, also in place of hiding where other programs cannot hide it. */
export function createMinimisingWindow({ devTools }: Browser, targetId: string): NativeWindow {
  return {
    ...headlessWindow,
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

/** The display of this computer, and access to the windows on it. */
export class Screen {
  #system: Promise<WindowSystem> | undefined;

  private constructor(
    readonly display: Display,
    private readonly createSystem?: () => Promise<WindowSystem>,
  ) {}

  /**
   * Under Wayland, a program cannot hide or show another program's window. Most Wayland desktops also run
   * an X server, where that works, so X is preferred if it answers.
   */
  static async open(backgroundColor: string, { platform, env }: NodeJS.Process = process): Promise<Screen> {
    if (platform === 'linux' && !env.DISPLAY) return new Screen(env.WAYLAND_DISPLAY ? 'wayland' : 'none');
    const screen = new Screen(platform === 'linux' ? 'x11' : 'native', () =>
      createWindowSystem(backgroundColor, platform),
    );
    const isUsable = !env.WAYLAND_DISPLAY || (await screen.#windows().then(Boolean, () => false));
    return isUsable ? screen : new Screen('wayland');
  }

  /** Loaded while the browser starts, to save time. */
  async #windows(): Promise<WindowSystem | undefined> {
    this.#system ??= this.createSystem?.();
    return this.#system;
  }

  /** Resolves when the search for new windows is active, or when it is not available. */
  waitUntilSearching(): Promise<void> {
    return this.#windows().then(
      () => {},
      () => {},
    );
  }

  /** The window of a browser that was just started, hidden if possible. */
  async windowOf(browser: Browser, page: Promise<OpenedPage>, title: string): Promise<NativeWindow> {
    if (this.display === 'none') return headlessWindow;
    try {
      const nativeWindow = await (await this.#windows())?.find(browser.pid, title);
      if (nativeWindow) return nativeWindow;
    } catch (error) {
      console.warn('[Window] Could not find the window, so hiding it only minimises it:', messageOf(error));
    }
    return createMinimisingWindow(browser, (await page).id);
  }

  async close(): Promise<void> {
    await (await this.#system?.catch(() => undefined))?.close();
  }
}
