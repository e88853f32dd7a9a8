import { chmod, readdir } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { TimeoutError, throwIfAborted } from '#node/cancellation';
import { messageOf } from '#node/errors';
import { readGameVersion } from '#shared/rules/startup-line';
import { stageOf } from '#shared/texts/stages';
import { config } from '../configuration';
import { addLine } from '../console';
import { scriptEnvironment, writeEulaFile } from '../game';
import type { OnStage } from '../jars';
import { runInstaller } from '../loaders';

const LONGEST_MS = 10 * 60_000;
const onWindows = process.platform === 'win32';

/** The Windows command interpreter expands percent signs even inside quotation marks. */
const INSTALLER = onWindows ? /^[^%]+\.(?:bat|exe)$/i : /\.sh$/i;

interface InstallerCommand {
  readonly command: string;
  readonly args: readonly string[];
  readonly windowsVerbatimArguments?: boolean;
}

/**
 * Commands that start an installer in its folder, with its name protected from interpretation. The second one is for
 * installers that do not know `-auto`, the option against questions.
 */
function installerCommands(path: string): readonly InstallerCommand[] {
  const name = basename(path);
  if (!onWindows) return [{ command: 'sh', args: ['-c', '"$0"', `./${name}`] }];
  if (/\.exe$/i.test(name)) return [['-auto'], []].map((args) => ({ command: path, args }));
  return [{ command: 'cmd', args: ['/d', '/s', '/c', `"".\\${name}""`], windowsVerbatimArguments: true }];
}

/** Runs the pack's own installer in the pack's folder. */
async function runPackInstaller(path: string, label: string, signal?: AbortSignal): Promise<void> {
  if (!onWindows) await chmod(path, 0o755).catch(() => {});
  const { javaPath, dataDir } = config();
  const env = await scriptEnvironment(basename(path), { serverDir: dirname(path), javaPath, dataDir });
  let failure = '';
  for (const { command, args, windowsVerbatimArguments } of installerCommands(path)) {
    const game = new AbortController();
    try {
      const code = await runInstaller(command, args, {
        cwd: dirname(path),
        env,
        windowsVerbatimArguments,
        timeoutMs: LONGEST_MS,
        signal: signal ? AbortSignal.any([signal, game.signal]) : game.signal,
        onLine: (line, stream) => {
          if (stream === 'stderr' || !line.trimStart().startsWith('Copying ')) addLine(line, stream);
          if (readGameVersion(line)) game.abort();
        },
      });
      if (code === 0) return;
      failure = `${label} failed with exit code ${code}`;
    } catch (error) {
      throwIfAborted(signal);
      if (game.signal.aborted) return; // the installer has finished and started the game
      if (error instanceof TimeoutError) throw new Error(`${label} timed out`);
      failure = `Failed to run ${label}: ${messageOf(error)}`;
    }
  }
  throw new Error(failure);
}

/** Matches names such as run.sh, ServerStart.bat and restart.sh. */
const STARTS_SERVER = /start|launch|^run/i;
const INSTALLS = /install|setup|download/i;

const programsIn = async (folder: string) =>
  (await readdir(folder)).filter((name) => INSTALLER.test(name)).sort();

/**
 * Runs the installers of a pack without mods, including an installer that the first one creates. Start scripts are
 * left to the first start of the server: many of them fetch the mods and then run the game.
 */
export async function runPackInstallers(
  folder: string,
  onStage: OnStage,
  signal?: AbortSignal,
): Promise<void> {
  const before = await programsIn(folder);
  const installers = before.filter((name) => !STARTS_SERVER.test(name));
  const hasStarter = installers.length < before.length;
  const first = installers.find((name) => INSTALLS.test(name)) ?? (hasStarter ? undefined : installers[0]);
  if (!first) return;
  await writeEulaFile(folder); // an installer may ask for the licence otherwise
  onStage(stageOf('runningPackInstaller', { name: first }));
  await runPackInstaller(join(folder, first), 'Installer', signal);
  const next = (await programsIn(folder)).find((name) => !before.includes(name) && !STARTS_SERVER.test(name));
  if (next) await runPackInstaller(join(folder, next), 'New Installer', signal);
}
