import type { Stage } from '../../texts/stages';
import type { OnlinePlayersAnswer } from '../contract/servers/live';
import type { Route } from './route';

/** A line or part of the console output. */
export interface ConsoleEntry {
  readonly stream: 'stdout' | 'stderr';
  readonly line: string;
  /** `line` as a code for translation, for texts of the service itself. */
  readonly phrase?: Stage;
  readonly timestamp: number;
}

export interface ConsoleLineEvent extends ConsoleEntry {
  readonly type: 'console';
}

export type GameStatus = 'starting' | 'online' | 'stopping' | 'offline';

export interface ServerStatusEvent {
  readonly type: 'server_status';
  readonly status: GameStatus;
  /** Why the server is offline, if the service has detected that. "script_failed": the start script ran no game. */
  readonly reason?: 'crash_recovery' | 'script_failed';
  /** The exit code of the game; null when a signal has ended it. */
  readonly exitCode?: number | null;
}

export interface OnlinePlayersEvent {
  readonly type: 'players';
  /** In the order in which the players joined. */
  readonly players: readonly string[];
}

export interface ConsoleRoutes {
  'GET /console/history': Route<{ readonly lines: readonly ConsoleEntry[] }>;
  'POST /console/command': Route<{ readonly sent: true }, { readonly command: string }>;
  'GET /players/online': Route<{ readonly players: readonly string[] }>;
  /** Asks the game for its online players. `hasPlugins`: plugins may replace the command "list". */
  'POST /players/online': Route<OnlinePlayersAnswer, { readonly hasPlugins: boolean }>;
}

export interface ConsoleStreams {
  /** Starts with the stored lines of the current run and the online players. */
  '/console/stream': ConsoleLineEvent | ServerStatusEvent | OnlinePlayersEvent;
}
