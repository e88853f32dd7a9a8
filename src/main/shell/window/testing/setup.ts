/*
 * Opens a real browser window on a page made of the given files, and lets a test drive and observe
 * it. The files and a bridge script go to a new temporary home, from which the window is opened.
 * Messages of the page and calls of the host then gather in one log, while commands travel the
 * other way over a DevTools session that is attached when first needed. The caller must call end,
 * which closes the browser and removes the home.
 */
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import type { FromPage } from '#shared/types/core/bridge-protocol';
import type { MainWindowOptions, PageHost } from '../../types';
import { openMainWindow } from '../index';
import type { MainWindow } from '../main-window';
import { ORIGIN } from '../page-server';
import { endLeftoverBrowser } from '../profile';

/** A minimal bridge that sends, receives and knows file paths. */
const BRIDGE = `
  const heard = [];
  hostTransport.onMessage((message) => heard.push(message));
  globalThis.bridge = {
    heard,
    say: (channel, ...args) => hostTransport.post({ kind: 'message', channel, args }),
    path: hostTransport.filePath,
    on: [hostTransport.platform, hostTransport.arch],
  };`;

/**
 * Looks every 10 ms until there is a result. Only undefined and false mean "not yet", so 0, null
 * or an empty string ends the wait. An error in look is passed on at once.
 */
export async function until<Value>(
  look: () => Value | undefined | false | Promise<Value | undefined | false>,
  ms = 60_000, // only a test that fails waits for so long
): Promise<Value> {
  const end = performance.now() + ms;
  for (;;) {
    const value = await look();
    if (value !== undefined && value !== false) return value;
    if (performance.now() > end) throw new Error(`Nothing came of ${look}`);
    await new Promise((resolve) => setTimeout(resolve, 10));
  }
}

interface Setup {
  readonly window: MainWindow;
  readonly home: string;
  /** Messages of the page and calls of the host, in order. */
  readonly log: string[];
  /**
   * Read anew at each attempt to close, so a test can change it while the window is open.
   */
  answerToClose: boolean;
  /** Evaluates an expression in the page, like code that runs after a click. */
  evaluate<Value = unknown>(expression: string): Promise<Value>;
  /** Sends any DevTools command to the page. */
  command<Answer = unknown>(method: string, params?: object): Promise<Answer>;
  pages(): Promise<readonly string[]>;
  titles(): Promise<readonly string[]>;
  end(): Promise<void>;
}

type Send = (method: string, params: object, sessionId?: string) => Promise<unknown>;
interface Targets {
  readonly targetInfos: readonly {
    readonly targetId: string;
    readonly type: string;
    readonly url: string;
    readonly title: string;
  }[];
}

/** Opens a window with these files as its page, and waits until the page has loaded. */
export async function openTestWindow(
  files: Readonly<Record<string, string>>,
  options: Partial<MainWindowOptions & PageHost> = {},
): Promise<Setup> {
  const home = await mkdtemp(join(tmpdir(), 'window-test-'));
  // The bridge's name leads out of the page folder: home/page/../bridge.js is home/bridge.js,
  // where bridgeScript expects it.
  for (const [name, content] of Object.entries({ ...files, '../bridge.js': BRIDGE })) {
    const path = join(home, 'page', name);
    await mkdir(dirname(path), { recursive: true });
    await writeFile(path, content);
  }
  const log: string[] = [];
  // A message on channel "a" with 1 and 2 is logged as "a 1 2", and one without arguments as just
  // "a".
  const describe = (said: FromPage) => `${said.channel} ${said.args.join(' ')}`.trim();
  const window = (await openMainWindow({
    title: 'VezorIvarive v1',
    iconPath: join(import.meta.dirname, '../../../../../resources/icon.png'),
    backgroundColor: '#0b1220',
    minimumSize: { width: 800, height: 600 },
    pageDir: join(home, 'page'),
    bridgeScript: join(home, 'bridge.js'),
    developerTools: false,
    profileDir: join(home, 'profile'),
    ...options,
  })) as MainWindow;
  // A handler in options replaces the one here, and its calls are then not logged. A replaced
  // loaded must not be waited for below, unless something else logs "(loaded)".
  window.load({
    receive: (_, said) => log.push(describe(said)),
    loaded: () => log.push('(loaded)'),
    left: () => {},
    openLink: (url) => log.push(`(link) ${url}`),
    mayClose: () => {
      log.push('(close?)');
      return setup.answerToClose;
    },
    closed: () => log.push('(closed)'),
    ...options,
  });

  const sessions = new Map<object, Promise<string>>();
  const raw = () => {
    // Looked up for each command, because the window may have no browser or another one by then.
    const devTools = window.browser?.devTools;
    if (!devTools) throw new Error('The browser is gone');
    return { devTools, send: devTools.send.bind(devTools) as unknown as Send };
  };
  const targets = async () => ((await raw().send('Target.getTargets', {})) as Targets).targetInfos;
  const attach = async () => {
    const page = await until(async () => (await targets()).find(({ url }) => url.startsWith(ORIGIN)));
    const attached = await raw().send('Target.attachToTarget', { targetId: page.targetId, flatten: true });
    return (attached as { sessionId: string }).sessionId;
  };

  const setup: Setup = {
    window,
    home,
    log,
    answerToClose: false,
    async command<Answer>(method: string, params: object = {}) {
      const { devTools, send } = raw();
      // The promise is stored, not the id, so that commands sent at the same time share one
      // attachment. Another DevTools connection gets its own session.
      const session = sessions.get(devTools) ?? attach();
      sessions.set(devTools, session);
      return (await send(method, params, await session)) as Answer;
    },
    async evaluate<Value>(expression: string) {
      const { result, exceptionDetails } = await setup.command<{
        result: { value: Value };
        exceptionDetails?: { exception?: { description?: string } };
      }>('Runtime.evaluate', { expression, awaitPromise: true, returnByValue: true, userGesture: true });
      // An error thrown in the page, or a rejected promise, fails the test here instead of
      // returning undefined.
      if (exceptionDetails) throw new Error(exceptionDetails.exception?.description);
      return result.value;
    },
    pages: async () => (await targets()).filter(({ type }) => type === 'page').map(({ url }) => url),
    titles: async () => (await targets()).map(({ title }) => title),
    async end() {
      // The browser must be gone before its profile is deleted, or it could still write there.
      await window.destroy();
      await endLeftoverBrowser(join(home, 'profile')); // a killed browser may have left files
      await rm(home, { recursive: true, force: true, maxRetries: 5 });
    },
  };
  await until(() => log.includes('(loaded)'));
  return setup;
}
