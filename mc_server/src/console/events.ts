/** One piece of console output, as `GET /console/history` answers it. */
export interface ConsoleEntry {
  readonly stream: 'stdout' | 'stderr';
  readonly line: string;
  readonly timestamp: number;
}

export interface ConsoleLineEvent extends ConsoleEntry {
  readonly type: 'console';
}

export type ServerStatus = 'starting' | 'online' | 'stopping' | 'offline';

export interface ServerStatusEvent {
  readonly type: 'server_status';
  readonly status: ServerStatus;
  /** Why it is offline, when the service itself found out. */
  readonly reason?: 'crash_recovery';
  /** Of a game that has ended; null when a signal ended it. */
  readonly exitCode?: number | null;
}
