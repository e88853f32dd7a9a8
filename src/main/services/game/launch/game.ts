import type { ChildProcess } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { type FileHandle, open, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { FailureError } from '#node/failure';
import { unicodeEnvironment } from '#node/locale';
import { makeFolder } from '#node/paths';
import { endGroup, startProgram } from '#node/processes';
import { LauncherOutput } from './launcher-output';

export interface GameStart {
  readonly program: string;
  readonly args: readonly string[];
  readonly instanceDir: string;
  readonly secrets: readonly string[];
  /**
   * Called with each line, and several times per second with the launcher's progress, which replaces the
   * previous one.
   */
  readonly onText: (text: string, isTransient: boolean) => void;
}

interface GameEnd {
  /** Null when a signal ended the launcher or the game. */
  readonly exitCode: number | null;
  readonly wasCancelled: boolean;
}

/**
 * The launcher prints the first line when the game has started and the second when the game has ended. Its
 * own exit code is always 0.
 */
const LAUNCHED = /(?:^|\s)Launched\s*$/;
const TERMINATED = /(?:^|\s)Terminated: (-?\d+)\s*$/;
/** After a crash of Java, for example in a graphics driver, a signal ends the game, and the launcher prints 0. */
const JAVA_CRASHED = /^#\s+A fatal error has been detected by the Java Runtime Environment/;

const POLL_MS = 250;
/** Gives the game time to save. */
const GRACE_MS = 2000;

/**
 * A game and its launcher, which downloads the game before starting it. Both write to a file instead of a
 * pipe, so that they can outlive the application.
 */
export class Game {
  readonly ended: Promise<GameEnd>;
  readonly #launched: Promise<void>;
  #onLaunched = () => {};
  #isLaunched = false;
  #lastLine = '';
  #exitCode: number | undefined;
  #hasJavaCrashed = false;
  #wasCancelled = false;

  private constructor(
    private readonly child: ChildProcess,
    private readonly log: FileHandle,
    private readonly start: GameStart,
  ) {
    this.#launched = new Promise((resolve) => {
      this.#onLaunched = resolve;
    });
    this.ended = this.#follow();
  }

  /** Starts the launcher. Throws when that fails. */
  static async start(start: GameStart): Promise<Game> {
    const { program, args, instanceDir } = start;
    const logs = join(instanceDir, 'logs');
    await makeFolder(logs);
    const logPath = join(logs, `launcher-${randomUUID()}.log`);
    const log = await open(logPath, 'wx+', 0o600);
    try {
      // The log contains the player's token, so the file is deleted at once. It stays readable while it is open.
      await rm(logPath).catch((error) =>
        console.warn("[LaunchClient] Could not delete the launcher's log:", error),
      );
      const child = startProgram(program, args, {
        cwd: instanceDir,
        env: { ...unicodeEnvironment(), PMC_VERBOSE: '1' }, // without this, the launcher does not print the game's exit code
        stdio: ['ignore', log.fd, log.fd],
      });
      await once(child, 'spawn');
      child.unref();
      return new Game(child, log, start);
    } catch (error) {
      await log.close();
      throw error;
    }
  }

  /** Resolves when the launcher has started the game. Throws when the launcher ends before that. */
  async untilLaunched(): Promise<void> {
    await Promise.race([this.#launched, this.ended]);
    if (this.#isLaunched) return;
    if (this.#lastLine) throw new FailureError('gameNotLaunched', { detail: this.#lastLine });
    const { exitCode, signalCode } = this.child;
    throw new FailureError('launcherEndedSilently', { exitCode: exitCode ?? signalCode ?? '?' });
  }

  /** Ends the game and all its processes. Never fails. */
  async end(): Promise<void> {
    this.#wasCancelled = true;
    await endGroup(this.child, { graceMs: GRACE_MS }).catch((error) =>
      console.warn('[LaunchClient] Could not end the launcher:', error),
    );
  }

  async #follow(): Promise<GameEnd> {
    const { child, log, start } = this;
    const exited = new Promise<true>((resolve) => {
      if (child.exitCode !== null || child.signalCode !== null) resolve(true);
      else child.once('exit', () => resolve(true));
    });
    const texts = new LauncherOutput(start.secrets);
    const buffer = Buffer.alloc(64 * 1024);
    let position = 0;
    let progress = '';
    let isOver = false;
    try {
      while (!isOver) {
        isOver = await Promise.race([exited, sleep(POLL_MS, false, { ref: false })]);
        for (;;) {
          const { bytesRead } = await log.read({ position, buffer });
          if (bytesRead === 0) break;
          position += bytesRead;
          for (const line of texts.take(buffer.subarray(0, bytesRead))) this.#handleText(line);
        }
        if (texts.progress && texts.progress !== progress) this.#handleText(texts.progress, true);
        progress = texts.progress;
      }
      for (const line of texts.finish()) this.#handleText(line);
      const exitCode = this.#exitCode ?? child.exitCode;
      return {
        exitCode: this.#hasJavaCrashed ? exitCode || null : exitCode,
        wasCancelled: this.#wasCancelled,
      };
    } finally {
      await log.close();
    }
  }

  #handleText(text: string, isTransient = false): void {
    this.#lastLine = text;
    const [, exitCode] = TERMINATED.exec(text) ?? [];
    if (exitCode !== undefined) this.#exitCode = Number(exitCode);
    if (JAVA_CRASHED.test(text)) this.#hasJavaCrashed = true;
    this.start.onText(text, isTransient);
    if (this.#isLaunched || !LAUNCHED.test(text)) return;
    this.#isLaunched = true;
    this.#onLaunched();
  }
}
