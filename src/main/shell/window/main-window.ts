import { existsSync } from 'node:fs';
import { mkdir, readFile } from 'node:fs/promises';
import { messageOf } from '#node/errors';
import { SerialQueue } from '#node/serial-queue';
import { services } from '#node/services';
import type { ToPage } from '#shared/types/core/bridge-protocol';
import { application, switchValue } from '../../application';
import type { MainWindowOptions, NativeWindow, ShellWindow } from '../types';
import { type Browser, startBrowser } from './browser';
import { type DevTools, PageSession } from './devtools';
import { findBrowser } from './find-browser';
import { Screen } from './native-window';
import { Page } from './page';
import { contentSecurityPolicy, PageServer, unencryptedOrigins } from './page-server';
import { freeProfile, isNewProfile } from './profile';
import type { TargetInfo } from './protocol';
import { browserSwitches, displayOf } from './switches';

/** A browser that lived longer than this did not end because of how it was started. */
const QUICK_DEATH_MS = 30_000;
const MAX_QUICK_DEATHS = 3;

let lastId = 0;

/** One browser with the page in it. Another one follows when it dies. */
interface Run {
  readonly started: number;
  readonly browser: Browser;
  readonly native: Promise<NativeWindow>;
  readonly page: Promise<Page>;
}

export class MainWindow implements ShellWindow {
  readonly id = ++lastId;
  destroyed = false;
  visible = false;
  #run: Run | undefined;
  /** Closed on purpose: the end of the browser is the end of the window. */
  #closing = false;
  #quickDeaths = 0;
  #icon: string;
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
    this.#screen = new Screen(display, application.name);
    this.#icon = options.iconPath;
    this.#server = new PageServer(options.pageDir, contentSecurityPolicy(unencryptedOrigins(services())));
  }
}
