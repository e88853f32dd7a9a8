import { readlink, realpath } from 'node:fs/promises';
import { join } from 'node:path';
import { endGroup, isAlive, runProgram } from '#node/processes';

/** A process that was noted as the game of a server, or as the script above it. */
export interface NotedGame {
  readonly pid: number;
  readonly folder: string;
  /** A moment at which it certainly ran, in milliseconds since 1970. */
  readonly notedAt: number;
}

const say = async (program: string, ...args: string[]) =>
  (await runProgram(program, args, { timeoutMs: 10_000 })).stdout;

/** Windows tells no working folder. There, a game that was started before it was noted is still the one noted. */
export function isNotedGame(said: string, notedAt: number): boolean {
  const [, name = '', startedAt] = /^(\S+) (\d+)\s*$/.exec(said) ?? [];
  return /^(?:javaw?|bedrock_server|cmd)$/i.test(name) && Number(startedAt) <= notedAt;
}

/** Whether it still runs. Its number may belong to somebody else by now. */
async function isStillTheGame({ pid, folder, notedAt }: NotedGame): Promise<boolean> {
  if (!isAlive(pid)) return false;
  if (process.platform === 'win32') {
    const program = join(
      process.env.SystemRoot ?? 'C:\\Windows',
      'System32/WindowsPowerShell/v1.0/powershell.exe',
    );
    const script = `$p = Get-Process -Id ${Number(pid)}; "$($p.Name) $(([DateTimeOffset]$p.StartTime).ToUnixTimeMilliseconds())"`;
    return isNotedGame(await say(program, '-NoProfile', '-NonInteractive', '-Command', script), notedAt);
  }
  const worksIn =
    process.platform === 'linux'
      ? await readlink(`/proc/${pid}/cwd`)
      : /^n(.*)$/m.exec(await say('lsof', '-a', '-d', 'cwd', '-p', String(pid), '-Fn'))?.[1];
  return worksIn === (await realpath(folder));
}

/** Ends a game whose console nobody can reach any more. A signal makes it save and end; without patience it is forced. */
export async function endGameProcess(game: NotedGame, graceMs: number): Promise<void> {
  if (await isStillTheGame(game).catch(() => false)) await endGroup(game.pid, { graceMs });
}
