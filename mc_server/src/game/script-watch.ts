import { abortableSleep } from '#node/cancellation';
import { findJava } from '#node/game-process';
import { isAlive } from '#node/processes';

/** Windows and macOS start a program to look for a Java. */
const LOOK_MS = { linux: 250, win32: 3000 }[process.platform as string] ?? 1000;
/** A script may ask a Java for its version before it runs the game. */
const SHORTEST_GAME_MS = 1000;
/** What a script may take for its last words once its game has ended. */
const LAST_WORDS_MS = 1000;
/** A script that neither speaks nor runs a Java for so long waits for a key: the question needs a terminal to be seen. */
const SILENCE_MS = 10_000;

/** Games and their loaders put the time first; installers and the scripts themselves do not. */
const GAME_LINE = /^\[[^\]]*\d\d:\d\d:\d\d|^\d{4}-\d\d-\d\d \d\d:\d\d:\d\d \[/;
const JAVA_GAVE_UP =
  /UnsupportedClassVersionError|Could not create the Java Virtual Machine|Unable to access jarfile|Could not find or load main class/;
const STOPS = /Stopping (?:the )?server/;
const CRASHES = /This crash report has been saved to|Encountered an unexpected exception/;

/** What the watch needs of the script that it follows. */
export interface WatchedScript {
  readonly pid: number;
  readonly hasEnded: () => boolean;
  /** Without a word on its console, in milliseconds. */
  readonly silence: () => number;
  readonly pressKey: () => void;
}

/** Tells when the game below a start script has ended: many scripts go on, to wait for a key or to start it again. */
export class ScriptWatch {
  #gameLines = 0;
  /** How often a Java could not run what it was given. Some scripts install a server after the first time. */
  #failedLaunches = 0;
  #isStopping = false;
  #hasCrashed = false;
  #hasEnded = false;

  readLine(line: string): void {
    if (this.#hasEnded) return; // what comes now is not of this game
    this.#gameLines += Number(GAME_LINE.test(line));
    this.#failedLaunches += Number(JAVA_GAVE_UP.test(line));
    this.#isStopping ||= STOPS.test(line);
    this.#hasCrashed ||= CRASHES.test(line);
  }

  /** The script's own code tells of its last command, which seldom is the game. */
  exitCodeOf(script: number | null, wasEnded: boolean): number | null {
    if (this.#gameLines + this.#failedLaunches === 0) return script;
    if (this.#isStopping && !this.#hasCrashed) return 0;
    return script === 0 || wasEnded ? 1 : script;
  }

  /** Resolves when the game has ended, and the script either had a moment to do the same or begins another one. */
  async gameEnd({ pid, hasEnded, silence, pressKey }: WatchedScript): Promise<void> {
    let java: number | undefined;
    let foundAt = 0;
    let linesBefore = 0;
    let hasPressed = false;
    while (!hasEnded()) {
      await abortableSleep(LOOK_MS);
      if (java && isAlive(java)) continue;
      const wasGame = java && this.#gameLines > linesBefore && performance.now() - foundAt > SHORTEST_GAME_MS;
      if (wasGame || this.#failedLaunches > 1) break;
      java = await findJava(pid);
      if (java) {
        foundAt = performance.now();
        linesBefore = this.#gameLines;
      } else if (silence() < SILENCE_MS) {
        hasPressed = false;
      } else if (!hasPressed) {
        pressKey();
        hasPressed = true;
      }
    }
    const lastWordsEnd = performance.now() + LAST_WORDS_MS;
    do await abortableSleep(50);
    while (!hasEnded() && performance.now() < lastWordsEnd && !(await findJava(pid)));
    this.#hasEnded = true;
  }
}
