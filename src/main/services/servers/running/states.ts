import type { ServerStatus } from '#shared/types/server-record';

/*
 * Where a server stands, and what becomes of it. Whoever wants something of a server (the user, a restart, a schedule,
 * a crash, the start and the end of the application) enters here, with one of these events.
 *
 *   offline ──start──▶ preparing ──launched──▶ starting ──ready──▶ online
 *      ▲                   └──────────────┬────────┴─────────────────┘
 *      │                            stop, or ended
 *      │                                  ▼
 *      ├──────────tidied─────────────── ending ◀──stop── restarting ──tidied──▶ preparing
 *      │                                  │ └─────start─────▲
 *      │                               crashed
 *      │                                  ▼
 *      └───────────stop────────────── recovering ──start, at the latest after a pause──▶ preparing
 */
export type ServerState =
  | 'offline'
  /** The folder is made ready. Whether the game has been launched already is not known yet. */
  | 'preparing'
  /** The game runs and lets nobody in yet. */
  | 'starting'
  | 'online'
  /** The game saves and ends, and what belonged to its run is put away. */
  | 'ending'
  /** The same, and somebody wants it back. */
  | 'restarting'
  /** Crashed, and about to be started again. */
  | 'recovering';

export type ServerEvent =
  | 'start'
  | 'launched'
  | 'ready'
  /** Somebody wants the server offline. */
  | 'stop'
  /** The game is gone though nobody wanted that, or was never launched. */
  | 'ended'
  /** Nothing is left of the run. */
  | 'tidied'
  /** The same, and the server is to come back by itself. */
  | 'crashed'
  /** A game still runs that an earlier run of the application has left behind. */
  | 'found';

const NEXT: Readonly<Record<ServerState, Readonly<Partial<Record<ServerEvent, ServerState>>>>> = {
  offline: { start: 'preparing', found: 'ending' },
  preparing: { launched: 'starting', stop: 'ending', ended: 'ending' },
  starting: { ready: 'online', stop: 'ending', ended: 'ending' },
  online: { stop: 'ending', ended: 'ending' },
  ending: { start: 'restarting', tidied: 'offline', crashed: 'recovering' },
  restarting: { stop: 'ending', tidied: 'preparing', crashed: 'preparing' },
  recovering: { start: 'preparing', stop: 'offline' },
};

/** Nothing for an event that comes too late, or asks for what is under way already. */
export const nextState = (state: ServerState, event: ServerEvent): ServerState | undefined =>
  NEXT[state][event];

/** On its way to be online. */
export const isGoingUp = (state: ServerState): boolean => state === 'preparing' || state === 'starting';

/** What everybody else is told. */
export const STATUS_OF: Readonly<Record<ServerState, ServerStatus>> = {
  offline: 'offline',
  preparing: 'starting',
  starting: 'starting',
  online: 'online',
  ending: 'stopping',
  restarting: 'stopping',
  recovering: 'offline',
};

const CRASH_WINDOW_MS = 120_000;
const MAX_CRASH_RESTARTS = 5;

/** The restarts that count from now on, this one included; nothing when the server crashes too often for another. */
export function admitCrashRestart(earlier: readonly number[], now: number): readonly number[] | undefined {
  const recent = earlier.filter((time) => now - time < CRASH_WINDOW_MS);
  return recent.length < MAX_CRASH_RESTARTS ? [...recent, now] : undefined;
}
