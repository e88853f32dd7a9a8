import { readdirSync, readFileSync } from 'node:fs';
import { runProgram, runPs } from '#node/processes';
import { powerShell } from '#node/windows-processes';

/*
 * Finds the processes of a game, including games that an earlier run of the application started. Their command
 * lines contain the instance folder.
 */

const TIMEOUT_MS = 10_000;

/** Only Java and the launcher count, because the command line of an editor may contain the folder too. */
const isOfGame = (program: string): boolean => /(?:^|[/\\])(?:javaw?|portablemc)(?:\.exe)?$/i.test(program);

/** Reads the output of `ps` on macOS. The program's name may contain spaces and ends before the first argument. */
export function parseCommands(listing: string, folder: string): readonly number[] {
  return listing.split('\n').flatMap((line) => {
    const [, pid, command = ''] = /^\s*(\d+)\s+(.*)$/.exec(line) ?? [];
    const program = /^(.*?)(?:\s+-|\s+start\s|$)/.exec(command)?.[1] ?? '';
    return isOfGame(program) && command.includes(folder) ? [Number(pid)] : [];
  });
}

function findOnLinux(folder: string): readonly number[] {
  return readdirSync('/proc').flatMap((pid) => {
    if (!/^\d+$/.test(pid)) return [];
    try {
      const [program = '', ...args] = readFileSync(`/proc/${pid}/cmdline`, 'utf8').split('\0');
      return isOfGame(program) && args.some((argument) => argument.includes(folder)) ? [Number(pid)] : [];
    } catch {
      return []; // the process has ended meanwhile
    }
  });
}

/**
 * The script gets the folder from an environment variable, so that the path is never run as code. "Orvane" is another
 * name of the product.
 */
const WINDOWS_SCRIPT = `$ErrorActionPreference = 'SilentlyContinue'
$folder = $env:ORVANE_KILL_MC_INSTANCE.Replace('/', '\\').ToLowerInvariant()
if ($folder -eq '') { exit }
Get-CimInstance Win32_Process | Where-Object {
  $_.CommandLine -and @('javaw.exe', 'java.exe', 'portablemc.exe') -contains $_.Name -and
  $_.CommandLine.Replace('/', '\\').ToLowerInvariant().Contains($folder)
} | ForEach-Object { $_.ProcessId }`;

async function findOnWindows(folder: string): Promise<readonly number[]> {
  const env = { ...process.env, ORVANE_KILL_MC_INSTANCE: folder };
  const { stdout } = await runProgram(...powerShell(WINDOWS_SCRIPT), { env, timeoutMs: TIMEOUT_MS });
  return (stdout.match(/\d+/g) ?? []).map(Number);
}

const findOnMac = async (folder: string): Promise<readonly number[]> =>
  parseCommands(await runPs('-A', '-o', 'pid=,command='), folder);

/** The ids of the processes that run the game of an instance. */
export async function clientProcessesIn(instanceDir: string): Promise<readonly number[]> {
  if (process.platform === 'win32') return findOnWindows(instanceDir);
  return process.platform === 'linux' ? findOnLinux(instanceDir) : findOnMac(instanceDir);
}
