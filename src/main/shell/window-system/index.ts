import type { WindowSystem } from '../types';

/** On macOS a window is on the screen before the host can find it, and leaves it at once. */
const hiddenWhenFound = (system: WindowSystem): WindowSystem => ({
  async find(browserPid, title) {
    const window = await system.find(browserPid, title);
    await window?.hide();
    return window;
  },
  close: () => system.close(),
});

/**
 * The window system of this machine, loaded when it is needed. The colour ("#rrggbb") fills a browser's window until
 * its page is drawn, where another program can set that.
 */
export async function createWindowSystem(
  backgroundColor: string,
  platform: NodeJS.Platform = process.platform,
): Promise<WindowSystem> {
  if (platform === 'win32') return (await import('./windows')).createWindowSystem();
  if (platform === 'darwin') return hiddenWhenFound((await import('./macos')).createWindowSystem());
  return (await import('./x11')).createWindowSystem(backgroundColor);
}
