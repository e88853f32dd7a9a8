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

/** Where this machine shows windows, and the windows that browsers open there. */
export class Screen {
  #system: Promise<WindowSystem> | undefined;

  private constructor(
    readonly display: Display,
    private readonly createSystem?: () => Promise<WindowSystem>,
  ) {}

  /**
   * Under Wayland no program may take another one's window off the screen or put it back. Most such desktops also run
   * an X server, where that works, so it comes first; its name alone does not say that it answers.
   */
  static async open(backgroundColor: string, { platform, env }: NodeJS.Process = process): Promise<Screen> {
    if (platform === 'linux' && !env.DISPLAY) return new Screen(env.WAYLAND_DISPLAY ? 'wayland' : 'none');
    const screen = new Screen(platform === 'linux' ? 'x11' : 'native', () =>
      createWindowSystem(backgroundColor, platform),
    );
    const isUsable = !env.WAYLAND_DISPLAY || (await screen.#windows().then(Boolean, () => false));
    return isUsable ? screen : new Screen('wayland');
  }

  /** Loaded while the browser starts, which would otherwise wait for it. */
  async #windows(): Promise<WindowSystem | undefined> {
    this.#system ??= this.createSystem?.();
    return this.#system;
  }

  /** Resolves when a window that was asked for cannot be missed any more, or when none can be found here. */
  looksForWindows(): Promise<void> {
    return this.#windows().then(
      () => {},
      () => {},
    );
  }

  /** The window of a browser that has just been started, out of sight wherever that is possible. */
  async windowOf(browser: Browser, page: Promise<OpenedPage>, title: string): Promise<NativeWindow> {
    if (this.display === 'none') return unseen;
    try {
      const found = await (await this.#windows())?.find(browser.pid, title);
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
