import { resolve } from 'node:path';

/** An entry of the system's process list. */
export interface ListedProcess {
  readonly pid: number;
  /** The program's file name; Linux and macOS may cut it after 15 characters. */
  readonly name: string;
  readonly commandLine: string;
}

/** Parses the process list of PowerShell. */
export function parseWindowsListing(text: string): ListedProcess[] {
  const listing: unknown = JSON.parse(text || '[]');
  return (Array.isArray(listing) ? listing : [listing]).flatMap(({ ProcessId, Name, CommandLine }) =>
    typeof CommandLine === 'string' ? [{ pid: ProcessId, name: Name, commandLine: CommandLine }] : [],
  );
}

/** Parses the output of `ps -eo pid=,ucomm=,args=`. */
export function parseListing(text: string): ListedProcess[] {
  return text.split('\n').flatMap((line) => {
    const [, pid, name = '', commandLine = ''] = /^\s*(\d+)\s+(\S+)\s+(.*)$/.exec(line) ?? [];
    return pid ? [{ pid: Number(pid), name, commandLine }] : [];
  });
}

/** Whether a command line contains this folder or a path in it, but not another folder whose name begins the same. */
function containsPath(commandLine: string, folder: string): boolean {
  const text = commandLine.toLowerCase();
  const path = folder.toLowerCase();
  for (let at = text.indexOf(path); at >= 0; at = text.indexOf(path, at + 1)) {
    if (/^(?:[\\/"'\s]|$)/.test(text.slice(at + path.length))) return true;
  }
  return false;
}

export const javaProcessesFor = (
  processes: readonly ListedProcess[],
  serverDir: string,
): readonly ListedProcess[] =>
  processes.filter(
    ({ name, commandLine }) => /^javaw?(?:\.exe)?$/i.test(name) && containsPath(commandLine, serverDir),
  );

/** The name of the agent's control pipe on Windows. */
const CONTROL_PIPE = 'playitd-vezorivarive';

/** The tunnel agents that were started for this user-data folder. */
export const tunnelAgentsOf = (
  processes: readonly ListedProcess[],
  userDataDir: string,
): readonly ListedProcess[] =>
  processes.filter(
    ({ name, commandLine }) =>
      /^playitd?(?:\.exe)?$/i.test(name) &&
      (commandLine.includes(CONTROL_PIPE) || containsPath(commandLine, resolve(userDataDir))),
  );
