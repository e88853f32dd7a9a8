import { existsSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { abortableSleep } from '#node/cancellation';
import { messageOf } from '#node/errors';
import { SerialQueue } from '#node/serial-queue';
import { services } from '#node/services';
import type { ToPage } from '#shared/types/core/bridge-protocol';
import { application, switchValue } from '../../application';
import type { MainWindowOptions, NativeWindow, PageHost, ShellWindow } from '../types';
import { type Browser, browserEnvironment, startBrowser } from './browser';
import { deferred } from './deferred';
import { BrowserGoneError, PageSession } from './devtools';
import { findBrowsers, profileDirOf } from './find-browser';
import { createMinimisingWindow, Screen } from './native-window';
import { Page } from './page';
import { contentSecurityPolicy, PageServer, unencryptedOrigins } from './page-server';
import { endLeftoverBrowser, prepareProfile } from './profile';
import { openStartPage, type StartPage } from './start-page';
import { browserSwitches } from './switches';
import { keepOnlyFirstPage, type OpenedPage } from './targets';

/** A browser that ran longer than this did not exit because of how it was started. */
const QUICK_EXIT_MS = 30_000;
/** This many quick exits in a row restart the browser without a pause. After that, each pause is twice as long. */
const EXITS_WITHOUT_PAUSE = 3;
const FIRST_PAUSE_MS = 5000;
const MAX_PAUSE_MS = 5 * 60_000;
/** After its own update, a browser restarts itself once and loses the connection. */
const PAUSES_BEFORE_RETRY_MS = [500, 1500, 3000];
/** After more crashes of the page in one browser process, the browser is restarted. */
const MAX_CRASHES = 3;

let lastId = 0;

export const getRestartPause = (quickExits: number): number =>
  quickExits <= EXITS_WITHOUT_PAUSE
    ? 0
    : Math.min(FIRST_PAUSE_MS * 2 ** (quickExits - EXITS_WITHOUT_PAUSE - 1), MAX_PAUSE_MS);

/** The last error that a browser printed, without the usual messages about D-Bus. */
const getLastError = (output: string): string =>
  output.split('\n').findLast((line) => line.trim() && !line.includes('dbus')) ?? '';

/** Opens an address in the user's own browser of the same kind. */
async function openInOwnBrowser(program: string, url: string): Promise<void> {
  const { openWith } = await import('../native/macos');
  await openWith(program, url).catch((error) => console.error('[Window] Could not open a link:', error));
}

/** A browser process with its page. It is replaced when it exits. */
interface Run {
  readonly browser: Browser;
  readonly target: Promise<OpenedPage>;
  readonly native: Promise<NativeWindow>;
  readonly startPage: StartPage;
  page?: Page;
  crashes: number;
  shown: boolean;
}

export class MainWindow implements ShellWindow {
  readonly id = ++lastId;
  destroyed = false;
  visible = false;
  #run: Run | undefined;
  #isFirstBrowser = true;
  /** Whether the window is being closed for good, so that its browser is not restarted. */
  #closing = false;
  /** Whether the window is hidden by closing its browser. */
  #isClosedToHide = false;
  #icon: string;
  #bridge = '';
  /** The installed browsers. The last one that worked comes first. */
  #programs: readonly string[] = [];
  #screen: Screen | undefined;
  readonly #server: PageServer;
  /** Showing and hiding run one after another. */
  readonly #queue = new SerialQueue();
  /** Ends the pause before the browser is restarted. */
  #endPause: () => void = () => {};
  /** Resolved by `load`. */
  readonly #host = deferred<PageHost>();
  readonly #finished = deferred<void>();

  constructor(private readonly options: MainWindowOptions) {
    this.#icon = options.iconPath;
    this.#server = new PageServer(options.pageDir, contentSecurityPolicy(unencryptedOrigins(services())));
  }

  /** Resolves when a browser runs, and throws when none can be started. `load` then loads the page. */
  async open(): Promise<void> {
    const { options } = this;
    const { platform, env } = process;
    this.#programs = findBrowsers({ platform, env, exists: existsSync });
    const bridge = readFile(options.bridgeScript, 'utf8');
    this.#screen = await Screen.open(options.backgroundColor);
    const { display } = this.#screen;
    if (display === 'none') console.log('[Window] There is no display, so the window runs in headless mode.');
    this.#isClosedToHide = display === 'wayland' && options.startsHidden === true;
    try {
      this.#bridge = await bridge;
      void this.#stayOpen(this.#isClosedToHide ? undefined : await this.#start());
    } catch (error) {
      this.destroyed = true;
      this.#finished.resolve();
      void this.#screen.close();
      throw error;
    }
  }

  load(host: PageHost): void {
    this.#host.resolve(host);
  }

  /** The current browser process. */
  get browser(): Browser | undefined {
    return this.#run?.browser;
  }

  post(message: ToPage): void {
    this.#run?.page?.post(message);
  }

  async copy(text: string): Promise<void> {
    const page = this.#run?.page;
    if (!page) throw new Error('There is no page to reach the clipboard through');
    await page.copy(text);
  }

  show(): Promise<void> {
    this.visible = true;
    this.#isClosedToHide = false;
    this.#endPause();
    return this.#queue.run(() => this.#applyVisibility());
  }

  hide(): Promise<void> {
    this.visible = false;
    return this.#queue.run(() => this.#applyVisibility());
  }

  async minimize(): Promise<void> {
    const run = this.#run;
    if (run) await createMinimisingWindow(run.browser, (await run.target).id).hide();
  }

  async setIcon(pngPath: string): Promise<void> {
    this.#icon = pngPath;
    await (await this.#run?.native)?.setIcon(pngPath);
  }

  async destroy(): Promise<void> {
    this.#closing = true;
    this.#endPause();
    if (this.destroyed) return;
    await this.#run?.browser.close();
    await this.#finished.promise;
  }

  /** Starts the installed browsers in turn until one works. */
  async #start(): Promise<Run> {
    let failure: unknown;
    for (const program of this.#programs) {
      try {
        const run = await this.#startRepeatedly(program);
        this.#programs = [program, ...this.#programs.filter((other) => other !== program)];
        return run;
      } catch (error) {
        failure ??= error; // the first browser is the preferred one, so its error is reported
        if (this.#closing) break;
      }
    }
    throw failure;
  }

  async #startRepeatedly(program: string): Promise<Run> {
    for (const pause of PAUSES_BEFORE_RETRY_MS) {
      try {
        return await this.#startWith(program);
      } catch (error) {
        if (this.#closing || !(error instanceof BrowserGoneError)) throw error;
        console.warn('[Window] The browser will be started again:', error.message);
        await abortableSleep(pause);
      }
    }
    return this.#startWith(program);
  }

  async #startWith(program: string): Promise<Run> {
    const { options } = this;
    const { platform, env } = process;
    const screen = this.#screen as Screen;
    const profileDir = profileDirOf(program, options.profileDir, { env, exists: existsSync });
    const [isNewProfile, environment, startPage] = await Promise.all([
      endLeftoverBrowser(profileDir).then(() => prepareProfile(profileDir)),
      browserEnvironment(),
      openStartPage(screen.display, options.backgroundColor),
    ]);
    const switches = browserSwitches({
      platform,
      display: screen.display,
      isRoot: process.getuid?.() === 0,
      profileDir,
      isNewProfile,
      startPage: startPage.url,
      windowClass: application.name.toLowerCase(),
      debuggingPort: switchValue(application.argv, 'remote-debugging-port'),
    });
    const browser = await startBrowser(program, switches, environment).catch((error) => {
      startPage.close();
      throw error;
    });
    void browser.ended.then(startPage.close);
    const target = keepOnlyFirstPage(browser.devTools, {
      developerTools: options.developerTools,
      // Only macOS opens what is meant for the user's own browser in this browser process.
      ...(platform === 'darwin' && { linkArrived: (url) => void openInOwnBrowser(program, url) }),
    });
    const native = screen.windowOf(browser, target, application.name);
    // Loading the rest of the host blocks this thread, so the search for the window must start first.
    void screen.waitUntilSearching().then(options.onBrowserStarted);
    const run: Run = { browser, target, native, startPage, crashes: 0, shown: false };
    this.#run = run;
    if (this.#closing) void browser.close();
    this.#applyIconAndMinimumSize(run).catch((error) => {
      if (run === this.#run)
        console.warn("[Window] Could not set the window's icon or minimum size:", messageOf(error));
    });
    await browser.waitUntilReady(target);
    // Fails only when the browser exits, which `#stayOpen` handles.
    this.#openPage(run).catch(() => {});
    return run;
  }

  /**
   * Restarts the browser until the window is closed for good, because servers keep running without it.
   * After repeated quick exits there are growing pauses, which end when the user opens the window.
   */
  async #stayOpen(first: Run | undefined): Promise<void> {
    let run = first;
    let quickExits = 0;
    while (!this.#closing) {
      if (this.#isClosedToHide) await this.#pauseRestart();
      if (this.#closing) break;
      const startedAt = performance.now();
      const lastError = await this.#runBrowser(run);
      run = undefined;
      this.#run = undefined;
      this.#isFirstBrowser = false;
      if (this.#closing || application.isQuiting) break;
      void this.#host.promise.then((host) => host.left(this));
      if (this.#isClosedToHide) continue;
      quickExits = performance.now() - startedAt < QUICK_EXIT_MS ? quickExits + 1 : 1;
      const pauseMs = getRestartPause(quickExits);
      const when = pauseMs
        ? `will be restarted in ${pauseMs / 1000} s, or when the user opens the window`
        : 'will be restarted';
      console.warn(`[Window] The browser has ended and ${when}. ${lastError}`.trim());
      if (pauseMs) await this.#pauseRestart(pauseMs);
    }
    this.destroyed = true;
    this.visible = false;
    void this.#screen?.close();
    this.#finished.resolve();
    void this.#host.promise.then((host) => host.closed(this));
  }

  /** Resolves with the reason when the browser has exited or could not be started. */
  async #runBrowser(run: Run | undefined): Promise<string> {
    try {
      const { browser } = run ?? (await this.#start());
      return getLastError(await browser.ended);
    } catch (error) {
      return messageOf(error);
    }
  }

  /** Waits until the user opens the window, or until the time is over. */
  async #pauseRestart(ms?: number): Promise<void> {
    const { promise, resolve } = deferred<void>();
    this.#endPause = resolve;
    const timer = ms === undefined ? undefined : setTimeout(resolve, ms);
    await promise;
    clearTimeout(timer);
  }

  async #openPage(run: Run): Promise<void> {
    const { options } = this;
    const { devTools } = run.browser;
    const { id, sessionId } = await run.target;
    // Another window of the same browser would keep the process running without the page.
    devTools.on('Target.detachedFromTarget', (detached) => {
      if (detached.sessionId === sessionId) void run.browser.close();
    });
    const host = await this.#host.promise;
    run.page = new Page(new PageSession(devTools, sessionId), id, {
      title: options.title,
      server: this.#server,
      bridge: this.#bridge,
      developerTools: options.developerTools,
      onMessage: (message) => host.receive(this, message),
      openLink: (url) => host.openLink(url),
      loaded: () => {
        run.startPage.close();
        host.loaded(this);
        if (application.isPackaged && process.platform === 'darwin') this.#cachePage();
        if (this.visible && !run.shown) void this.show();
      },
      left: () => host.left(this),
      mayClose: () => {
        const isAllowed = host.mayClose(this);
        if (isAllowed) setImmediate(() => void this.destroy());
        return isAllowed;
      },
      crashed: () => {
        run.crashes += 1;
        console.warn('[Window] The page has crashed and will be reloaded.');
        if (run.crashes > MAX_CRASHES) void run.browser.close();
        else void run.page?.load().catch(() => {});
      },
    });
    await run.page.open();
  }

  /** Keeps the page's files in memory, because Homebrew replaces them while the application runs. */
  #cachePage(): void {
    this.#server
      .cacheFiles()
      .catch((error) =>
        console.warn("[Window] Could not load the page's files into memory:", messageOf(error)),
      );
  }

  async #applyIconAndMinimumSize(run: Run): Promise<void> {
    // The first window is shown soon, unless the application starts hidden. Later windows are shown or hidden
    // like the previous one.
    const isHidden = () => !this.visible && (this.options.startsHidden || !this.#isFirstBrowser);
    // Minimised first, because on Windows it takes seconds until a window can be hidden.
    if (process.platform === 'win32' && isHidden()) await this.minimize();
    const native = await run.native;
    if (isHidden()) await native.hide();
    const { width, height } = this.options.minimumSize;
    await Promise.all([native.setIcon(this.#icon), native.setMinimumSize(width, height)]);
  }

  /** Shows or hides the window, according to the last request. */
  async #applyVisibility(): Promise<void> {
    const run = this.#run;
    if (!run) return; // applied when the next browser has started
    try {
      if (!this.visible && this.#screen?.display === 'wayland') {
        // A minimised window could only be restored by hand, so the browser is closed instead.
        this.#isClosedToHide = true;
        return await run.browser.close();
      }
      const native = await run.native;
      if (!this.visible) return await native.hide();
      run.shown = true;
      await native.show();
      await run.page?.focus();
    } catch (error) {
      if (run === this.#run) console.warn('[Window] Could not show or hide the window:', messageOf(error));
    }
  }
}
