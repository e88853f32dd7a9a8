import { once } from 'node:events';
import { abortable, abortableSleep, Deadline, throwIfAborted } from '#node/cancellation';
import { unicodeEnvironment } from '#node/locale';
import { endGroup, startProgram } from '#node/processes';
import { attachPromptAutoAnswer, readLines } from '../console';

interface InstallerRun {
  /** The working directory. */
  readonly cwd: string;
  readonly timeoutMs: number;
  readonly onLine: (line: string, stream: 'stdout' | 'stderr') => void;
  readonly signal?: AbortSignal;
  /** Added to the environment of this service. */
  readonly env?: NodeJS.ProcessEnv;
  /** For Windows: the arguments already form a command line. */
  readonly windowsVerbatimArguments?: boolean;
}

/**
 * Runs an installer and returns its exit code. After its end, a time-out or a cancellation, no process of the
 * installer remains that could still write to the folder.
 */
export async function runInstaller(
  command: string,
  args: readonly string[],
  { cwd, timeoutMs, onLine, signal, env, windowsVerbatimArguments }: InstallerRun,
): Promise<number | null> {
  throwIfAborted(signal);
  const options = {
    cwd,
    env: unicodeEnvironment({ ...process.env, ...env }),
    stdio: 'pipe',
    windowsVerbatimArguments,
  } as const;
  const child = startProgram(command, args, options);
  child.stdin.on('error', () => {});
  attachPromptAutoAnswer(child, { answersWords: () => true });
  for (const stream of ['stdout', 'stderr'] as const) {
    readLines(child[stream], (line) => onLine(line, stream));
  }
  const closed = new Promise((resolve) => child.once('close', resolve));
  const deadline = new Deadline(signal);
  try {
    deadline.setLimit(timeoutMs);
    const [code] = await abortable(once(child, 'exit'), deadline.signal);
    return code;
  } finally {
    deadline.end();
    await endGroup(child, { graceMs: 0 }); // an installer has nothing to save, and the service may be ending
    await Promise.race([closed, abortableSleep(500)]); // the last output may still be arriving
    for (const output of [child.stdout, child.stderr]) output.destroy();
  }
}
