import { OPEN_DIALOG } from '../../../lib/dialog-events';
import { openPage } from '../../../lib/open-page';

const DIALOG = 'dialog:';

/**
 * The dialogs that an announcement may open; the account dialog also with one of its tabs. The others need
 * data.
 */
const DIALOGS: readonly string[] = [
  'settings',
  'help',
  'whats-new',
  'diagnostics',
  'upload-app-logs',
  'keyboard-shortcuts',
  'my-account',
  'user-dashboard',
  'login',
];

/** Runs the action of an announcement's button. */
export function followAction(url: string): void {
  if (!url.startsWith(DIALOG)) {
    void openPage(url);
    return;
  }
  const detail = url.slice(DIALOG.length);
  const [name = ''] = detail.split(':');
  if (DIALOGS.includes(name)) dispatchEvent(new CustomEvent(OPEN_DIALOG, { detail }));
}
