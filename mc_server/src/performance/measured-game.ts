import { isAlive } from '#node/processes';
import type { LaunchedGame } from '../game';

const FIRST_PAUSE_MS = 1000;
const LONGEST_PAUSE_MS = 15_000;

/**
 * Finds the process to measure: the launched program, or the Java process of a start script, which may start late and
 * may be replaced. A search costs much more than a measurement, so the pauses between searches grow.
 */
export class MeasuredGame {
  #java: number | undefined;
  #pauseMs = FIRST_PAUSE_MS;
  #searchAt = 0;

  constructor(
    readonly launched: LaunchedGame,
    private readonly findJava: (script: number) => Promise<number | undefined>,
  ) {}

  /** Returns undefined while a script has not launched Java yet. */
  async find(now = Date.now()): Promise<number | undefined> {
    const { pid, command } = this.launched;
    // On Windows the launched process is the keeper, not the game.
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
