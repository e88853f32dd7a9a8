import { once } from 'node:events';
import { abortable, abortableSleep, Deadline, throwIfAborted } from '#node/cancellation';
import { unicodeEnvironment } from '#node/locale';
import { endGroup, startProgram } from '#node/processes';
import { attachPromptAutoAnswer, readLines } from '../console';

interface InstallerRun {
  /** The folder it works in. */
  readonly cwd: string;
  readonly timeoutMs: number;
  readonly onLine: (line: string, stream: 'stdout' | 'stderr') => void;
  readonly signal?: AbortSignal;
  /** For Windows: the arguments are a command line already. */
  readonly windowsVerbatimArguments?: boolean;
}

/**
 * Runs an installer and answers its exit code. However it ends, by itself, by the time-out or with the work that it
 * is part of, nothing that it started writes on into the folder.
 */
export async function runInstaller(
  command: string,
  args: readonly string[],
  { cwd, timeoutMs, onLine, signal, windowsVerbatimArguments }: InstallerRun,
): Promise<number | null> {
  throwIfAborted(signal);
  const options = { cwd, env: unicodeEnvironment(), stdio: 'pipe', windowsVerbatimArguments } as const;
  const child = startProgram(command, args, options);
  child.stdin.on('error', () => {});
  attachPromptAutoAnswer(child);
  for (const stream of ['stdout', 'stderr'] as const) {
    readLines(child[stream], (line) => onLine(line, stream));
  }
  const closed = new Promise((resolve) => child.once('close', resolve));
  const deadline = new Deadline(signal);
  try {
    deadline.allow(timeoutMs);
    const [code] = await abortable(once(child, 'exit'), deadline.signal);
    return code;
  } finally {
    deadline.end();
    await endGroup(child, { graceMs: 0 }); // it has nothing to save, and the service may be ending
    await Promise.race([closed, abortableSleep(500)]); // its last words may still be on their way
    for (const output of [child.stdout, child.stderr]) output.destroy();
  }
}
