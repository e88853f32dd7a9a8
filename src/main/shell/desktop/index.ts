/*
 * Hands out a Desktop at once and forwards its calls to the Windows, macOS or Linux
 * implementation, imported only when a method first needs it. The methods share one pending
 * import, so a module that cannot load fails the calls rather than createDesktop.
 */
import type { Desktop } from '../types';

async function load(platform: NodeJS.Platform): Promise<Desktop> {
  if (platform === 'win32') return (await import('./windows')).createWindowsDesktop();
  if (platform === 'darwin') return (await import('./macos')).createMacDesktop();
  return (await import('./linux')).createLinuxDesktop();
}

/** The desktop of this system. Its implementation is loaded at the first use. */
export function createDesktop(platform: NodeJS.Platform = process.platform): Desktop {
  let loaded: Promise<Desktop> | undefined;
  const adapter = () => {
    // The promise is stored, not its result, so calls made during the import share one
    // implementation.
    loaded ??= load(platform);
    return loaded;
  };
  return {
    createTray: async (options) => (await adapter()).createTray(options),
    chooseFiles: async (options) => (await adapter()).chooseFiles(options),
    showMessage: async (options) => (await adapter()).showMessage(options),
    notify: async (options) => (await adapter()).notify(options),
    openLink: async (url) => (await adapter()).openLink(url),
    openPath: async (path) => (await adapter()).openPath(path),
    registerUrlScheme: async (scheme, program) => (await adapter()).registerUrlScheme(scheme, program),
    setLoginItem: async (name, item) => (await adapter()).setLoginItem(name, item),
    isLoginItemOn: async (name) => (await adapter()).isLoginItemOn(name),
    readShortcut: async (path) => (await adapter()).readShortcut(path),
    writeShortcutIcon: async (path, icon, index) => (await adapter()).writeShortcutIcon(path, icon, index),
    onPower(listener, reasonToWait, unheard) {
      let stop: (() => void) | undefined;
      let stopped = false;
      adapter().then(
        (desktop) => {
          // The caller may have unsubscribed while the import was still running; subscribing now
          // would leave a listener that nothing can remove.
          if (!stopped) stop = desktop.onPower(listener, reasonToWait, unheard);
        },
        (error) => console.error("[Desktop] Could not load the desktop's implementation:", error),
      );
      return () => {
        stopped = true;
        stop?.();
      };
    },
    // Closing does not trigger the import: with no earlier use there is nothing to close, and a
    // failed import counts the same.
    close: async () => (await loaded?.catch(() => undefined))?.close(),
  };
}
