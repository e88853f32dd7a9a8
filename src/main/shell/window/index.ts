import type { ForeignWindow, ForeignWindowOptions, MainWindowOptions, ShellWindow } from '../types';
import { openForeignPage } from './foreign-window';
import { MainWindow } from './main-window';

let main: MainWindow | undefined;

/** Opens the main window, hidden until `show` is called. Resolves when its browser runs. */
export async function openMainWindow(options: MainWindowOptions): Promise<ShellWindow> {
  const window = new MainWindow(options);
  await window.open();
  main = window;
  return window;
}

/** Copies text to the clipboard, with or without focus. */
export async function writeClipboard(text: string): Promise<void> {
  if (!main) throw new Error('There is no window to reach the clipboard through');
  await main.copy(text);
}

/** The browser that shows the window, such as "Chrome/131.0.6778.33", and the version of its script engine. */
export async function browserVersion(): Promise<{ readonly product: string; readonly jsVersion: string }> {
  if (!main?.browser) throw new Error('There is no browser');
  return main.browser.devTools.send('Browser.getVersion', {});
}

/** Opens a web page in a separate window, which closes with the application. */
export async function openForeignWindow(options: ForeignWindowOptions): Promise<ForeignWindow> {
  const devTools = main?.browser?.devTools;
  if (!devTools) throw new Error('There is no browser to open a window with');
  return openForeignPage(devTools, options);
}
