import type { ChildProcess } from 'node:child_process';
import { availableParallelism } from 'node:os';
import { startProgram } from '#node/processes';
import { powerShell } from '#node/windows-processes';
import { type CounterReading, parseTypeperfRow, TypeperfRows } from './windows-output';

/** The counters of `typeperf` have translated names, so this script prints the same rows in any language. */
const follow = (pid: number) => `
$game = Get-Process -Id ${pid}
while (-not $game.HasExited) {
  $before = $game.TotalProcessorTime.TotalMilliseconds
  Start-Sleep -Seconds 1
  $game.Refresh()
  $cpu = [int](($game.TotalProcessorTime.TotalMilliseconds - $before) / 10)
  '"01/01/2000 00:00:00","${pid}","' + $cpu + '","' + $game.WorkingSet64 + '"'
}`;

/**
 * Measures one process with a tool that runs as long as the process does, since starting one for each reading would
 * be slow.
 */
export class WindowsCounters {
  reading: CounterReading | undefined;
  #tool: ChildProcess | undefined;
  #hasEnded = false;

  constructor(
    readonly pid: number,
    program: 'java' | 'bedrock',
  ) {
    const counters = ['ID Process', '% Processor Time', 'Working Set - Private'];
    const args = [...counters.map((counter) => `\\Process(${program}*)\\${counter}`), '-si', '1'];
    this.#run('typeperf', args, () => this.#run(...powerShell(follow(pid))));
  }

  /** `otherwise` is called when the tool ends without any reading. */
  #run(program: string, args: readonly string[], otherwise?: () => void): void {
    const rows = new TypeperfRows();
    const tool = startProgram(program, args, { stdio: ['ignore', 'pipe', 'ignore'] });
    this.#tool = tool;
    tool.stdout?.setEncoding('utf8').on('data', (piece: string) => {
      for (const row of rows.take(piece)) {
        this.reading = parseTypeperfRow(row, this.pid, availableParallelism()) ?? this.reading;
      }
    });
    tool.on('error', () => {});
    tool.once('close', () => {
      if (!this.#hasEnded && !this.reading) otherwise?.();
    });
  }

  end(): void {
    this.#hasEnded = true;
    this.#tool?.kill();
  }
}
