import { randomUUID } from 'node:crypto';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { isLink, LINK_SCHEME } from '../application';
import { sendToWindow } from '../channels';
import type { ShellWindow } from '../shell';

/** The first link of our scheme on a command line. */
export function extractDeepLinkFromArgv(argv: readonly string[] | undefined): string | undefined {
  return argv?.find((argument) => typeof argument === 'string' && isLink(argument));
}

/** Some systems deliver one click twice within a moment. */
const REPEAT_MS = 1000;

/** Passes deep links to the page, and queues them until the page listens. */
export class DeepLinks {
  #last: { readonly url: string; readonly at: number } | undefined;
  #waiting: string[] = [];
  #window: ShellWindow | undefined;
  /** Links that contain tokens, by the link that the page received instead. */
  readonly #linksWithTokens = new Map<string, string>();

  /** The original link, tokens included, for a link that the page received. */
  readonly originalLink = (replacement: string): string =>
    this.#linksWithTokens.get(replacement) ?? replacement;

  handleDeepLink(url: string | undefined, now = performance.now()): void {
    if (!url) return;
    const isRepeat = url === this.#last?.url && now - this.#last.at < REPEAT_MS;
    this.#last = { url, at: now };
    if (isRepeat) return;
    this.#waiting.push(url);
    this.#deliver();
  }

  /** Call with the window once its page listens, and with undefined when its page is gone. */
  pageListens(window: ShellWindow | undefined): void {
    this.#window = window;
    this.#deliver();
  }

  #deliver(): void {
    if (!this.#window || this.#window.destroyed) return;
    for (const url of this.#waiting.splice(0)) {
      sendToWindow(this.#window, IPC_CHANNELS.SUPABASE_AUTH_CALLBACK, this.#withoutTokens(url));
    }
  }

  #withoutTokens(url: string): string {
    if (!url.includes('refresh_token=')) return url;
    const replacement = `${LINK_SCHEME}://auth-callback?link=${randomUUID()}`;
    this.#linksWithTokens.set(replacement, url);
    return replacement;
  }
}
