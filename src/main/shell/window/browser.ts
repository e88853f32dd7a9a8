import { abortable, Deadline } from '#node/cancellation';
import { messageOf } from '#node/errors';
import { unicodeEnvironment } from '#node/locale';
import { endGroup, startProgram } from '#node/processes';
import { deferred } from './deferred';
import { BrowserGoneError, DevTools } from './devtools';
import { ANOTHER_BROWSER } from './find-browser';
import { withTemporaryFolder } from './temporary-folder';

/** How long a browser may take to save its profile and exit. */
const CLOSE_GRACE_MS = 5000;
const MAX_OUTPUT = 4000;
/** How long a browser may take to open its window, including a first start on a slow disk. */
const START_LIMIT_MS = 30_000;
/** A company policy can forbid remote debugging. The browser then opens a window but never answers. */
const FORBIDDEN = /remote debugging is disallowed/i;

/** A running browser process. It exits when its pipe to the host closes. */
export interface Browser {
  readonly pid: number;
  readonly devTools: DevTools;
  /** Resolves with the last error output when the browser has exited. */
  readonly ended: Promise<string>;
  /** Waits until the browser responds. Otherwise ends the browser and throws the reason. */
  waitUntilReady(firstResponse: Promise<unknown>): Promise<void>;
  /** Closes the browser properly, so that the page's storage is saved. */
  close(): Promise<void>;
}

/** The environment for the browser process. Checks the disk, so it is asynchronous. */
export function browserEnvironment(): Promise<NodeJS.ProcessEnv> {
  // Windows sets this variable for programs that an installer has started. Edge would restart itself and lose
  // the connection.
  const { __COMPAT_LAYER: _layer, ...environment } = unicodeEnvironment();
  return withTemporaryFolder(environment);
}

/** Throws when the program cannot be started. */
export async function startBrowser(
  program: string,
  switches: readonly string[],
  env: NodeJS.ProcessEnv,
): Promise<Browser> {
  const child = startProgram(program, switches, {
    stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
    env,
    hasWindow: true,
  });
  const [, , errorOutput, toBrowser, fromBrowser] = child.stdio;
  await new Promise<void>((resolve, reject) => {
    child.once('spawn', resolve);
    child.once('error', (error) => reject(new Error(`${program} cannot be started: ${messageOf(error)}`)));
  });
  if (!child.pid || !toBrowser || !('write' in toBrowser) || !fromBrowser || !('read' in fromBrowser)) {
    throw new Error(`${program} cannot be reached`);
  }

  let output = '';
  const forbidden = deferred<never>();
  forbidden.promise.catch(() => {}); // used only by `waitUntilReady`, so it may stay unhandled
  errorOutput?.on('data', (chunk) => {
    output = `${output}${chunk}`.slice(-MAX_OUTPUT);
    if (!FORBIDDEN.test(output)) return;
    const reason = `A policy of your organisation keeps ${program} from showing the window.`;
    forbidden.reject(new Error(`${reason} ${ANOTHER_BROWSER}`));
  });
  const devTools = new DevTools(toBrowser, fromBrowser);
  const exited = new Promise<void>((resolve) => child.once('exit', () => resolve()));
  const end = async () => {
    const timer = setTimeout(() => void endGroup(child, { graceMs: 0 }), CLOSE_GRACE_MS);
    await exited;
    clearTimeout(timer);
  };
  void devTools.closed.then(end); // a browser without its pipe cannot be controlled, so it is ended even if it hangs
  const ended = Promise.all([exited, devTools.closed]).then(() => output);
  return {
    pid: child.pid,
    devTools,
    ended,
    async waitUntilReady(firstResponse) {
      const early = ended.then((allOutput) => {
        throw new BrowserGoneError(
          `${program} ended before it showed a window. ${allOutput.trim().split('\n').at(-1)}`.trim(),
        );
      });
      const limit = new Deadline();
      limit.setLimit(START_LIMIT_MS, `${program} does not open its window.`);
      try {
        await abortable(Promise.race([firstResponse, early, forbidden.promise]), limit.signal);
      } catch (error) {
        void endGroup(child, { graceMs: 0 }).catch(() => {});
        await exited;
        throw error;
      } finally {
        early.catch(() => {});
        limit.end();
      }
    },
    async close() {
      devTools.send('Browser.close', {}).catch(() => {}); // the browser exits before it answers
      await end();
    },
  };
}
