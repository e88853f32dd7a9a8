import { resolve } from 'node:path';
import { findWindow } from '../native/find-window';
import { windowsHelper as helper } from '../native/windows';
import type { WindowSystem } from '../types';

export function createWindowSystem(): WindowSystem {
  return {
    async find(browserPid, title) {
      const window = await findWindow(helper, browserPid, title);
      if (window === undefined) return undefined;
      // Makes the helper's dialogs belong to this window.
      await helper.keep(`window ${window}`, 'window.adopt', { window });
      return {
        hide: async () => void (await helper.ask('window.hide', { window })),
        show: async () => void (await helper.ask('window.show', { window })),
        async setIcon(pngPath) {
          // The icon belongs to the helper process and disappears with it.
          await helper.keep(`icon ${window}`, 'window.icon', {
            window,
            picture: { file: resolve(pngPath) },
          });
        },
        async setMinimumSize(width, height) {
          await helper.keep(`minimum ${window}`, 'window.minimum', { window, width, height });
        },
      };
    },

    // The helper is closed by the desktop, because the tray needs it longer.
    close: async () => {},
  };
}
