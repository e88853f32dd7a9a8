import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { sendToWindow } from '../channels';
import type { ShellWindow } from '../shell';

export const DEEP_LINK_SCHEME = 'vezorivarive';

/** The first link of our scheme on a command line. */
export function extractDeepLinkFromArgv(argv: readonly string[] | undefined): string | undefined {
  return argv?.find(
    (argument) => typeof argument === 'string' && argument.startsWith(`${DEEP_LINK_SCHEME}:`),
  );
}

/** Hands links to the page, and keeps those that come while no page listens. */
export class DeepLinks {
  #last: string | undefined;
  #waiting: string[] = [];
  #window: ShellWindow | undefined;

  /** The system hands some links over twice; an immediate repeat counts as one. */
  handleDeepLink(url: string | undefined): void {
    if (!url || url === this.#last) return;
    this.#last = url;
    this.#waiting.push(url);
    this.#deliver();
  }

  /** The page of this window listens from now on; without a window, none does. */
  pageListens(window: ShellWindow | undefined): void {
    this.#window = window;
    this.#deliver();
  }

  #deliver(): void {
    if (!this.#window || this.#window.destroyed) return;
    for (const url of this.#waiting.splice(0)) {
      sendToWindow(this.#window, IPC_CHANNELS.SUPABASE_AUTH_CALLBACK, url);
    }
  }
}
