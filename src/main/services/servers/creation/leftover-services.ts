import { endGroup, runProgram, runPs } from '#node/processes';
import { powerShell } from '#node/windows-processes';

/** On Windows, the command lines of other processes are available only through PowerShell. */
const WINDOWS_LISTING = `[Console]::OutputEncoding = [Text.Encoding]::UTF8
Get-CimInstance Win32_Process | ForEach-Object { "$($_.ProcessId) $($_.ParentProcessId) $($_.CommandLine)" }`;

async function listing(): Promise<string> {
  if (process.platform !== 'win32') return runPs('-eo', 'pid=,ppid=,args=');
  return (await runProgram(...powerShell(WINDOWS_LISTING), { timeoutMs: 10_000 })).stdout;
}

/**
 * Finds the control services of a folder in a process listing, each followed by its child processes, such as the game
 * or an installer. Each line contains process id, parent id and command line.
 */
export function leftoverServicesIn(listing: string, folder: string): number[] {
  const processes = listing.split(/\r?\n/).flatMap((line) => {
    const [, pid, parent, commandLine = ''] = /^\s*(\d+)\s+(\d+)\s+(.*)$/.exec(line) ?? [];
    return pid ? [{ pid: Number(pid), parent: Number(parent), commandLine }] : [];
  });
  const isService = (commandLine: string) =>
    [folder, `"${folder}"`].some((path) => commandLine.includes(` --dir ${path} --port `));
  return processes
    .filter(({ commandLine }) => isService(commandLine))
    .flatMap((service) => [
      service.pid,
      ...processes.filter(({ parent }) => parent === service.pid).map(({ pid }) => pid),
    ]);
}

const findLeftoverServices = async (folder: string): Promise<readonly number[]> =>
  leftoverServicesIn(await listing(), folder);

/** Whether a control service runs in a folder, also one of another installation. */
export const hasService = async (folder: string): Promise<boolean> =>
  (await findLeftoverServices(folder)).length > 0;

/** Kills the control services that an earlier run left in an unfinished folder. There is no world to save. */
export async function endLeftoverServices(folder: string): Promise<void> {
  for (const pid of await findLeftoverServices(folder)) await endGroup(pid, { graceMs: 0 });
}
