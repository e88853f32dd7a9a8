import { existsSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { messageOf } from '#node/errors';
import { SerialQueue } from '#node/serial-queue';
import { services } from '#node/services';
import type { ToPage } from '#shared/types/core/bridge-protocol';
import { application, switchValue } from '../../application';
import type { MainWindowOptions, NativeWindow, ShellWindow } from '../types';
import { type Browser, startBrowser } from './browser';
import { PageSession } from './devtools';
import { findBrowser } from './find-browser';
import { minimising, Screen } from './native-window';
import { Page } from './page';
import { contentSecurityPolicy, PageServer, unencryptedOrigins } from './page-server';
import { freeProfile, prepareProfile } from './profile';
import { browserSwitches, displayOf } from './switches';
import { type OpenedPage, onlyPage } from './targets';

/** A browser that lived longer than this did not end because of how it was started. */
const QUICK_DEATH_MS = 30_000;
const MAX_QUICK_DEATHS = 3;

let lastId = 0;

/** One browser with the page in it. Another one follows when it dies. */
interface Run {
  readonly browser: Browser;
  readonly target: Promise<OpenedPage>;
  readonly native: Promise<NativeWindow>;
  page?: Page;
  shown: boolean;
}

export class MainWindow implements ShellWindow {
  readonly id = ++lastId;
  destroyed = false;
  visible = false;
  #run: Run | undefined;
  /** Closed on purpose: when the browser ends, so does the window. */
  #closing = false;
  #started = 0;
  #quickDeaths = 0;
  #icon: string;
  #bridge = '';
  readonly #program: string;
  readonly #server: PageServer;
  readonly #screen: Screen;
  /** Showing and hiding follow one another. */
  readonly #queue = new SerialQueue();
  #finish: () => void = () => {};
  readonly #finished = new Promise<void>((resolve) => {
    this.#finish = resolve;
  });

  constructor(private readonly options: MainWindowOptions) {
    const { platform, env } = process;
    this.#program = findBrowser({ platform, env, exists: existsSync });
    const display = displayOf({ platform, env });
    if (display === 'none') console.log('[Window] There is no display: the window runs unseen.');
    this.#screen = new Screen(display, application.name, options.backgroundColor);
    this.#icon = options.iconPath;
    this.#server = new PageServer(options.pageDir, contentSecurityPolicy(unencryptedOrigins(services())));
  }

  /** Answers as soon as the browser runs; the page comes after that. */
  async open(): Promise<void> {
    this.#bridge = await readFile(this.options.bridgeScript, 'utf8');
    await this.#start(this.options.startsHidden === true);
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
    if (this.destroyed) return;
    await this.#run?.browser.close();
    await this.#finished;
  }

  async #start(inBackground: boolean): Promise<void> {
    const { profileDir, backgroundColor, developerTools } = this.options;
    const isFirst = await prepareProfile(profileDir);
    await freeProfile(profileDir);
    this.#started = performance.now();
    const switches = browserSwitches({
      platform: process.platform,
      env: process.env,
      isRoot: process.getuid?.() === 0,
      profileDir,
      isFirst,
      // The browser remembers the window's size by this address, so it stays the same from version to version.
      startPage: `data:text/html,<title>${application.name}</title><body bgcolor="${encodeURIComponent(backgroundColor)}">`,
      windowClass: application.name.toLowerCase(),
      debuggingPort: switchValue(application.argv, 'remote-debugging-port'),
    });
    const browser = await startBrowser(this.#program, switches);
    const target = onlyPage(browser.devTools, developerTools);
    const run: Run = { browser, target, native: this.#screen.windowOf(browser, target), shown: false };
    this.#run = run;
    void browser.ended.then((complaints) => this.#ended(complaints));
    if (this.#closing) void browser.close();
    // This fails when the browser ends, which is dealt with above.
    this.#openPage(run).catch(() => {});
    this.#dress(run, inBackground).catch((error) =>
      console.warn('[Window] The window lacks its icon or its limits:', messageOf(error)),
    );
  }

  async #openPage(run: Run): Promise<void> {
    const { options } = this;
    const { devTools } = run.browser;
    const { id, sessionId } = await run.target;
    // Another window of the same browser would keep it alive without the page.
    devTools.on('Target.detachedFromTarget', (detached) => {
      if (detached.sessionId === sessionId) void run.browser.close();
    });
    run.page = new Page(new PageSession(devTools, sessionId), id, {
      title: options.title,
      server: this.#server,
      bridge: this.#bridge,
      developerTools: options.developerTools,
      said: (message) => options.receive(this, message),
      openLink: (url) => options.openLink(url),
      loaded: () => {
        options.loaded(this);
        if (this.visible && !run.shown) void this.show();
      },
      mayClose: () => {
        const may = options.mayClose(this);
        if (may) setImmediate(() => void this.destroy());
        return may;
      },
      crashed: () => {
        if (this.#mayTryAgain('The page crashed.')) void run.page?.load().catch(() => {});
        else void this.destroy();
      },
    });
    await run.page.open();
  }

  async #dress(run: Run, inBackground: boolean): Promise<void> {
    const native = await run.native;
    if (inBackground && !this.visible) await native.hide();
    const { width, height } = this.options.minimumSize;
    await Promise.all([native.setIcon(this.#icon), native.setMinimumSize(width, height)]);
  }

  /** Does to the window what was asked for last. */
  async #applyVisibility(): Promise<void> {
    const run = this.#run;
    if (!run) return; // the next browser's window gets it
    try {
      const native = await run.native;
      if (!this.visible) return await native.hide();
      run.shown = true;
      await native.show();
      await run.page?.focus();
    } catch (error) {
      if (run === this.#run) console.warn('[Window] Showing or hiding failed:', messageOf(error));
    }
  }

  #ended(complaints: string): void {
    this.#run = undefined;
    if (this.#closing || application.isQuiting || !this.#mayTryAgain(complaints)) {
      this.#gone();
      return;
    }
    this.#start(!this.visible).catch((error) => {
      console.error('[Window] The window cannot be opened again:', messageOf(error));
      this.#gone();
    });
  }

  #mayTryAgain(complaints: string): boolean {
    const isQuick = performance.now() - this.#started < QUICK_DEATH_MS;
    this.#quickDeaths = isQuick ? this.#quickDeaths + 1 : 1;
    this.#started = performance.now();
    // Browsers always complain of the session bus.
    const reason = complaints.split('\n').findLast((line) => line.trim() && !line.includes('dbus')) ?? '';
    if (this.#quickDeaths <= MAX_QUICK_DEATHS) {
      console.warn(`[Window] The window broke off and opens again. ${reason}`.trim());
      return true;
    }
    console.error(`[Window] ${this.#program} keeps ending, so there is no window. ${reason}`.trim());
    return false;
  }

  #gone(): void {
    this.destroyed = true;
    this.visible = false;
    void this.#screen.close();
    this.#finish();
    this.options.closed(this);
  }
}
