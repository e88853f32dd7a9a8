import type { Stage } from '../../texts/stages';
import type { Route } from './route';

/** One piece of console output. */
export interface ConsoleEntry {
  readonly stream: 'stdout' | 'stderr';
  readonly line: string;
  /** The same for the user's language, where the service itself says what it does. */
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
  /** Why it is offline, when the service itself found out. */
  readonly reason?: 'crash_recovery';
  /** Of a game that has ended; null when a signal ended it. */
  readonly exitCode?: number | null;
}

export interface ConsoleRoutes {
  'GET /console/history': Route<{ readonly lines: readonly ConsoleEntry[] }>;
  'POST /console/command': Route<{ readonly sent: true }, { readonly command: string }>;
  'GET /players/online': Route<{ readonly players: readonly string[] }>;
}

export interface ConsoleStreams {
  /** The lines that the service kept of this run come first. */
  '/console/stream': ConsoleLineEvent | ServerStatusEvent;
}
