import { join } from 'node:path';
import { endGroup, runProgram } from '#node/processes';

/** How long a game may take to end together with its service. Nobody has played on it yet. */
const GRACE_MS = 60_000;

/** Windows tells the command lines of others only through this one. */
const POWERSHELL = join(process.env.SystemRoot ?? 'C:\\Windows', 'System32/WindowsPowerShell/v1.0/powershell.exe');
const WINDOWS_LISTING = `[Console]::OutputEncoding = [Text.Encoding]::UTF8
Get-CimInstance Win32_Process -Filter "Name LIKE 'node%'" | ForEach-Object { "$($_.ProcessId) $($_.CommandLine)" }`;

const [program, args] =
  process.platform === 'win32'
    ? [POWERSHELL, ['-NoProfile', '-NonInteractive', '-Command', WINDOWS_LISTING]]
    : ['ps', ['-eo', 'pid=,args=']];

/** The control services of a folder among listed processes, which stand there by their numbers and command lines. */
export function servicesOfFolder(listing: string, folder: string): number[] {
  return listing.split(/\r?\n/).flatMap((line) => {
    const [, pid, commandLine = ''] = /^\s*(\d+)\s+(.*)$/.exec(line) ?? [];
    const isOfFolder = [folder, `"${folder}"`].some((path) => commandLine.includes(` --dir ${path} --port `));
    return isOfFolder ? [Number(pid)] : [];
  });
}

/** Ends the control service that an earlier run of the application has left in a folder, and its game with it. */
export async function endLeftoverServices(folder: string): Promise<void> {
  const { stdout } = await runProgram(program, args, { timeoutMs: 10_000 });
  await Promise.all(servicesOfFolder(stdout, folder).map((pid) => endGroup(pid, { graceMs: GRACE_MS })));
}
