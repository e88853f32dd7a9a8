import { randomUUID } from 'node:crypto';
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

/** Some systems hand one click over twice. Whoever clicks again does so later. */
const REPEAT_MS = 1000;

/** Hands links to the page, and keeps those that come while no page listens. */
export class DeepLinks {
  #last: { readonly url: string; readonly at: number } | undefined;
  #waiting: string[] = [];
  #window: ShellWindow | undefined;
  /** Links with tokens, by what the page was told in their place. */
  readonly #secret = new Map<string, string>();

  /** The link behind what the page was told. */
  readonly wholeLink = (told: string): string => this.#secret.get(told) ?? told;

  handleDeepLink(url: string | undefined, now = performance.now()): void {
    if (!url) return;
    const isRepeat = url === this.#last?.url && now - this.#last.at < REPEAT_MS;
    this.#last = { url, at: now };
    if (isRepeat) return;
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
      sendToWindow(this.#window, IPC_CHANNELS.SUPABASE_AUTH_CALLBACK, this.#withoutTokens(url));
    }
  }

  #withoutTokens(url: string): string {
    if (!url.includes('refresh_token=')) return url;
    const told = `${DEEP_LINK_SCHEME}://auth-callback?link=${randomUUID()}`;
    this.#secret.set(told, url);
    return told;
  }
}
