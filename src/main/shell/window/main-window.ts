import { existsSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { messageOf } from '#node/errors';
import { SerialQueue } from '#node/serial-queue';
import { services } from '#node/services';
import type { ToPage } from '#shared/types/core/bridge-protocol';
import { application, switchValue } from '../../application';
import type { MainWindowOptions, NativeWindow, PageHost, ShellWindow } from '../types';
import { type Browser, browserEnvironment, startBrowser } from './browser';
import { deferred } from './deferred';
import { PageSession } from './devtools';
import { findBrowsers, profileDirOf } from './find-browser';
import { minimising, Screen } from './native-window';
import { Page } from './page';
import { contentSecurityPolicy, PageServer, unencryptedOrigins } from './page-server';
import { freeProfile, prepareProfile } from './profile';
import { openStartPage, type StartPage } from './start-page';
import { browserSwitches } from './switches';
import { type OpenedPage, onlyPage } from './targets';

/** A browser that lived longer than this did not end because of how it was started. */
const QUICK_DEATH_MS = 30_000;
/** So many quick deaths in a row may be an accident. After them, each pause is twice as long as the one before. */
const DEATHS_WITHOUT_PAUSE = 3;
const FIRST_PAUSE_MS = 5000;
const LONGEST_PAUSE_MS = 5 * 60_000;
/** A page that crashes more often than this in one browser gets another browser. */
const MAX_CRASHES = 3;

let lastId = 0;

export const pauseAfter = (deaths: number): number =>
  deaths <= DEATHS_WITHOUT_PAUSE
    ? 0
    : Math.min(FIRST_PAUSE_MS * 2 ** (deaths - DEATHS_WITHOUT_PAUSE - 1), LONGEST_PAUSE_MS);

/** What a browser complained of last; all of them complain of the session bus. */
const lastComplaint = (output: string): string =>
  output.split('\n').findLast((line) => line.trim() && !line.includes('dbus')) ?? '';

/** Hands a link to the user's own browser of the same make. */
async function openInOwnBrowser(program: string, url: string): Promise<void> {
  const { openWith } = await import('../native/macos');
  await openWith(program, url).catch((error) => console.error('[Window] A link was not opened:', error));
}

/** One browser with the page in it. Another one follows when it dies. */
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
  #isFirst = true;
  /** Closed on purpose: when the browser ends, so does the window. */
  #closing = false;
  /** Hidden where that takes closing the browser. */
  #away = false;
  #icon: string;
  #bridge = '';
  /** The one that last came up stands first. */
  #programs: readonly string[] = [];
  #screen: Screen | undefined;
  readonly #server: PageServer;
  /** Showing and hiding follow one another. */
  readonly #queue = new SerialQueue();
  /** Ends the pause before the next browser. */
  #wake: () => void = () => {};
  /** Settled by `load`. */
  readonly #host = deferred<PageHost>();
  readonly #finished = deferred<void>();

  constructor(private readonly options: MainWindowOptions) {
    this.#icon = options.iconPath;
    this.#server = new PageServer(options.pageDir, contentSecurityPolicy(unencryptedOrigins(services())));
  }

  /** Answers when a browser has come up, and fails when none does. The page comes with `load`. */
  async open(): Promise<void> {
    const { options } = this;
    const { platform, env } = process;
    this.#programs = findBrowsers({ platform, env, exists: existsSync });
    const bridge = readFile(options.bridgeScript, 'utf8');
    this.#screen = await Screen.open(options.backgroundColor);
    const { display } = this.#screen;
    if (display === 'none') console.log('[Window] There is no display: the window runs unseen.');
    this.#away = display === 'wayland' && options.startsHidden === true;
    try {
      this.#bridge = await bridge;
      void this.#stayOpen(this.#away ? undefined : await this.#start());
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

  /** The browser, while there is one. */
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
    this.#away = false;
    this.#wake();
    return this.#queue.run(() => this.#applyVisibility());
  }

  hide(): Promise<void> {
    this.visible = false;
    return this.#queue.run(() => this.#applyVisibility());
  }

  async minimize(): Promise<void> {
    const run = this.#run;
    if (run) await minimising(run.browser, (await run.target).id).hide();
  }

  async setIcon(pngPath: string): Promise<void> {
    this.#icon = pngPath;
    await (await this.#run?.native)?.setIcon(pngPath);
  }

  async destroy(): Promise<void> {
    this.#closing = true;
    this.#wake();
    if (this.destroyed) return;
    await this.#run?.browser.close();
    await this.#finished.promise;
  }

  /** Starts the first of the browsers that comes up. */
  async #start(): Promise<Run> {
    let failure: unknown;
    for (const program of this.#programs) {
      try {
        const run = await this.#startWith(program);
        this.#programs = [program, ...this.#programs.filter((other) => other !== program)];
        return run;
      } catch (error) {
        failure ??= error; // that of the best one tells most
        if (this.#closing) break;
      }
    }
    throw failure;
  }

  async #startWith(program: string): Promise<Run> {
    const { options } = this;
    const { platform, env } = process;
    const screen = this.#screen as Screen;
    const profileDir = profileDirOf(program, options.profileDir, { env, exists: existsSync });
    const [isFirst, environment, startPage] = await Promise.all([
      freeProfile(profileDir).then(() => prepareProfile(profileDir)),
      browserEnvironment(),
      openStartPage(screen.display, options.backgroundColor),
    ]);
    const switches = browserSwitches({
      platform,
      display: screen.display,
      isRoot: process.getuid?.() === 0,
      profileDir,
      isFirst,
      startPage: startPage.url,
      windowClass: application.name.toLowerCase(),
      debuggingPort: switchValue(application.argv, 'remote-debugging-port'),
    });
    const browser = await startBrowser(program, switches, environment).catch((error) => {
      startPage.close();
      throw error;
    });
    void browser.ended.then(startPage.close);
    const target = onlyPage(browser.devTools, {
      developerTools: options.developerTools,
      // Only macOS takes our browser for that of the user.
      ...(platform === 'darwin' && { linkArrived: (url) => void openInOwnBrowser(program, url) }),
    });
    const native = screen.windowOf(browser, target, application.name);
    // The rest of the host keeps this thread busy while it loads: by then somebody must be looking for the window.
    void screen.looksForWindows().then(options.called);
    const run: Run = { browser, target, native, startPage, crashes: 0, shown: false };
    this.#run = run;
    if (this.#closing) void browser.close();
    this.#dress(run).catch((error) => {
      if (run === this.#run)
        console.warn('[Window] The window lacks its icon or its limits:', messageOf(error));
    });
    await browser.comesUp(target);
    // This fails when the browser ends, which is noticed elsewhere.
    this.#openPage(run).catch(() => {});
    return run;
  }

  /**
   * Keeps a browser running until the window is closed for good. Servers run on whatever becomes of browsers, so one
   * that keeps ending is tried again after longer and longer pauses, or as soon as somebody wants to see the window.
   */
  async #stayOpen(first: Run | undefined): Promise<void> {
    let run = first;
    let deaths = 0;
    while (!this.#closing) {
      if (this.#away) await this.#rest();
      if (this.#closing) break;
      const startedAt = performance.now();
      const complaint = await this.#live(run);
      run = undefined;
      this.#run = undefined;
      this.#isFirst = false;
      if (this.#closing || application.isQuiting) break;
      void this.#host.promise.then((host) => host.left(this));
      if (this.#away) continue;
      deaths = performance.now() - startedAt < QUICK_DEATH_MS ? deaths + 1 : 1;
      const pauseMs = pauseAfter(deaths);
      const when = pauseMs ? `opens again in ${pauseMs / 1000} s, or when it is asked for` : 'opens again';
      console.warn(`[Window] The window broke off and ${when}. ${complaint}`.trim());
      if (pauseMs) await this.#rest(pauseMs);
    }
    this.destroyed = true;
    this.visible = false;
    void this.#screen?.close();
    this.#finished.resolve();
    void this.#host.promise.then((host) => host.closed(this));
  }

  /** Answers when the browser has ended, or could not be started, with the reason. */
  async #live(run: Run | undefined): Promise<string> {
    try {
      const { browser } = run ?? (await this.#start());
      return lastComplaint(await browser.ended);
    } catch (error) {
      return messageOf(error);
    }
  }

  /** Waits until somebody wants to see the window, or until the time is over. */
  async #rest(ms?: number): Promise<void> {
    const { promise, resolve } = deferred<void>();
    this.#wake = resolve;
    const timer = ms === undefined ? undefined : setTimeout(resolve, ms);
    await promise;
    clearTimeout(timer);
  }

  async #openPage(run: Run): Promise<void> {
    const { options } = this;
    const { devTools } = run.browser;
    const { id, sessionId } = await run.target;
    // Another window of the same browser would keep it alive without the page.
    devTools.on('Target.detachedFromTarget', (detached) => {
      if (detached.sessionId === sessionId) void run.browser.close();
    });
    const host = await this.#host.promise;
    run.page = new Page(new PageSession(devTools, sessionId), id, {
      title: options.title,
      server: this.#server,
      bridge: this.#bridge,
      developerTools: options.developerTools,
      said: (message) => host.receive(this, message),
      openLink: (url) => host.openLink(url),
      loaded: () => {
        run.startPage.close();
        host.loaded(this);
        if (application.isPackaged && process.platform === 'darwin') this.#holdPage();
        if (this.visible && !run.shown) void this.show();
      },
      left: () => host.left(this),
      mayClose: () => {
        const may = host.mayClose(this);
        if (may) setImmediate(() => void this.destroy());
        return may;
      },
      crashed: () => {
        run.crashes += 1;
        console.warn('[Window] The page crashed and loads again.');
        if (run.crashes > MAX_CRASHES) void run.browser.close();
        else void run.page?.load().catch(() => {});
      },
    });
    await run.page.open();
  }

  /** Homebrew replaces the application's files while the application runs. */
  #holdPage(): void {
    this.#server
      .hold()
      .catch((error) => console.warn('[Window] The page is not in memory:', messageOf(error)));
  }

  async #dress(run: Run): Promise<void> {
    // The first window is about to be shown, unless it starts in the background; later ones are as the one before.
    const isHidden = () => !this.visible && (this.options.startsHidden || !this.#isFirst);
    // Windows takes seconds until it can hide a window altogether.
    if (process.platform === 'win32' && isHidden()) await this.minimize();
    const native = await run.native;
    if (isHidden()) await native.hide();
    const { width, height } = this.options.minimumSize;
    await Promise.all([native.setIcon(this.#icon), native.setMinimumSize(width, height)]);
  }

  /** Does to the window what was asked for last. */
  async #applyVisibility(): Promise<void> {
    const run = this.#run;
    if (!run) return; // the next browser's window gets it
    try {
      if (!this.visible && this.#screen?.display === 'wayland') {
        // A minimised window could only be brought back by hand, and stays in sight of the user until then.
        this.#away = true;
        return await run.browser.close();
      }
      const native = await run.native;
      if (!this.visible) return await native.hide();
      run.shown = true;
      await native.show();
      await run.page?.focus();
    } catch (error) {
      if (run === this.#run) console.warn('[Window] Showing or hiding failed:', messageOf(error));
    }
  }
}
