import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { handle, listen } from '../channels';
import { type Desktop, writeClipboard } from '../shell';

let desktop: Desktop | undefined;

const isWebAddress = (url: string): boolean =>
  URL.canParse(url) && ['http:', 'https:'].includes(new URL(url).protocol);

/** Opens a web address in the user's browser. Anything else that a page asks for is not opened. */
export async function openLink(url: string): Promise<void> {
  if (isWebAddress(url)) await desktop?.openLink(url);
}

/** The small things that a page asks of the desktop. */
export function registerPageRequests(of: Desktop): void {
  desktop = of;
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
  // What the user was told belongs into the log beside what the host did.
  listen(IPC_CHANNELS.LOG_TOAST_MESSAGE, (_event, text) => {
    if (typeof text !== 'string' || !text.trim()) return;
    process.stdout.write(text.endsWith('\n') ? text : `${text}\n`);
  });
}
