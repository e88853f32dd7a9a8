/** The dialogs that any screen can ask for without knowing who shows them. */
export type DialogName =
  | 'settings'
  | 'close-behavior'
  | 'edit-server'
  | 'playit-ping'
  | 'login'
  | 'my-account'
  | 'unsent-play'
  | 'client-launch'
  | 'who-plays'
  | 'help'
  | 'diagnostics'
  | 'upload-app-logs'
  | 'whats-new'
  | 'link-server';

const OPEN_DIALOG = 'OPEN_DIALOG';

export const openDialog = (dialog: DialogName): void => {
  dispatchEvent(new CustomEvent(OPEN_DIALOG, { detail: dialog }));
};

/** The returned function ends it. */
export function onOpenDialog(open: (dialog: DialogName) => void): () => void {
  const listener = (event: Event) => {
    if (event instanceof CustomEvent) open(event.detail);
  };
  addEventListener(OPEN_DIALOG, listener);
  return () => removeEventListener(OPEN_DIALOG, listener);
}
