import { isAlive } from '#node/processes';
import type { LaunchedGame } from '../game';

const FIRST_PAUSE_MS = 1000;
const LONGEST_PAUSE_MS = 15_000;

/**
 * Knows which process to measure: what was launched, or the Java that a start script runs, which may come late and
 * may be followed by another one. Looking for it costs much more than a measurement, so it is looked for ever less
 * often while there is none.
 */
export class MeasuredGame {
  #java: number | undefined;
  #pauseMs = FIRST_PAUSE_MS;
  #searchAt = 0;

  constructor(
    readonly launched: LaunchedGame,
    private readonly findJava: (script: number) => Promise<number | undefined>,
  ) {}

  /** Undefined while a script has not launched any Java. */
  async find(now = Date.now()): Promise<number | undefined> {
    const { pid, command } = this.launched;
    // On Windows a small program of ours stands above each game.
    const isGame = process.platform !== 'win32' && !['bash', 'cmd'].includes(command);
    if (!pid || isGame) return pid;
    if (this.#java && isAlive(this.#java)) return this.#java;
    if (now < this.#searchAt) return undefined;
    this.#java = await this.findJava(pid);
    this.#pauseMs = this.#java ? FIRST_PAUSE_MS : Math.min(2 * this.#pauseMs, LONGEST_PAUSE_MS);
    this.#searchAt = now + this.#pauseMs;
    return this.#java;
  }
}
