import type { ServerStatus } from '#shared/types/server-record';

/*
 * The states of a server and the events that change them. All requests (from the user, a scheduled task, a crash, or the
 * start and end of the application) become one of these events.
 *
 *   offline ──start──▶ preparing ──launched──▶ starting ──ready──▶ online
 *      ▲                   └──────────────┬────────┴─────────────────┘
 *      │                            stop, or ended
 *      │                                  ▼
 *      ├─────────cleaned─────────────── ending ◀──stop── restarting ──cleaned──▶ preparing
 *      │                                  │ └─────start─────▲
 *      │                               crashed
 *      │                                  ▼
 *      └───────────stop────────────── recovering ──start, at the latest after a pause──▶ preparing
 */
export type ServerState =
  | 'offline'
  /** The start steps are running; the game may already be launched. */
  | 'preparing'
  /** The game runs but is not ready for players. */
  | 'starting'
  | 'online'
  /** The game saves and stops, then the cleanup runs. */
  | 'ending'
  /** Like `ending`, with a new start afterwards. */
  | 'restarting'
  /** Waiting for the automatic restart after a crash. */
  | 'recovering';

export type ServerEvent =
  | 'start'
  | 'launched'
  | 'ready'
  | 'stop'
  /** The game ended by itself, or the start failed. */
  | 'ended'
  /** The cleanup is complete. */
  | 'cleaned'
  /** The cleanup is complete, and the server restarts automatically. */
  | 'crashed'
  /** A game from an earlier run of the application is still running. */
  | 'found';

const NEXT: Readonly<Record<ServerState, Readonly<Partial<Record<ServerEvent, ServerState>>>>> = {
  offline: { start: 'preparing', found: 'ending' },
  preparing: { launched: 'starting', stop: 'ending', ended: 'ending' },
  starting: { ready: 'online', stop: 'ending', ended: 'ending' },
  online: { stop: 'ending', ended: 'ending' },
  ending: { start: 'restarting', cleaned: 'offline', crashed: 'recovering' },
  restarting: { stop: 'ending', cleaned: 'preparing', crashed: 'preparing' },
  recovering: { start: 'preparing', stop: 'offline' },
};

/** The next state, or undefined if the event does not apply to the current one. */
export const nextState = (state: ServerState, event: ServerEvent): ServerState | undefined =>
  NEXT[state][event];

export const isStartingUp = (state: ServerState): boolean => state === 'preparing' || state === 'starting';

/** The status that the window and other services see. */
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

/** The times of recent restarts including this one, or undefined if the server has crashed too often to restart. */
export function admitCrashRestart(earlier: readonly number[], now: number): readonly number[] | undefined {
  const recent = earlier.filter((time) => now - time < CRASH_WINDOW_MS);
  return recent.length < MAX_CRASH_RESTARTS ? [...recent, now] : undefined;
}
