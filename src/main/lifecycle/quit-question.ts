import { application } from '../application';
import { listen, sendToWindow } from '../channels';
import type { ShellWindow } from '../shell';
import type { Host } from './host';

let hasUnsavedChanges = false;

/** The page reports whether it holds unsaved changes, and when the user has decided about them. */
export function listenForUnsavedChanges({ quit }: Host): void {
  listen('UNSAVED_CHANGES', (_event, exist) => {
    hasUnsavedChanges = exist === true;
  });
  listen('QUIT_DECIDED', () => quit());
}

/** Whether quitting now would lose changes that the user has not saved. */
export const holdsUnsavedChanges = (): boolean => hasUnsavedChanges;

/** Call when the page is gone: its unsaved changes are gone too. */
export function resetUnsavedChanges(): void {
  hasUnsavedChanges = false;
}

/** Quits, but asks the user first when the window holds unsaved changes. */
export function quitOrAsk({ quit }: Host, window: ShellWindow | undefined): void {
  if (!hasUnsavedChanges || !window || application.isQuiting) {
    quit();
    return;
  }
  window.show().catch((error) => console.error('[Window] Could not show the window:', error));
  sendToWindow(window, 'ASK_BEFORE_QUIT');
}
