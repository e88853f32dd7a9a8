import type { ForeignWindow, ForeignWindowOptions, MainWindowOptions, ShellWindow } from '../types';
import { openForeign } from './foreign-window';
import { MainWindow } from './main-window';

let main: MainWindow | undefined;

/** Opens the window with the user interface, unseen until it is shown. Answers as soon as its browser runs. */
export async function openMainWindow(options: MainWindowOptions): Promise<ShellWindow> {
  const window = new MainWindow(options);
  await window.open();
  main = window;
  return window;
}

/** Puts text on the clipboard, whether or not the window has the focus. */
export async function writeClipboard(text: string): Promise<void> {
  if (!main) throw new Error('There is no window to reach the clipboard through');
  await main.copy(text);
}

/** Which browser shows the window, such as "Chrome/131.0.6778.33", and the version of its script engine. */
export async function browserVersion(): Promise<{ readonly product: string; readonly jsVersion: string }> {
  if (!main?.browser) throw new Error('There is no browser');
  return main.browser.devTools.send('Browser.getVersion', {});
}

/** Opens a page of the web in a window of its own. It closes with the application. */
export async function openForeignWindow(options: ForeignWindowOptions): Promise<ForeignWindow> {
  const devTools = main?.browser?.devTools;
  if (!devTools) throw new Error('There is no browser to open a window with');
  return openForeign(devTools, options);
}
