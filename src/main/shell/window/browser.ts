import { messageOf } from '#node/errors';
import { endGroup, startProgram } from '#node/processes';
import { DevTools } from './devtools';

/** How long a browser may take to write its profile and end. */
const CLOSE_GRACE_MS = 5000;
const KEPT_OUTPUT = 4000;

/** A running browser of ours. It ends with us: when its pipe closes, it has nobody left to serve. */
export interface Browser {
  readonly pid: number;
  readonly devTools: DevTools;
  /** Resolves when it has ended, with what it last complained of. */
  readonly ended: Promise<string>;
  /** Closes it in order, so that the page's storage reaches the disk. */
  close(): Promise<void>;
}

/** Files may have names in any script, which a browser passes over when the session speaks only ASCII. */
function environment({ LC_ALL, LC_CTYPE, LANG }: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  const speaksUnicode = /utf-?8/i.test(LC_ALL || LC_CTYPE || LANG || '');
  return speaksUnicode || process.platform !== 'linux' ? process.env : { ...process.env, LC_ALL: 'C.UTF-8' };
}

/** Fails when the program cannot be started at all. */
export async function startBrowser(program: string, switches: readonly string[]): Promise<Browser> {
  const child = startProgram(program, switches, {
    stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
    env: environment(process.env),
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
  complaints?.on('data', (chunk) => {
    output = `${output}${chunk}`.slice(-KEPT_OUTPUT);
  });
  const devTools = new DevTools(toBrowser, fromBrowser);
  const exited = new Promise<void>((resolve) => child.once('exit', () => resolve()));
  const end = async () => {
    const timer = setTimeout(() => void endGroup(child, { graceMs: 0 }), CLOSE_GRACE_MS);
    await exited;
    clearTimeout(timer);
  };
  void devTools.closed.then(end); // without its pipe it cannot be reached any more, even when it hangs
  return {
    pid: child.pid,
    devTools,
    ended: Promise.all([exited, devTools.closed]).then(() => output),
    async close() {
      devTools.send('Browser.close', {}).catch(() => {}); // it ends before it answers
      await end();
    },
  };
}
