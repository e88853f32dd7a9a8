import type { Stats } from 'node:fs';
import { open, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { abortableSleep } from '#node/cancellation';
import { withFolderTimeout } from '#node/folders/folder-timeout';
import { findScriptProcesses, hasFileAs } from '#node/game-process';
import { isAlive } from '#node/processes';
import { normalizeLogLine } from '#shared/rules/console-line';
import { readGameVersion } from '#shared/rules/startup-line';
import { logError } from '../log';
import { followLog } from './follow-log';

const onWindows = process.platform === 'win32';
/** The pause between looks for the game. Windows and macOS have to start a program for each look. */
const LOOK_MS = { linux: 250, win32: 3000 }[process.platform as string] ?? 1000;
/** The pause between looks whether a known process still runs, which is quick everywhere. */
const WATCH_MS = 50;
/** The time for a script's remaining output after its game has ended. */
const REMAINING_OUTPUT_MS = 1000;
/** A new game that prints nothing for this long writes its output elsewhere. */
const FIRST_OUTPUT_MS = 3000;
/**
 * A script that does nothing for this long waits for an answer. While a server is created, the user cannot give one.
 */
const IDLE_MS = 15_000;
/** Some scripts ask until they get the right answer. */
const MAX_ANSWERS = 3;

/** A line in the log of a game since 1.7, such as "[12:34:56] [main/INFO]: Loading". */
const GAME_LOG_LINE = /^\[.+\] \[.+\/(?:TRACE|DEBUG|INFO|WARN|ERROR|FATAL)\]/m;

/** Java itself reports these, before or instead of the game. */
const JAVA_FAILED = /^Error: |^Exception in thread "main"/;
/** One failure may print several such lines. */
const SAME_FAILURE_MS = 1000;
/** Scripts may run Java for its version or for an installer, but not this often. */
const MAX_OTHER_JAVAS = 10;
const STOPS = /^Stopping (?:the )?server/;
const CRASHES = /^(?:This crash report has been saved to|Encountered an unexpected exception)/;

/** The process of a start script as `ScriptWatch` needs it. */
interface WatchedScript {
  readonly pid: number;
  /** Whether the script has ended. Its game may run on in the background. */
  readonly hasEnded: () => boolean;
  /** Milliseconds since the last console output. */
  readonly silence: () => number;
  readonly pressKey: () => void;
  /** Receives the lines of a game that does not write to the console. */
  readonly onLogLine: (line: string) => void;
}

/** Presses a key when a script does nothing but wait. */
class Answers {
  #given = 0;
  #idleSince = performance.now();

  constructor(private readonly script: Pick<WatchedScript, 'silence' | 'pressKey'>) {}

  scriptWorks(): void {
    this.#idleSince = performance.now();
  }

  /** Returns false if the script still waits after all answers. */
  giveIfIdle(): boolean {
    const { silence, pressKey } = this.script;
    if (Math.min(silence(), performance.now() - this.#idleSince) <= IDLE_MS) return true;
    this.#idleSince = performance.now();
    if (this.#given === MAX_ANSWERS) return false;
    this.#given++;
    pressKey();
    return true;
  }
}

/**
 * Finds the game below a start script, and detects its end. Scripts may run other Java programs first, leave the game
 * in the background, and continue after its end, to wait for a key or to start the game again.
 *
 * Every game writes to its log as soon as it starts, and other programs write no such lines there. The newest Java
 * process at that moment is the game.
 */
export class ScriptWatch {
  readonly #log: string;
  readonly #oldLog: Promise<Stats | undefined>;
  #hasGame = false;
  #isInBackground = false;
  #game: number | undefined;
  /** How often Java failed to launch. Some scripts install the server after the first failure. */
  #failedLaunches = 0;
  #lastFailureAt = Number.NEGATIVE_INFINITY;
  #isStopping = false;
  #hasCrashed = false;
  #hasEnded = false;

  constructor(private readonly folder: string) {
    this.#log = join(folder, 'logs', 'latest.log');
    this.#oldLog = withFolderTimeout(folder, () => stat(this.#log)).catch(() => undefined);
  }

  readLine(written: string): void {
    if (this.#hasEnded) return; // later output does not belong to this game
    const line = normalizeLogLine(written);
    this.#hasGame ||= readGameVersion(written) !== undefined; // the oldest versions have another log
    if (JAVA_FAILED.test(line)) {
      const now = performance.now();
      this.#failedLaunches += Number(now - this.#lastFailureAt > SAME_FAILURE_MS);
      this.#lastFailureAt = now;
    }
    this.#isStopping ||= STOPS.test(line);
    this.#hasCrashed ||= CRASHES.test(line);
  }

  /** A script's exit code is that of its last command, which is seldom the game. */
  exitCodeOf(script: number | null, wasEnded: boolean): number | null {
    if (!this.#hasGame && this.#failedLaunches === 0) return script;
    if (this.#isStopping && !this.#hasCrashed) return 0;
    return script === 0 || wasEnded ? 1 : script;
  }

  /** Whether the script has started the game. */
  get hasGame(): boolean {
    return this.#hasGame;
  }

  /** Whether the game reads no commands. */
  get isInBackground(): boolean {
    return this.#isInBackground;
  }

  /** The beginning of what the log has gained since the start of the script. */
  async #readNewLog(): Promise<string> {
    const old = await this.#oldLog;
    const log = await open(this.#log);
    try {
      const { ino, size } = await log.stat();
      const isContinued = old?.ino === ino && old.size <= size;
      const { bytesRead, buffer } = await log.read({ position: isContinued ? old.size : 0 });
      return buffer.toString('utf8', 0, bytesRead);
    } finally {
      await log.close();
    }
  }

  async #hasStarted(): Promise<boolean> {
    if (!this.#hasGame) {
      const added = await withFolderTimeout(this.folder, () => this.#readNewLog()).catch(() => '');
      this.#hasGame ||= GAME_LOG_LINE.test(added);
    }
    return this.#hasGame;
  }

  /** Whether the game has started, and what runs for the script. */
  async look(script: number) {
    if (this.#game && isAlive(this.#game)) return { hasGame: true, javas: [this.#game], idle: 0, others: 0 };
    const hasGame = await this.#hasStarted(); // asked first, so that the game is among the processes
    return { hasGame, ...(await findScriptProcesses(script)) };
  }

  /** Resolves when the game has ended, and the script has ended too, had a moment to do so, or starts another game. */
  async gameEnd(script: WatchedScript): Promise<void> {
    const { pid, hasEnded } = script;
    const earlierJavas = await this.#endOfGame(script);
    // On Windows, a look takes so long that a script could start the game again after the user has stopped it.
    const lastWordsEnd = performance.now() + (onWindows && this.#isStopping ? 0 : REMAINING_OUTPUT_MS);
    while (!hasEnded() && performance.now() < lastWordsEnd) {
      const { javas } = await findScriptProcesses(pid);
      if (javas.some((java) => !earlierJavas.has(java))) break;
      await abortableSleep(WATCH_MS);
    }
    this.#hasEnded = true;
  }

  /** Returns the ids of all Java processes until then. */
  async #endOfGame(script: WatchedScript): Promise<ReadonlySet<number>> {
    const javas = new Set<number>();
    const game = await this.#findGame(script, javas);
    if (game) await this.#follow(game, script);
    return javas;
  }

  /**
   * Waits for the game and adds all Java processes until then to `earlierJavas`. Returns undefined if the game has ended
   * already, or if the script will not start one.
   */
  async #findGame(script: WatchedScript, earlierJavas: Set<number>): Promise<number | undefined> {
    const { pid, hasEnded } = script;
    const answers = new Answers(script);
    while (!(onWindows && hasEnded())) {
      const isOver = hasEnded();
      const { hasGame, javas, idle, others } = await this.look(pid);
      for (const javaPid of javas) earlierJavas.add(javaPid);
      const java = javas.at(-1);
      if (java && hasGame) return java;
      if (java) {
        // An installer, or the game before the first line of its log.
        while (isAlive(java) && !(await this.#hasStarted())) await abortableSleep(WATCH_MS);
        answers.scriptWorks();
      }
      const isHopeless = this.#failedLaunches > 1 || earlierJavas.size > MAX_OTHER_JAVAS;
      if (isHopeless && !this.#hasGame) return undefined;
      if (java) continue;

      const gameHasEnded = hasGame && earlierJavas.size > 0;
      const allHaveEnded = isOver && idle + others === 0;
      if (gameHasEnded || allHaveEnded) return undefined;
      // On Windows, other programs of the script are not found.
      const mayWork = onWindows ? !hasGame && this.#failedLaunches === 0 : others > 0 && !isOver;
      if (mayWork) answers.scriptWorks();
      const waitsInVain = !answers.giveIfIdle();
      if (waitsInVain && (!hasGame || isOver)) return undefined;
      const nextLook = performance.now() + LOOK_MS;
      while (hasEnded() === isOver && performance.now() < nextLook) await abortableSleep(WATCH_MS);
    }
    return undefined;
  }

  /** Resolves at the end of the game. */
  async #follow(game: number, { silence, onLogLine }: WatchedScript): Promise<void> {
    this.#game = game;
    const foundAt = performance.now();
    const runs = () => isAlive(game);
    this.#isInBackground = await hasFileAs(0, game).catch(() => false);
    while (runs() && performance.now() - foundAt < FIRST_OUTPUT_MS) await abortableSleep(WATCH_MS);
    const isSilent = silence() > performance.now() - foundAt;
    try {
      if (isSilent && (await hasFileAs(1, game))) await followLog(this.#log, runs, onLogLine);
    } catch (error) {
      logError('[mc_server] The log of the game cannot be read:', error);
    }
    while (runs()) await abortableSleep(WATCH_MS);
  }
}
