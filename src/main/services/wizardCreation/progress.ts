import type { CreationNews } from '#shared/types/contract/creation';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { sendToWindow } from '../../channels';
import type { ShellWindow } from '../../shell';

/** Of a download, the console keeps each quarter; what lies between is news for a moment only. */
export function isIntermediateProgress(text: string): boolean {
  const percent = Number(/\b(\d{1,3})%\s*$/.exec(text)?.[1] ?? 0);
  return (percent < 100 && percent % 25 !== 0) || /\(\d+(?:\.\d+)?\s*MB\)\s*$/i.test(text);
}

/** Tells the window that asked for a server how far it is. A creation that was cancelled says nothing more. */
export class CreationProgress {
  constructor(
    private readonly serverId: string,
    private readonly window: ShellWindow | undefined,
    private readonly signal: AbortSignal,
  ) {}

  tell(news: CreationNews): void {
    if (this.signal.aborted) return;
    sendToWindow(this.window, IPC_CHANNELS.WIZARD_CREATION_UI_UPDATE, { serverId: this.serverId, ...news });
  }

  /** What is being done at this moment, in the words that the player reads. */
  say(message: string): void {
    this.tell({ kind: 'detail', message });
    if (!isIntermediateProgress(message)) this.tell({ kind: 'console', message });
  }
}
