import type { ChildProcessWithoutNullStreams } from 'node:child_process';
import { once } from 'node:events';
import { constants } from 'node:fs';
import { access } from 'node:fs/promises';
import { delimiter, resolve } from 'node:path';
import { codeOf } from '#node/errors';
import { keeperPipe, startKeeper } from '#node/game-keeper';
import { endAbandonedGame, endGameGroup, hasFileAs } from '#node/game-process';
import { javaProgram } from '#node/java-program';
import { unicodeEnvironment } from '#node/locale';
import { type EndOptions, startProgram } from '#node/processes';
import { addLine, attachPromptAutoAnswer, readLines } from '../console';
import { logError } from '../log';
import type { LaunchPlan } from './launch';
import { ScriptWatch } from './script-watch';

/** How long a game may take to end after a stop command. */
interface StopLimits {
  /** Without any console output. */
  readonly quietMs: number;
  /** In total, even with console output. */
  readonly longestMs: number;
  /** After the termination signal, before the game is killed. */
  readonly graceMs: number;
}

const LIMITS: StopLimits = { quietMs: 30_000, longestMs: 5 * 60_000, graceMs: 10_000 };

const onWindows = process.platform === 'win32';

/**
 * Waits for a line and then becomes the program, which keeps its process id: so the id can be recorded before the
 * game runs. If the service dies in between, the input closes and nothing is launched.
 */
const LAUNCH_ON_FIRST_LINE = 'read -r go && exec "$0" "$@"';

/**
 * Throws the same error as a launch, because the waiting shell could report a missing program only by its exit code.
 */
export async function checkProgram(command: string, folder: string): Promise<void> {
  const folders = /[\\/]/.test(command) ? [folder] : (process.env.PATH ?? '').split(delimiter);
  const names = onWindows && !/\.exe$/i.test(command) ? [`${command}.exe`] : [command];
  let code: string | undefined;
  for (const path of folders.flatMap((place) => names.map((name) => resolve(place, name)))) {
    try {
      return await access(path, constants.X_OK);
    } catch (error) {
      code = codeOf(error);
    }
  }
  if (code) throw Object.assign(new Error(`spawn ${command} ${code}`), { code });
}

/**
 * Starts the process of a game, which runs once it receives a first line. On Windows that process is a keeper, since
 * a game would otherwise end together with its service.
 */
async function prepareGame({ command, args, script, hasWindow }: LaunchPlan, folder: string) {
  const options = { cwd: folder, env: unicodeEnvironment({ ...process.env, ...script?.env }) };
  if (onWindows) {
    return startKeeper(await keeperPipe(folder), [javaProgram(command), ...args], { ...options, hasWindow });
  }
  const child = startProgram('/bin/sh', ['-c', LAUNCH_ON_FIRST_LINE, command, ...args], {
    ...options,
    stdio: 'pipe',
  });
  await once(child, 'spawn');
  return child;
}

/** A launched game: a program and all processes that it starts, such as the Java process of a start script. */
export class GameProcess {
  /** The exit code, once the program and its outputs have ended. */
  readonly closed: Promise<number | null>;
  /** Resolves when all processes that the program started have ended too. */
  readonly gone: Promise<void>;
  readonly #script?: ScriptWatch;
  #isKilled = false;
  /** The game was ended without the time to save. */
  #wasCutOff = false;
  #lastOutputAt = performance.now();
  readonly #showUnfinishedLines: readonly (() => void)[];

  private constructor(
    readonly child: ChildProcessWithoutNullStreams,
    /** The launched program: the game, or the shell of a start script. */
    readonly command: string,
    private readonly folder: string,
    hasScript: boolean,
  ) {
    if (hasScript) this.#script = new ScriptWatch(folder);
    const closed = new Promise<number | null>((resolve) => this.child.once('close', resolve));
    this.closed = this.#script ? this.#endWithGame(this.#script, closed) : closed;
    this.gone = this.closed.then(() => this.#endAll()).catch(() => {});
    // `launch` and `closed` report the error.
    this.child.on('error', () => {});
    this.child.stdin.on('error', () => {});
    this.#showUnfinishedLines = (['stdout', 'stderr'] as const).map((stream) => this.#readLines(stream));
    attachPromptAutoAnswer(this.child, {
      answersWords: () => this.hasOnlyRunScript,
      onAnswer: (answer) => this.#showAnswer(answer),
    });
  }

  /** Returns a game that has a process id but runs only after `run`. Throws when the process cannot be started. */
  static async launch(plan: LaunchPlan, folder: string): Promise<GameProcess> {
    return new GameProcess(await prepareGame(plan, folder), plan.command, folder, plan.script !== undefined);
  }

  /** Lets the program run. */
  run(): void {
    this.child.stdin.write('\n');
  }

  /** Ends a script together with its game, even if the script would continue or has left the game behind. */
  async #endWithGame(script: ScriptWatch, closed: Promise<number | null>): Promise<number | null> {
    let hasClosed = false;
    let wasEnded = false;
    const { pid } = this.child;
    const follow = async () => {
      if (!pid) return;
      await script.gameEnd({
        pid,
        hasEnded: () => hasClosed,
        silence: () => performance.now() - this.#lastOutputAt,
        pressKey: () => {
          this.#showAnswer('');
          this.write('');
        },
        onLogLine: (line) => {
          this.#lastOutputAt = performance.now();
          this.#addLine(line, 'stdout');
        },
      });
      if (hasClosed) return;
      wasEnded = true;
      // Windows can only end what remains of a script by force.
      await this.#endAll({ graceMs: onWindows ? 0 : LIMITS.graceMs });
    };
    const followed = follow().catch((error) =>
      logError('[mc_server] The start script cannot be monitored:', error),
    );
    const code = await closed;
    hasClosed = true;
    if (!onWindows) await followed; // the game may run on in the background
    return this.#wasCutOff ? null : script.exitCodeOf(code, wasEnded);
  }

  /** Ends all processes that the program started, also when its keeper was killed. */
  async #endAll(options: EndOptions = {}): Promise<void> {
    await endGameGroup(this.child, options);
    if (onWindows && this.#script) await endAbandonedGame(this.folder, options.graceMs);
  }

  #readLines(stream: 'stdout' | 'stderr'): () => void {
    this.child[stream].on('data', () => {
      this.#lastOutputAt = performance.now();
    });
    return readLines(this.child[stream], (line) => this.#addLine(line, stream));
  }

  /** Shows a question, which often ends without a line break, and the answer that this service gives. */
  #showAnswer(answer: string): void {
    for (const show of this.#showUnfinishedLines) show();
    if (answer !== '') addLine(`> ${answer}`, 'stdout');
  }

  #addLine(line: string, stream: 'stdout' | 'stderr'): void {
    this.#script?.readLine(line);
    addLine(line.trimEnd(), stream);
  }

  /** True as soon as the game is killed; its processes may take a moment to end. */
  get isKilled(): boolean {
    return this.#isKilled;
  }

  /** Whether there was a start script but no game so far. */
  get hasOnlyRunScript(): boolean {
    return this.#script?.hasGame === false;
  }

  get isInBackground(): boolean {
    return this.#script?.isInBackground === true;
  }

  /** Writes one line to the game's console. Returns false when the game no longer reads. */
  write(line: string): boolean {
    const { stdin } = this.child;
    if (stdin.writable) stdin.write(`${line}\n`);
    return stdin.writable;
  }

  /** Ends the game at once, without saving. */
  kill(): void {
    this.#force(0).catch(() => {});
  }

  /**
   * Asks the game to save and end. Ends it by force when it no longer writes to its console. Resolves when the game
   * has closed.
   */
  async stop({ quietMs, longestMs, graceMs }: StopLimits = LIMITS): Promise<void> {
    const askedAt = performance.now();
    const { pid } = this.child;
    // The system may refuse to list processes.
    const state = pid ? await this.#script?.look(pid).catch(() => undefined) : undefined;
    const java = state?.javas.at(-1);
    // A script that has not started its game yet has nothing to save.
    if (state && !state.hasGame && !java) return this.#force(0);
    const mayBeGame = onWindows || state?.hasGame !== false;
    const isAsked = mayBeGame && (await this.#askToSave(java));
    while (isAsked) {
      const until = Math.min(askedAt + longestMs, Math.max(askedAt, this.#lastOutputAt) + quietMs);
      const left = until - performance.now();
      if (left <= 0) break;
      if (await this.#closesWithin(left)) return;
    }
    await this.#force(graceMs, askedAt + longestMs);
  }

  /** Returns false when the game no longer reads its console. */
  async #askToSave(java: number | undefined): Promise<boolean> {
    try {
      // A game in the background does not read the console.
      if (java && (await hasFileAs(0, java))) return process.kill(java, 'SIGTERM');
    } catch {
      // The game has just ended.
    }
    return this.write('stop');
  }

  async #force(graceMs: number, latest = 0): Promise<void> {
    this.#isKilled = true;
    this.#wasCutOff = graceMs === 0;
    const needsMoreTime = () => {
      const now = performance.now();
      this.#wasCutOff = now - this.#lastOutputAt > graceMs || now > latest;
      return !this.#wasCutOff;
    };
    // Windows has no signal that lets a game save, so only the time counts there.
    await this.#endAll({ graceMs, wasRequested: onWindows, needsMoreTime });
    if (await this.#closesWithin(1000)) return;
    // A process that has left the group still holds the outputs open.
    for (const output of [this.child.stdout, this.child.stderr]) output.destroy();
    await this.closed;
  }

  async #closesWithin(ms: number): Promise<boolean> {
    let timer: NodeJS.Timeout | undefined;
    const late = new Promise<false>((resolve) => {
      timer = setTimeout(resolve, ms, false);
    });
    const closed = await Promise.race([this.closed.then(() => true), late]);
    clearTimeout(timer);
    return closed;
  }
}
