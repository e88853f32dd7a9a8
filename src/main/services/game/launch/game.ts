import type { ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { type FileHandle, open, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { StringDecoder } from 'node:string_decoder';
import { unicodeEnvironment } from '#node/locale';
import { makeFolder } from '#node/places';
import { endGroup, startProgram } from '#node/processes';
import { clientProcessesIn, killClientMinecraftByInstanceDir } from './game-processes';

export interface GameStart {
  readonly program: string;
  readonly args: readonly string[];
  readonly instanceDir: string;
  /** What is taken out of every line: some games write down with which token they run. */
  readonly secrets: readonly string[];
}

export interface GameEnd {
  /** Null when a signal ended the launcher. */
  readonly exitCode: number | null;
  readonly wasCancelled: boolean;
}

/** A launcher that ends so soon and without a failure has handed the game over, which goes on. */
const IGNORE_EXIT_CODE_0_MS_AFTER_READY = 4000;
const LOOK_MS = 150;
/** A game may save what it has to. */
const GRACE_MS = 2000;

/** Those that are being played, or may be. */
const games = new Set<Game>();

/** A game with its launcher. It says what it has to say into a file, so that it outlives the application. */
export class Game {
  readonly #startedAt = performance.now();
  readonly #decoder = new StringDecoder('utf8');
  #rest = '';
  #wasCancelled = false;

  private constructor(
    private readonly child: ChildProcess,
    private readonly log: FileHandle,
    readonly start: GameStart,
    /** Processes of games that were already played in the same folder; undefined when that could not be found out. */
    private readonly earlier: readonly number[] | undefined,
  ) {
    games.add(this);
  }

  /** Fails when the launcher cannot be started. */
  static async start(start: GameStart): Promise<Game> {
    const { program, args, instanceDir } = start;
    await makeFolder(join(instanceDir, 'logs'));
    const logPath = join(instanceDir, 'logs', 'vezorivarive-launcher.log');
    await rm(logPath, { force: true }).catch(() => {}); // an earlier game may still write into its own
    const earlier = await clientProcessesIn(instanceDir).catch((error) => {
      console.warn('[LaunchClient] It is not known who plays already:', error);
      return undefined;
    });
    const log = await open(logPath, 'w+', 0o600);
    try {
      const child = startProgram(program, args, {
        cwd: instanceDir,
        env: unicodeEnvironment(),
        stdio: ['ignore', log.fd, log.fd],
      });
      await once(child, 'spawn');
      child.unref();
      return new Game(child, log, start, earlier);
    } catch (error) {
      await log.close();
      throw error;
    }
  }

  /** Tells each line that is said, until the launcher ends. Undefined when the game goes on without it. */
  async follow(onLine: (line: string) => void): Promise<GameEnd | undefined> {
    const { child } = this;
    const exited = new Promise<void>((resolve) => {
      if (child.exitCode !== null || child.signalCode !== null) resolve();
      else child.once('exit', () => resolve());
    });
    const buffer = Buffer.alloc(64 * 1024);
    let position = 0;
    const read = async () => {
      for (;;) {
        const { bytesRead } = await this.log.read({ position, buffer });
        if (bytesRead === 0) return;
        position += bytesRead;
        this.#hear(this.#decoder.write(buffer.subarray(0, bytesRead)), onLine);
      }
    };
    let isOver = false;
    void exited.then(() => {
      isOver = true;
    });
    try {
      while (!isOver) {
        await read();
        await Promise.race([exited, new Promise((resolve) => setTimeout(resolve, LOOK_MS).unref())]);
      }
      const livedMs = performance.now() - this.#startedAt;
      const isHandedOver = child.exitCode === 0 && livedMs < IGNORE_EXIT_CODE_0_MS_AFTER_READY;
      if (isHandedOver && !this.#wasCancelled) return undefined;
      await read();
      this.#hear(`${this.#decoder.end()}\n`, onLine);
      games.delete(this);
      return { exitCode: child.exitCode, wasCancelled: this.#wasCancelled };
    } finally {
      await this.log.close();
    }
  }

  /** Ends the game with everything that belongs to it. Never fails. */
  async end(): Promise<void> {
    if (!games.delete(this)) return;
    this.#wasCancelled = true;
    const { instanceDir } = this.start;
    await endGroup(this.child, { graceMs: GRACE_MS }).catch((error) =>
      console.warn('[LaunchClient] The launcher does not end:', error),
    );
    // The player may have started the same server twice, also in an earlier run, and play there.
    const isShared = [...games].some(
      ({ child, start }) => start.instanceDir === instanceDir && child.exitCode === null,
    );
    if (!isShared && this.earlier) await killClientMinecraftByInstanceDir(instanceDir, this.earlier);
  }

  #hear(text: string, onLine: (line: string) => void): void {
    const lines = (this.#rest + text).split('\n');
    this.#rest = lines.pop() ?? '';
    for (const line of lines) {
      if (line.trim() === '') continue;
      onLine(this.start.secrets.reduce((said, secret) => said.replaceAll(secret, '[hidden]'), line));
    }
  }
}
