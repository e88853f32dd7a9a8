import type { Desktop, FileDialogOptions } from '../types';
import { SharedBus, sessionBus } from './linux/bus';
import { fileDialogs, messageDialogs, showFirst } from './linux/dialog-programs';
import { Notifications } from './linux/notifications';
import { openLink, openPath } from './linux/opener';
import { chooseWithPortal, portalSupports } from './linux/portal';
import { onPower } from './linux/power';
import { createTray } from './linux/tray';
import { registerUrlScheme } from './linux/url-scheme';

/**
 * The desktop on Linux, mostly controlled over D-Bus. Without D-Bus only those features fail. The
 * connection is opened at the first use.
 */
export function createLinuxDesktop(): Desktop {
  const end = new AbortController();
  const session = new SharedBus(sessionBus);
  const notifications = new Notifications(session);

  /** Uses the desktop's own dialog if there is one, or else a dialog program. */
  const chooseFiles = async (request: FileDialogOptions) => {
    // No dialog on Linux offers files and folders together, so a folder is chosen.
    const options: FileDialogOptions = { ...request, kind: request.kind === 'file' ? 'file' : 'folder' };
    const bus = await session.get().catch(() => undefined);
    if (bus && (await portalSupports(bus, options))) return chooseWithPortal(bus, options);
    return showFirst(fileDialogs(options), end.signal);
  };

  const refuseLoginItem = async () => {
    throw new Error('On Linux, programs that start at login are files in the autostart folder');
  };

  return {
    createTray: (options) => createTray(options, end.signal),
    chooseFiles,
    showMessage: (options) => showFirst(messageDialogs(options), end.signal),
    notify: (options) => notifications.show(options),
    openLink,
    openPath,
    registerUrlScheme,
    setLoginItem: refuseLoginItem,
    isLoginItemOn: refuseLoginItem,
    onPower: (listener) => {
      const stop = new AbortController();
      onPower(listener, AbortSignal.any([stop.signal, end.signal]));
      return () => stop.abort();
    },
    readShortcut: async () => undefined,
    writeShortcutIcon: async () => {
      throw new Error('Linux has no shortcut files');
    },
    close: async () => {
      end.abort();
      await session.close();
    },
  };
}
