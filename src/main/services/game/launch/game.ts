import type { ChildProcess } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { type FileHandle, open, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { FailureError } from '#node/failure';
import { unicodeEnvironment } from '#node/locale';
import { makeFolder } from '#node/places';
import { endGroup, startProgram } from '#node/processes';
import { SaidTexts } from './said-texts';

export interface GameStart {
  readonly program: string;
  readonly args: readonly string[];
  readonly instanceDir: string;
  readonly secrets: readonly string[];
  /** Hears each line, and a few times a second the progress of the launcher, which the next text replaces. */
  readonly onText: (text: string, isPassing: boolean) => void;
}

interface GameEnd {
  /** Null when a signal ended the launcher. */
  readonly exitCode: number | null;
  readonly wasCancelled: boolean;
}

/** The launcher says this when the game itself runs, and when that has ended. It ends with 0 whatever the game did. */
const LAUNCHED = /(?:^|\s)Launched\s*$/;
const TERMINATED = /(?:^|\s)Terminated: (-?\d+)\s*$/;

const LOOK_MS = 250;
/** A game may save what it has to. */
const GRACE_MS = 2000;

/**
 * A game with its launcher, which fetches the game before it starts it. Both write into a file, so that they outlive the
 * application.
 */
export class Game {
  readonly ended: Promise<GameEnd>;
  readonly #launched: Promise<void>;
  #onLaunched = () => {};
  #isLaunched = false;
  #lastLine = '';
  #exitCode: number | undefined;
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

  /** Fails when the launcher cannot be started. */
  static async start(start: GameStart): Promise<Game> {
    const { program, args, instanceDir } = start;
    const logs = join(instanceDir, 'logs');
    await makeFolder(logs);
    const logPath = join(logs, `launcher-${randomUUID()}.log`);
    const log = await open(logPath, 'wx+', 0o600);
    try {
      // The launcher writes the player's token into it. An open file needs no name.
      await rm(logPath).catch((error) => console.warn('[LaunchClient] The log keeps its name:', error));
      const child = startProgram(program, args, {
        cwd: instanceDir,
        env: { ...unicodeEnvironment(), PMC_VERBOSE: '1' }, // otherwise it does not tell how the game has ended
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

  /** Waits until the launcher has fetched the game and started it. Fails when the launcher ends before. */
  async untilLaunched(): Promise<void> {
    await Promise.race([this.#launched, this.ended]);
    if (!this.#isLaunched) throw new FailureError('gameNotLaunched', { detail: this.#lastLine });
  }

  /** Ends the game with everything that belongs to it. Never fails. */
  async end(): Promise<void> {
    this.#wasCancelled = true;
    await endGroup(this.child, { graceMs: GRACE_MS }).catch((error) =>
      console.warn('[LaunchClient] The launcher does not end:', error),
    );
  }

  async #follow(): Promise<GameEnd> {
    const { child, log, start } = this;
    const exited = new Promise<true>((resolve) => {
      if (child.exitCode !== null || child.signalCode !== null) resolve(true);
      else child.once('exit', () => resolve(true));
    });
    const texts = new SaidTexts(start.secrets);
    const buffer = Buffer.alloc(64 * 1024);
    let position = 0;
    let progress = '';
    let isOver = false;
    try {
      while (!isOver) {
        isOver = await Promise.race([exited, sleep(LOOK_MS, false, { ref: false })]);
        for (;;) {
          const { bytesRead } = await log.read({ position, buffer });
          if (bytesRead === 0) break;
          position += bytesRead;
          for (const line of texts.take(buffer.subarray(0, bytesRead))) this.#hear(line);
        }
        if (texts.progress && texts.progress !== progress) this.#hear(texts.progress, true);
        progress = texts.progress;
      }
      for (const line of texts.finish()) this.#hear(line);
      return { exitCode: this.#exitCode ?? child.exitCode, wasCancelled: this.#wasCancelled };
    } finally {
      await log.close();
    }
  }

  #hear(text: string, isPassing = false): void {
    this.#lastLine = text;
    const [, exitCode] = TERMINATED.exec(text) ?? [];
    if (exitCode !== undefined) this.#exitCode = Number(exitCode);
    this.start.onText(text, isPassing);
    if (this.#isLaunched || !LAUNCHED.test(text)) return;
    this.#isLaunched = true;
    this.#onLaunched();
  }
}
