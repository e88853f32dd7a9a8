import type { ChildProcess } from 'node:child_process';

/** How an update of the Java runtime went. The family of the runtimes says more than is needed here. */
export interface ManagedJavaUpdateResult {
  readonly status: 'external' | 'current' | 'updated' | 'failed';
  /** The executable to use from now on. */
  readonly javaPath: string;
  readonly major?: number;
  readonly version?: string;
  readonly previousVersion?: string;
}

/** What a start asks of the managed Java runtimes. */
export interface JavaRuntimes {
  findInstalledJava(major: number): Promise<string | undefined>;
  /** Never fails: the answer names a runtime in any case. */
  ensureLatest(javaPath: string): Promise<ManagedJavaUpdateResult>;
}

/** Hears of each game from its start to its end. What it throws is ignored. */
export interface GameWatcher {
  gameStarted(process: ChildProcess): void;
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

export function tellWatchers(tell: (watcher: GameWatcher) => void): void {
  for (const watcher of watchers) {
    try {
      tell(watcher);
    } catch (error) {
      console.error('[mc_server] A watcher of the game failed:', error);
    }
  }
}
