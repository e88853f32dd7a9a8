import type { ManagedJavaUpdateResult } from '#shared/types/control/game';

/** What a start needs from the managed Java runtimes. */
interface JavaRuntimes {
  findInstalledJava(major: number): Promise<string | undefined>;
  /** Never throws: the result always names a runtime. */
  ensureLatest(javaPath: string): Promise<ManagedJavaUpdateResult>;
}

/** The launched process: the game, or the shell of a start script above it. */
export interface LaunchedGame {
  readonly pid: number | undefined;
  readonly command: string;
}

/** Called at the start and the end of each game. Its errors are ignored. */
interface GameWatcher {
  gameStarted(game: LaunchedGame): void;
  gameEnded(): void;
}

let runtimes: JavaRuntimes | undefined;
const watchers: GameWatcher[] = [];

export function provideJavaRuntimes(managed: JavaRuntimes): void {
  runtimes = managed;
}

export function watchGame(watcher: GameWatcher): void {
  watchers.push(watcher);
}

export const javaRuntimes = (): JavaRuntimes | undefined => runtimes;

export function notifyWatchers(tell: (watcher: GameWatcher) => void): void {
  for (const watcher of watchers) {
    try {
      tell(watcher);
    } catch (error) {
      console.error('[mc_server] A watcher of the game failed:', error);
    }
  }
}
