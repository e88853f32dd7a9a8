import { findWindow } from '../native/find-window';
import { macHelper as helper } from '../native/macos';
import type { WindowSystem } from '../types';

export function createWindowSystem(): WindowSystem {
  return {
    async find(browserPid, title) {
      const window = await findWindow(helper, browserPid, title);
      if (window === undefined) return undefined;
      return {
        hide: async () => void (await helper.ask('window.hide', { window })),
        show: async () => void (await helper.ask('window.show', { window })),
        // macOS does not allow changing another program's dock icon or window limits.
        setIcon: async () => {},
        setMinimumSize: async () => {},
      };
    },

    // The helper is closed by the desktop, because the menu bar needs it longer.
    close: async () => {},
  };
}
