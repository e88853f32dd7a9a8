import { abortable } from '#node/cancellation';
import { FailureError } from '#node/failure';
import { request } from '#node/http';
import { services } from '#node/services';
import type { ForeignWindow, openForeignWindow } from '../../../shell';
import type { MinecraftSignIn, SignedIn } from './microsoft';
import { outsideTroubleOf } from './outside-trouble';

/** Lets the user sign in on Microsoft's own pages. There is one such window at a time. */
export class SignInWindow {
  #window: Promise<ForeignWindow> | undefined;

  constructor(
    private readonly open: typeof openForeignWindow,
    private readonly signIn: MinecraftSignIn,
  ) {}

  async ask(): Promise<SignedIn> {
    if (this.#window) {
      await (await this.#window).show().catch(() => {}); // it may have closed a moment ago
      throw new FailureError('microsoftPageOpen');
    }
    const { start, end } = this.signIn.pages();
    this.#window = checkIsReachable(start).then(() =>
      this.open({ url: start, width: 520, height: 700, allowedHosts: services().microsoft.hosts }),
    );
    try {
      const window = await this.#window;
      const code = await codeFrom(window, end).finally(() => window.close());
      return await this.signIn.withCode(code);
    } finally {
      this.#window = undefined;
    }
  }
}

const PATIENCE_MS = 10_000;

/** Without a network, the window would show nothing but an error of the browser. Any answer will do. */
async function checkIsReachable(page: string): Promise<void> {
  const signal = AbortSignal.timeout(PATIENCE_MS);
  try {
    const { body } = await abortable(request(new URL(page).origin, { method: 'HEAD', signal }), signal);
    await body.dump();
  } catch (error) {
    throw outsideTroubleOf(error) ?? new FailureError('microsoftUnreachable', undefined, { cause: error });
  }
}

/** Waits until the pages lead to their end, which carries the code or the reason why there is none. */
function codeFrom(window: ForeignWindow, end: string): Promise<string> {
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
