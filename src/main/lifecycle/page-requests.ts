import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { handle, listen } from '../channels';
import { type Desktop, writeClipboard } from '../shell';

let desktop: Desktop | undefined;

const isWebAddress = (url: string): boolean =>
  URL.canParse(url) && ['http:', 'https:'].includes(new URL(url).protocol);

/** Opens a web address in the user's browser. Addresses of any other kind are ignored. */
export async function openLink(url: string): Promise<void> {
  if (isWebAddress(url)) await desktop?.openLink(url);
}

/** Registers the handlers for links, the clipboard and the messages that the page logs. */
export function registerPageRequests(currentDesktop: Desktop): void {
  desktop = currentDesktop;
  handle('open-external', async (_event, url) => {
    try {
      await openLink(url);
    } catch (error) {
      const reason = error instanceof Error && error.message ? error.message : 'Unknown error';
      throw new Error(`Failed to open URL: ${reason}`);
    }
  });
  handle(IPC_CHANNELS.CLIPBOARD_WRITE, async (_event, text) => {
    try {
      await writeClipboard(text);
      return { success: true };
    } catch {
      return { success: false, message: 'Failed to write to clipboard' };
    }
  });
  // Notices that the user saw are logged too, so that support can match them with what the host did.
  listen(IPC_CHANNELS.LOG_TOAST_MESSAGE, (_event, text) => {
    if (typeof text !== 'string' || !text.trim()) return;
    process.stdout.write(text.endsWith('\n') ? text : `${text}\n`);
  });
}
