import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join, resolve } from 'node:path';

/**
 * Leads the application to the stand-in launcher in place of the real one. Tests and tools, which may be built to any
 * place, run in the project's folder.
 */
export const GAME_LAUNCHER = { VEZORIVARIVE_GAME_LAUNCHER: resolve('sandbox/game-launcher/portablemc') };

interface LauncherOrders {
  /** The lines of the game. */
  readonly says?: readonly string[];
  /** Of the game, which is played on when this is absent. */
  readonly exitCode?: number;
  readonly afterMs?: number;
  /** What the launcher makes of the player's tokens. */
  readonly renewsTo?: { readonly refreshToken: string; readonly accessToken: string };
  /** Why the launcher does not start the game. */
  readonly refuses?: string;
  /** How long it takes to fetch the game. */
  readonly fetchMs?: number;
}

interface LauncherCall {
  readonly args: readonly string[];
  readonly cwd: string;
  readonly account?: {
    readonly accounts: readonly Readonly<Record<string, string>>[];
    /** The rights of the file. */
    readonly mode: number;
  };
  readonly pid: number;
  readonly game: number;
}

/** Tells the stand-in what to do, and how it was called. */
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

  order(orders: LauncherOrders = {}): void {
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
