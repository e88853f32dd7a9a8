import { resolve } from 'node:path';
import { findWindow } from '../native/find-window';
import { windowsCompanion as companion } from '../native/windows';
import type { WindowSystem } from '../types';

export function createWindowSystem(): WindowSystem {
  return {
    async find(browserPid, title) {
      const window = await findWindow(companion, browserPid, title);
      if (window === undefined) return undefined;
      await companion.keep(`window ${window}`, 'window.adopt', { window });
      return {
        hide: async () => void (await companion.ask('window.hide', { window })),
        show: async () => void (await companion.ask('window.show', { window })),
        async setIcon(pngPath) {
          // The icon belongs to the companion process and disappears with it.
          await companion.keep(`icon ${window}`, 'window.icon', {
            window,
            picture: { file: resolve(pngPath) },
          });
        },
        async setMinimumSize(width, height) {
          await companion.keep(`minimum ${window}`, 'window.minimum', { window, width, height });
        },
      };
    },

    // The companion is closed by the desktop, because the tray needs it longer.
    close: async () => {},
  };
}
