import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { runProgram } from './processes';

const system = (path: string) => join(process.env.SystemRoot ?? 'C:\\Windows', 'System32', path);

type Command = readonly [program: string, args: readonly string[]];

/** The program and the arguments that run a PowerShell script. */
export const powerShell = (script: string): Command => [
  system('WindowsPowerShell/v1.0/powershell.exe'),
  ['-NoProfile', '-NonInteractive', '-ExecutionPolicy', 'Bypass', '-Command', script],
];

interface ListedProcess {
  readonly pid: number;
  /** 0 when the parent has ended and a newer process has its id. */
  readonly parent: number;
  readonly name: string;
}

/**
 * Parses a list of all processes with start time, name, parent id and process id, in this order. The start time may be
 * missing. Some tools write the list as UTF-16, which adds a zero byte to each character.
 */
export function parseProcessList(text: string): ListedProcess[] {
  const listed = text
    .replaceAll('\0', '')
    .split('\n')
    .flatMap((line) => {
      const [, start, name, parent, pid] =
        /^\s*(?:([\d.]{18,})\S*\s+)?(.*\S)\s+(\d+)\s+(\d+)\s*$/.exec(line) ?? [];
      return name ? [{ start: Number(start), name, parent: Number(parent), pid: Number(pid) }] : [];
    });
  const starts = new Map(listed.map(({ pid, start }) => [pid, start]));
  return listed.map(({ start, name, parent, pid }) => {
    const isOlder = start < (starts.get(parent) ?? 0);
    return { name, parent: isOlder ? 0 : parent, pid };
  });
}

/** The game: the last process in the chain that a launcher starts. */
export function findGameStartedBy(processes: readonly ListedProcess[], root: number): number | undefined {
  const seen = new Set([root]);
  let level = [root];
  let gamePid: number | undefined;
  while (level.length > 0) {
    const next = processes.filter(({ parent, pid }) => level.includes(parent) && !seen.has(pid));
    gamePid = next.find(({ name }) => /^(?:javaw?|bedrock_server)(?:\.exe)?$/i.test(name))?.pid ?? gamePid;
    level = next.map(({ pid }) => pid);
    for (const pid of level) seen.add(pid);
  }
  return gamePid;
}

const LIST =
  'Get-CimInstance Win32_Process | ForEach-Object { "$($_.CreationDate.Ticks) $($_.Name) $($_.ParentProcessId) $($_.ProcessId)" }';

/** The programs that list all processes. The first is faster, but the newest Windows no longer includes it. */
export const processListers = (): readonly [Command, Command] => [
  [system('wbem/WMIC.exe'), ['process', 'get', 'CreationDate,Name,ParentProcessId,ProcessId']],
  powerShell(LIST),
];

export async function listProcesses(): Promise<ListedProcess[]> {
  const ask = async ([program, args]: Command) => {
    if (!existsSync(program)) return [];
    return parseProcessList((await runProgram(program, args, { timeoutMs: 15_000 })).stdout);
  };
  const [fastest, other] = processListers();
  const listed = await ask(fastest).catch(() => []);
  return listed.length > 0 ? listed : ask(other);
}

export const findGameOnWindows = async (root: number): Promise<number | undefined> =>
  findGameStartedBy(await listProcesses(), root);
