import { abortable, timeLimit } from '#node/cancellation';
import { FailureError } from '#node/failure';
import { request } from '#node/http';
import { services } from '#node/services';
import type { ForeignWindow, openForeignWindow } from '../../../shell';
import { environmentFailureOf } from './environment-failures';
import type { MinecraftSignIn, SignedIn } from './microsoft';

/** Opens Microsoft's sign-in page in a window. Only one such window can be open. */
export class SignInWindow {
  #window: Promise<ForeignWindow> | undefined;
  /** Set after the page has closed, while Microsoft's and Minecraft's services complete the sign-in. */
  #completing: Promise<SignedIn> | undefined;

  constructor(
    private readonly open: typeof openForeignWindow,
    private readonly signIn: MinecraftSignIn,
  ) {}

  /** `onPageDone` is called when the user has signed in on the page. */
  async ask(onPageDone?: () => void): Promise<SignedIn> {
    if (this.#completing) return this.#completing;
    if (this.#window) {
      await (await this.#window).show().catch(() => {}); // the window may have been closed a moment ago
      throw new FailureError('microsoftPageOpen');
    }
    const { start, end } = this.signIn.pages();
    this.#window = checkIsReachable(start).then(() =>
      this.open({ url: start, width: 520, height: 700, allowedHosts: services().microsoft.hosts }),
    );
    try {
      const window = await this.#window;
      const code = await waitForCode(window, end).finally(() => window.close());
      this.#completing = this.signIn.withCode(code);
      onPageDone?.();
      return await this.#completing;
    } finally {
      this.#window = undefined;
      this.#completing = undefined;
    }
  }
}

const TIMEOUT_MS = 10_000;

/** Throws without a network, because the window would only show a browser error. Any HTTP answer is enough. */
async function checkIsReachable(page: string): Promise<void> {
  const signal = timeLimit(TIMEOUT_MS);
  try {
    const { body } = await abortable(request(new URL(page).origin, { method: 'HEAD', signal }), signal);
    await body.dump();
  } catch (error) {
    throw (
      environmentFailureOf(error) ?? new FailureError('microsoftUnreachable', undefined, { cause: error })
    );
  }
}

/** Waits until the pages lead to their final address, which contains the code or an error. */
function waitForCode(window: ForeignWindow, end: string): Promise<string> {
  return new Promise((resolve, reject) => {
    const giveUp = () => reject(new FailureError('microsoftPageClosed'));
    window.onPage((url) => {
      const { origin, pathname, searchParams } = new URL(url);
      if (origin + pathname !== end) return;
      const code = searchParams.get('code');
      const error = searchParams.get('error');
      if (code) resolve(code);
      else if (error === 'access_denied') giveUp();
      else {
        const detail = searchParams.get('error_description') ?? error ?? 'no code';
        reject(new FailureError('microsoftRefuses', { detail }));
      }
    });
    void window.closed.then(giveUp);
  });
}
