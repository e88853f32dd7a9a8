import { abortable, Deadline } from '#node/cancellation';
import { messageOf } from '#node/errors';
import { unicodeEnvironment } from '#node/locale';
import { endGroup, startProgram } from '#node/processes';
import { deferred } from './deferred';
import { DevTools } from './devtools';
import { ANOTHER_BROWSER } from './find-browser';
import { withTemporaryFolder } from './temporary-folder';

/** How long a browser may take to write its profile and end. */
const CLOSE_GRACE_MS = 5000;
const KEPT_OUTPUT = 4000;
/** How long a browser may take to open its window, on a slow disk and for the first time. */
const START_LIMIT_MS = 30_000;
/** Organisations can forbid what we steer browsers with. Such a browser opens a window all the same, and never answers. */
const FORBIDDEN = /remote debugging is disallowed/i;

/** A running browser of ours. It ends with us: when its pipe closes, it has nobody left to serve. */
export interface Browser {
  readonly pid: number;
  readonly devTools: DevTools;
  /** Resolves when it has ended, with what it last complained of. */
  readonly ended: Promise<string>;
  /** Waits for the first sign that it obeys. Ends it, and says why, when it does not. */
  comesUp(firstSign: Promise<unknown>): Promise<void>;
  /** Closes it in order, so that the page's storage reaches the disk. */
  close(): Promise<void>;
}

/** What a browser finds around it; the way to it leads past the disk. */
export function browserEnvironment(): Promise<NodeJS.ProcessEnv> {
  // Windows sets it for programs that an installer has started. Edge would start itself anew, and not hear us any more.
  const { __COMPAT_LAYER: _layer, ...environment } = unicodeEnvironment();
  return withTemporaryFolder(environment);
}

/** Fails when the program cannot be started at all. */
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
  const [, , complaints, toBrowser, fromBrowser] = child.stdio;
  await new Promise<void>((resolve, reject) => {
    child.once('spawn', resolve);
    child.once('error', (error) => reject(new Error(`${program} cannot be started: ${messageOf(error)}`)));
  });
  if (!child.pid || !toBrowser || !('write' in toBrowser) || !fromBrowser || !('read' in fromBrowser)) {
    throw new Error(`${program} cannot be reached`);
  }

  let output = '';
  const forbidden = deferred<never>();
  forbidden.promise.catch(() => {}); // heard only while it comes up
  complaints?.on('data', (chunk) => {
    output = `${output}${chunk}`.slice(-KEPT_OUTPUT);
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
  void devTools.closed.then(end); // without its pipe it cannot be reached any more, even when it hangs
  const ended = Promise.all([exited, devTools.closed]).then(() => output);
  return {
    pid: child.pid,
    devTools,
    ended,
    async comesUp(firstSign) {
      const early = ended.then((said) => {
        throw new Error(
          `${program} ended before it showed a window. ${said.trim().split('\n').at(-1)}`.trim(),
        );
      });
      const limit = new Deadline();
      limit.allow(START_LIMIT_MS, `${program} does not open its window.`);
      try {
        await abortable(Promise.race([firstSign, early, forbidden.promise]), limit.signal);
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
      devTools.send('Browser.close', {}).catch(() => {}); // it ends before it answers
      await end();
    },
  };
}
