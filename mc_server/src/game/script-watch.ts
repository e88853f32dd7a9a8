import { abortableSleep } from '#node/cancellation';
import { findJavaProcess } from '#node/game-process';
import { isAlive } from '#node/processes';

const onWindows = process.platform === 'win32';
/** The pause between looks for a Java process. Windows and macOS have to start a program for each look. */
const LOOK_MS = { linux: 250, win32: 3000 }[process.platform as string] ?? 1000;
/** The pause between looks whether a known process still runs, which is quick everywhere. */
const WATCH_MS = 50;
/** A Java process that ends sooner may only have printed its version. */
const SHORTEST_GAME_MS = 1000;
/** The time for a script's remaining output after its game has ended. */
const REMAINING_OUTPUT_MS = 1000;
/**
 * After a failure, a script without output and without Java for this long probably waits for a key; its question is
 * visible only in a terminal.
 */
const SILENCE_MS = 10_000;

/** Games and loaders print the time first; installers and scripts seldom do. */
const MIN_GAME_LINES = 2;
const GAME_LINE = /^\[[^\]]*\d\d:\d\d:\d\d|^\d{4}-\d\d-\d\d \d\d:\d\d:\d\d \[/;
/** Java itself reports these, before or instead of the game. */
const JAVA_FAILED = /^Error: |^Exception in thread "main"/;
/** One failure may print several such lines. */
const SAME_FAILURE_MS = 1000;
/** Scripts may run Java for its version or for an installer, but not this often. */
const MAX_OTHER_JAVAS = 10;
const CONTROL_SEQUENCES = /\x1b\[[\d;?]*[a-z]/gi;
const STOPS = /Stopping (?:the )?server/;
const CRASHES = /This crash report has been saved to|Encountered an unexpected exception/;

/** The process of a start script as `ScriptWatch` needs it. */
interface WatchedScript {
  readonly pid: number;
  readonly hasEnded: () => boolean;
  /** Milliseconds since the last console output. */
  readonly silence: () => number;
  readonly pressKey: () => void;
}

interface FoundJava {
  readonly pid: number;
  readonly foundAt: number;
  /** The number of the game's lines before the process was found. */
  readonly linesBefore: number;
}

/**
 * Detects the end of a game that a start script has started: many scripts continue, to wait for a key or to start the
 * game again.
 */
export class ScriptWatch {
  #gameLines = 0;
  /** How often Java failed to launch. Some scripts install the server after the first failure. */
  #failedLaunches = 0;
  #lastFailureAt = Number.NEGATIVE_INFINITY;
  #java: FoundJava | undefined;
  #isStopping = false;
  #hasCrashed = false;
  #hasEnded = false;

  readLine(written: string): void {
    if (this.#hasEnded) return; // later output does not belong to this game
    const line = written.replace(CONTROL_SEQUENCES, '');
    this.#gameLines += Number(GAME_LINE.test(line));
    if (JAVA_FAILED.test(line)) {
      const now = performance.now();
      this.#failedLaunches += Number(now - this.#lastFailureAt > SAME_FAILURE_MS);
      this.#lastFailureAt = now;
    }
    this.#isStopping ||= STOPS.test(line);
    this.#hasCrashed ||= CRASHES.test(line);
  }

  /** Also true for a game that `findJavaProcess` misses, because the script has started it in another session. */
  get hasGameOutput(): boolean {
    return this.#gameLines > 0;
  }

  /** A script's exit code is that of its last command, which is seldom the game. */
  exitCodeOf(script: number | null, wasEnded: boolean): number | null {
    if (this.#gameLines + this.#failedLaunches === 0) return script;
    if (this.#isStopping && !this.#hasCrashed) return 0;
    return script === 0 || wasEnded ? 1 : script;
  }

  /** Whether the script runs Java. */
  async findJava(script: number): Promise<boolean> {
    if (this.#java && isAlive(this.#java.pid)) return true;
    const pid = await findJavaProcess(script);
    const linesBefore = this.#gameLines;
    this.#java = pid === undefined ? undefined : { pid, foundAt: performance.now(), linesBefore };
    return pid !== undefined;
  }

  /** Whether a Java process that has ended was the game. */
  #wasGame({ foundAt, linesBefore }: FoundJava): boolean {
    const lines = this.#gameLines - linesBefore;
    return this.#isStopping || (lines >= MIN_GAME_LINES && performance.now() - foundAt > SHORTEST_GAME_MS);
  }

  /** Resolves when the game has ended, and the script has ended too, had a moment to do so, or starts another game. */
  async gameEnd({ pid, hasEnded, silence, pressKey }: WatchedScript): Promise<void> {
    let nextLook = performance.now() + LOOK_MS;
    let hasPressed = false;
    let otherJavas = 0;
    while (!hasEnded()) {
      await abortableSleep(WATCH_MS);
      const java = this.#java;
      if (java ? isAlive(java.pid) : performance.now() < nextLook) continue;
      if ((java && this.#wasGame(java)) || this.#failedLaunches > 1 || otherJavas > MAX_OTHER_JAVAS) break;
      otherJavas += Number(java !== undefined);
      if (await this.findJava(pid)) continue;
      nextLook = performance.now() + LOOK_MS;
      if (silence() < SILENCE_MS) {
        hasPressed = false;
      } else if (!hasPressed && this.#failedLaunches + this.#gameLines > 0) {
        pressKey();
        hasPressed = true;
      }
    }
    // On Windows, a look takes so long that a script could start the game again after the user has stopped it.
    const lastWordsEnd = performance.now() + (onWindows && this.#isStopping ? 0 : REMAINING_OUTPUT_MS);
    while (!hasEnded() && performance.now() < lastWordsEnd && !(await findJavaProcess(pid))) {
      await abortableSleep(WATCH_MS);
    }
    this.#hasEnded = true;
  }
}
