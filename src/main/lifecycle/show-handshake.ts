/** How long a page may take to say that it can be looked at, once everything was sent to it. */
export const SHOW_GRACE_MS = 2500;

interface Parts {
  /** Started in the background: the window waits until the user asks for it. */
  readonly hidden: boolean;
  readonly askPage: () => void;
  readonly show: () => void;
}

/**
 * Shows the window once, when it is filled and its page has painted, so that nobody sees it half ready. A page
 * that never answers is shown after a short grace.
 */
export class ShowHandshake {
  #done = false;
  #filled = false;
  #pageReady = false;
  #grace: NodeJS.Timeout | undefined;

  constructor(private readonly parts: Parts) {}

  /** Everything that the page needs was sent, or could not be. */
  filled(): void {
    if (this.parts.hidden || this.#done) return;
    this.#filled = true;
    this.parts.askPage();
    if (this.#pageReady) this.#show();
    else this.#grace ??= setTimeout(() => this.#show(), SHOW_GRACE_MS);
  }

  /** The page says that it may be shown; that can come before it was asked. */
  pageReady(): void {
    this.#pageReady = true;
    if (this.#filled) this.#show();
  }

  /** The window was shown or is gone: nothing is left to do. */
  end(): void {
    this.#done = true;
    clearTimeout(this.#grace);
  }

  #show(): void {
    if (this.#done) return;
    this.end();
    this.parts.show();
  }
}
