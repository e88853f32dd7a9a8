import { join, resolve } from 'node:path';
import { messageOf } from '#node/errors';
import { application } from '../../application';
import { findWindow } from '../native/find-window';
import { startCommand, windowsHelper } from '../native/windows';
import type { WindowSystem } from '../types';

/** What the taskbar shows and starts when the user pins the window. */
const getRelaunch = () => ({
  id: application.name,
  name: application.name,
  command: startCommand(application.program, []),
  icon: join(application.resourcesDir, 'icons', 'default.ico'),
});

export function createWindowSystem(helper = windowsHelper): WindowSystem {
  return {
    async find(browserPid, title) {
      const window = await findWindow(helper, browserPid, title);
      if (window === undefined) return undefined;
      // Makes the helper's dialogs belong to this window.
      await helper.keep(`window ${window}`, 'window.adopt', { window });
      helper
        .ask('window.relaunch', { window, relaunch: getRelaunch() })
        .catch((error) => console.warn('[Window] The taskbar would pin the browser:', messageOf(error)));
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
