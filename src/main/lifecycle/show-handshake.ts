/** How long the host waits for the page to paint after all its data was sent. */
export const SHOW_GRACE_MS = 2500;

interface Parts {
  /** The application was started in the background, so the window stays hidden until the user opens it. */
  readonly hidden: boolean;
  readonly askPage: () => void;
  readonly show: () => void;
}

/**
 * Shows the window once, after its page has its data and has painted, so that the user never sees an
 * unfinished page. If the page does not answer, the window is shown after `SHOW_GRACE_MS`.
 */
export class ShowHandshake {
  #done = false;
  #filled = false;
  #pageReady = false;
  #grace: NodeJS.Timeout | undefined;

  constructor(private readonly parts: Parts) {}

  /** All data for the page was sent, or could not be loaded. */
  filled(): void {
    if (this.parts.hidden || this.#done) return;
    this.#filled = true;
    this.parts.askPage();
    if (this.#pageReady) this.#show();
    else this.#grace ??= setTimeout(() => this.#show(), SHOW_GRACE_MS);
  }

  /** The page has painted. This can happen before the host asks for it. */
  pageReady(): void {
    this.#pageReady = true;
    if (this.#filled) this.#show();
  }

  /** The window was shown or closed, so no timer may show it any more. */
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
