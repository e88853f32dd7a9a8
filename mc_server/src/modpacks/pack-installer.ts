import { chmod, readdir } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { TimeoutError, throwIfAborted } from '#node/cancellation';
import { messageOf } from '#node/errors';
import { stageOf } from '#shared/texts/stages';
import { addLine } from '../console';
import type { OnStage } from '../jars';
import { runInstaller } from '../loaders';

const LONGEST_MS = 10 * 60_000;
const onWindows = process.platform === 'win32';

/** The percent sign means something to the interpreter of Windows even between quotation marks. */
const INSTALLER = onWindows ? /^[^%]+\.(?:bat|exe)$/i : /\.sh$/i;

interface Way {
  readonly command: string;
  readonly args: readonly string[];
  readonly windowsVerbatimArguments?: boolean;
}

/** How to start an installer in its folder, so that no name is read as a command. The second way is for a retry. */
function waysToStart(path: string): readonly Way[] {
  const name = basename(path);
  if (!onWindows) return [{ command: 'sh', args: ['-c', '"$0"', `./${name}`] }];
  if (/\.exe$/i.test(name)) return [['-auto'], []].map((args) => ({ command: path, args }));
  return [{ command: 'cmd', args: ['/d', '/s', '/c', `"".\\${name}""`], windowsVerbatimArguments: true }];
}

/** Runs the installer that a pack brings, in the pack's folder. */
async function runPackInstaller(path: string, label: string, signal?: AbortSignal): Promise<void> {
  if (!onWindows) await chmod(path, 0o755).catch(() => {});
  let failure = '';
  for (const { command, args, windowsVerbatimArguments } of waysToStart(path)) {
    try {
      const code = await runInstaller(command, args, {
        cwd: dirname(path),
        windowsVerbatimArguments,
        timeoutMs: LONGEST_MS,
        signal,
        onLine: (line, stream) => {
          if (stream === 'stderr' || !line.trimStart().startsWith('Copying ')) addLine(line, stream);
        },
      });
      if (code === 0) return;
      failure = `${label} failed with exit code ${code}`;
    } catch (error) {
      throwIfAborted(signal);
      if (error instanceof TimeoutError) throw new Error(`${label} timed out`);
      failure = `Failed to run ${label}: ${messageOf(error)}`;
    }
  }
  throw new Error(failure);
}

/** Such as run.sh, ServerStart.bat and restart.sh. */
const STARTS_SERVER = /start|launch|^run/i;

const installersIn = async (folder: string) =>
  (await readdir(folder)).filter((name) => INSTALLER.test(name)).sort();

/**
 * Lets a pack without mods fetch them itself, and runs the installer that its installer leaves. What starts the
 * server is none: it would run until the time is up.
 */
export async function runPackInstallers(
  folder: string,
  onStage: OnStage,
  signal?: AbortSignal,
): Promise<void> {
  const before = await installersIn(folder);
  const [first] = before;
  if (!first) return;
  onStage(stageOf('runningPackInstaller', { name: first }));
  await runPackInstaller(join(folder, first), 'Installer', signal);
  const next = (await installersIn(folder)).find(
    (name) => !before.includes(name) && !STARTS_SERVER.test(name),
  );
  if (next) await runPackInstaller(join(folder, next), 'New Installer', signal);
}
