import { application } from '../application';
import { listen, sendToWindow } from '../channels';
import type { ShellWindow } from '../shell';
import type { Host } from './host';

let hasUnsavedChanges = false;

/** The page tells when it holds changes that would go with it, and that the user has decided about them. */
export function hearAboutUnsavedChanges({ quit }: Host): void {
  listen('UNSAVED_CHANGES', (_event, exist) => {
    hasUnsavedChanges = exist === true;
  });
  listen('QUIT_DECIDED', () => quit());
}

/** Whether the page holds changes that are lost when the application ends. */
export const holdsUnsavedChanges = (): boolean => hasUnsavedChanges;

/** With a page, its changes are gone, and nobody is left to answer for them. */
export function forgetUnsavedChanges(): void {
  hasUnsavedChanges = false;
}

/** Quits for a user at the desktop. What is not saved in the window is decided about first. */
export function quitOrAsk({ quit }: Host, window: ShellWindow | undefined): void {
  if (!hasUnsavedChanges || !window || application.isQuiting) {
    quit();
    return;
  }
  window.show().catch((error) => console.error('[Window] It cannot be shown:', error));
  sendToWindow(window, 'ASK_BEFORE_QUIT');
}
