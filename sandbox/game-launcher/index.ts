import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join, resolve } from 'node:path';

/**
 * Environment of an application that uses the stand-in launcher. The path is relative to the project folder, because
 * tests and tools are built elsewhere but run there.
 */
export const GAME_LAUNCHER = { VEZORIVARIVE_GAME_LAUNCHER: resolve('sandbox/game-launcher/portablemc') };

interface LauncherOptions {
  /** The game's output lines. */
  readonly says?: readonly string[];
  /** The game's exit code. Without one, the game keeps running. */
  readonly exitCode?: number;
  readonly afterMs?: number;
  /** The new tokens that the launcher gives the player. */
  readonly renewsTo?: { readonly refreshToken: string; readonly accessToken: string };
  /** The reason why the launcher refuses to start the game. */
  readonly refuses?: string;
  /** The duration of the game's download. */
  readonly fetchMs?: number;
}

interface LauncherCall {
  readonly args: readonly string[];
  readonly cwd: string;
  readonly account?: {
    readonly accounts: readonly Readonly<Record<string, string>>[];
    /** The permissions of the file. */
    readonly mode: number;
  };
  readonly pid: number;
  readonly game: number;
}

/** Controls the stand-in launcher and reads its recorded calls. */
export class LauncherScript {
  readonly #orders: string;
  readonly #record: string;

  constructor(folder: string) {
    this.#orders = join(folder, 'launcher-orders.json');
    this.#record = join(folder, 'launcher-calls.txt');
    this.order();
  }

  get environment() {
    return { ...GAME_LAUNCHER, GAME_LAUNCHER_ORDERS: this.#orders, GAME_LAUNCHER_RECORD: this.#record };
  }

  order(orders: LauncherOptions = {}): void {
    writeFileSync(this.#orders, JSON.stringify(orders));
  }

  /** The oldest first. */
  get calls(): readonly LauncherCall[] {
    if (!existsSync(this.#record)) return [];
    return readFileSync(this.#record, 'utf8')
      .split('\n')
      .flatMap((line) => (line ? JSON.parse(line) : []));
  }
}
