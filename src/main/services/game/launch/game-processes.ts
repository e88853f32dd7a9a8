import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { endGroup, runProgram } from '#node/processes';

/*
 * The processes of a game that has left its launcher behind. Their command lines name the folder in which they play.
 */

const TIMEOUT_MS = 10_000;

/** An editor or a copy may name the folder, too. */
const isOfGame = (program: string): boolean => /(?:^|[/\\])(?:javaw?|portablemc)(?:\.exe)?$/i.test(program);

/** Reads what `ps` lists on macOS. The name of a program ends at the first blank that an argument follows. */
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
      return []; // it has ended meanwhile
    }
  });
}

/** The folder reaches it as data alone. */
const WINDOWS_SCRIPT = `$ErrorActionPreference = 'SilentlyContinue'
$folder = $env:ORVANE_KILL_MC_INSTANCE.Replace('/', '\\').ToLowerInvariant()
if ($folder -eq '') { exit }
Get-CimInstance Win32_Process | Where-Object {
  $_.CommandLine -and @('javaw.exe', 'java.exe', 'portablemc.exe') -contains $_.Name -and
  $_.CommandLine.Replace('/', '\\').ToLowerInvariant().Contains($folder)
} | ForEach-Object { Stop-Process -Id $_.ProcessId -Force }`;

async function killOnWindows(folder: string): Promise<void> {
  const program = join(
    process.env.SystemRoot ?? 'C:\\Windows',
    'System32/WindowsPowerShell/v1.0/powershell.exe',
  );
  const args = ['-NoProfile', '-NonInteractive', '-ExecutionPolicy', 'Bypass', '-Command', WINDOWS_SCRIPT];
  const env = { ...process.env, ORVANE_KILL_MC_INSTANCE: folder };
  await runProgram(program, args, { env, timeoutMs: TIMEOUT_MS });
}

/** Ends whatever plays in an instance. Never fails. */
export async function killClientMinecraftByInstanceDir(instanceDir: string): Promise<void> {
  try {
    if (process.platform === 'win32') return await killOnWindows(instanceDir);
    const pids =
      process.platform === 'linux'
        ? findOnLinux(instanceDir)
        : parseCommands(
            (await runProgram('ps', ['-A', '-ww', '-o', 'pid=,command='], { timeoutMs: TIMEOUT_MS })).stdout,
            instanceDir,
          );
    await Promise.all(pids.map((pid) => endGroup(pid, { graceMs: 0 })));
  } catch (error) {
    console.warn('[LaunchClient] Something of the game may still run:', error);
  }
}
