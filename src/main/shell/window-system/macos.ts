import { findWindow } from '../native/find-window';
import { macCompanion as companion } from '../native/macos';
import type { WindowSystem } from '../types';

export function createWindowSystem(): WindowSystem {
  return {
    async find(browserPid, title) {
      const window = await findWindow(companion, browserPid, title);
      if (window === undefined) return undefined;
      return {
        hide: async () => void (await companion.ask('window.hide', { window })),
        show: async () => void (await companion.ask('window.show', { window })),
        // macOS lets no program change another one's icon in the dock or set limits to its windows.
        setIcon: async () => {},
        setMinimumSize: async () => {},
      };
    },

    // The menu bar needs the companion longer than the window does; the desktop closes it.
    close: async () => {},
  };
}
