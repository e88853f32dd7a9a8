import type { WindowSystem } from '../types';

/** On macOS a window is visible before the host can find it, so it is hidden at once. */
const hiddenWhenFound = (system: WindowSystem): WindowSystem => ({
  async find(browserPid, title) {
    const window = await system.find(browserPid, title);
    await window?.hide();
    return window;
  },
  close: () => system.close(),
});

/**
 * The window system of this computer. The colour ("#rrggbb") fills the browser's window until the page is
 * drawn, where that is supported.
 */
export async function createWindowSystem(
  backgroundColor: string,
  platform: NodeJS.Platform = process.platform,
): Promise<WindowSystem> {
  if (platform === 'win32') return (await import('./windows')).createWindowSystem();
  if (platform === 'darwin') return hiddenWhenFound((await import('./macos')).createWindowSystem());
  return (await import('./x11')).createWindowSystem(backgroundColor);
}
