import { join } from 'node:path';
import { endGroup, runProgram, runPs } from '#node/processes';

/** Windows tells the command lines of others only through this one. */
const POWERSHELL = join(
  process.env.SystemRoot ?? 'C:\\Windows',
  'System32/WindowsPowerShell/v1.0/powershell.exe',
);
const WINDOWS_LISTING = `[Console]::OutputEncoding = [Text.Encoding]::UTF8
Get-CimInstance Win32_Process | ForEach-Object { "$($_.ProcessId) $($_.ParentProcessId) $($_.CommandLine)" }`;

async function listing(): Promise<string> {
  if (process.platform !== 'win32') return runPs('-eo', 'pid=,ppid=,args=');
  const args = ['-NoProfile', '-NonInteractive', '-Command', WINDOWS_LISTING];
  return (await runProgram(POWERSHELL, args, { timeoutMs: 10_000 })).stdout;
}

/**
 * Finds the control services of a folder among listed processes, each followed by what it has started: its game, or the
 * installer of a loader. A listing tells the number of each process, that of its parent, and its command line.
 */
export function leftoversIn(listing: string, folder: string): number[] {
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

const findLeftovers = async (folder: string): Promise<readonly number[]> =>
  leftoversIn(await listing(), folder);

/** Whether a control service is at work in a folder, of this application or of another one with data of its own. */
export const hasService = async (folder: string): Promise<boolean> =>
  (await findLeftovers(folder)).length > 0;

/** Ends what an earlier run of the application has left at work in a folder. Nothing there is worth saving. */
export async function endLeftoverServices(folder: string): Promise<void> {
  for (const pid of await findLeftovers(folder)) await endGroup(pid, { graceMs: 0 });
}
