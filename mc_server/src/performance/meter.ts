/*
 * Reads processor and memory usage of a game, with one kind of meter for Windows and one for other
 * systems. Both let `MeasuredGame` choose the process at each reading, since a script's Java
 * process can appear late or change. The Unix meter asks `pidusage` each time, while the Windows
 * meter keeps a running tool and therefore has to be ended. Both finally prefer the heap in use to
 * the memory of the process.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import pidusage from 'pidusage';
import { findJavaProcess } from '#node/game-process';
import type { PerformancePoint } from '#shared/types/contract/servers/live';
import { config } from '../configuration';
import { findGamePid, hasBedrockProgram, type LaunchedGame } from '../game';
import { readHeapInUse } from './heap';
import { MeasuredGame } from './measured-game';
import { WindowsCounters } from './windows-tools';

type Usage = Pick<PerformancePoint, 'cpuUsage' | 'memoryUsage'>;

/** Measures one game from its launch to its end. */
export interface Meter {
  /** Throws when the game cannot be measured at the moment. */
  read(): Promise<Usage>;
  end?(): void;
}

const megabytes = (bytes: number) => bytes / 1_048_576;

/**
 * Without a heap reading, or with one of 0, the memory of the whole process remains.
 */
function withHeap(pid: number, usage: Usage): Usage {
  const heap = readHeapInUse(pid);
  return heap ? { ...usage, memoryUsage: megabytes(heap) } : usage;
}

class UnixMeter implements Meter {
  readonly #game: MeasuredGame;

  constructor(private readonly launched: LaunchedGame) {
    this.#game = new MeasuredGame(launched, async (script) => {
      const pid = await findGamePid();
      // Finding only the script counts as finding nothing, so that the search for Java goes on.
      return pid === script ? undefined : pid;
    });
  }

  async read(): Promise<Usage> {
    // Until Java is found, the script itself is measured.
    const pid = (await this.#game.find()) ?? this.launched.pid ?? 0;
    const { cpu, memory } = await pidusage(pid);
    return withHeap(pid, { cpuUsage: cpu, memoryUsage: megabytes(memory) });
  }
}

const FIRST_READING_MS = 3000;

class WindowsMeter implements Meter {
  readonly #game: MeasuredGame;
  #counters: WindowsCounters | undefined;

  constructor(launched: LaunchedGame) {
    this.#game = new MeasuredGame(launched, findJavaProcess);
  }

  async read(): Promise<Usage> {
    const nothing = { cpuUsage: 0, memoryUsage: 0 };
    const pid = await this.#game.find();
    if (!pid) return nothing;
    // A replaced Java process has another id, so the tool that watches the former one is ended
    // first.
    if (this.#counters?.pid !== pid) {
      this.end();
      this.#counters = new WindowsCounters(pid, hasBedrockProgram(config().serverDir) ? 'bedrock' : 'java');
      const end = Date.now() + FIRST_READING_MS;
      // A new tool needs a moment for its first row; after three seconds the reading is zero
      // instead.
      while (!this.#counters?.reading && Date.now() < end) await sleep(200);
    }
    return withHeap(pid, this.#counters?.reading ?? nothing);
  }

  end(): void {
    this.#counters?.end();
    this.#counters = undefined;
  }
}

export const meterOf = (launched: LaunchedGame): Meter =>
  process.platform === 'win32' ? new WindowsMeter(launched) : new UnixMeter(launched);
