import { resolve } from 'node:path';
import { endGroup, isAlive, runProgram, runPs } from '#node/processes';
import { powerShell } from '#node/windows-processes';
import {
  javaProcessesFor,
  type ListedProcess,
  parseListing,
  parseWindowsListing,
  tunnelAgentsOf,
} from './process-list';

/** Ends a process and its child processes, by force after a short wait. Never throws. */
export async function killProcessTree(pid: number | undefined): Promise<void> {
  if (pid === undefined || pid <= 1 || !isAlive(pid)) return;
  await endGroup(pid).catch((error) =>
    console.error(`[Processes] Process ${pid} could not be ended:`, error),
  );
}

/** On Windows, the command lines of other processes are available only through PowerShell. */
async function listOnWindows(namesBeginWith: 'java' | 'playit'): Promise<ListedProcess[]> {
  const script = `[Console]::OutputEncoding = [Text.Encoding]::UTF8
Get-CimInstance Win32_Process -Filter "Name LIKE '${namesBeginWith}%'" |
  Select-Object ProcessId, Name, CommandLine | ConvertTo-Json -Compress`;
  return parseWindowsListing((await runProgram(...powerShell(script), { timeoutMs: 5000 })).stdout);
}

const list = async () => parseListing(await runPs('-eo', 'pid=,ucomm=,args='));

function kill(processes: readonly ListedProcess[]): void {
  for (const { pid } of processes) {
    try {
      if (pid !== process.pid) process.kill(pid, 'SIGKILL');
    } catch {
      // The process has already ended.
    }
  }
}

/**
 * On Windows, kills Java processes that still run for a server folder, for example children of a start script. On other
 * systems, child processes end with the game. Never throws.
 */
export async function killJavaProcessesForDir(serverDir: string): Promise<void> {
  if (process.platform !== 'win32') return;
  await listOnWindows('java')
    .then((processes) => kill(javaProcessesFor(processes, resolve(serverDir))))
    .catch(() => {});
}

/** Kills tunnel agents that an earlier run of this installation left running. Never throws. */
export async function killOrphanedPlayitProcesses(userDataDir: string): Promise<void> {
  await (process.platform === 'win32' ? listOnWindows('playit') : list())
    .then((processes) => kill(tunnelAgentsOf(processes, userDataDir)))
    .catch(() => {});
}
