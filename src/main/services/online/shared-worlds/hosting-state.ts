/*
 * The states of one shared world on this computer. README.md in this folder explains the rules.
 *
 *   idle ────start───▶ preparing ──prepared──▶ hosting
 *    ▲                  │    ▲                   │
 * released         stopped  start             stopped
 *    │                  ▼    │                   │
 *    └────────────── finishing ◀─────────────────┘
 */
export type HostingState =
  /** This computer does not host. Other members may. */
  | 'idle'
  /** Claims the host role and updates the local copy. */
  | 'preparing'
  /** The local copy is the newest version, and a game may change it. */
  | 'hosting'
  /** The game has ended. The host role is kept until all changes are uploaded. */
  | 'finishing';

export type HostingEvent =
  | 'start'
  | 'prepared'
  /** The game has ended or will not start, or a host role is left from an earlier run of the application. */
  | 'stopped'
  /** An upload has succeeded, or there was nothing to upload. */
  | 'sent'
  /** An upload or the release of the role has failed, or its result is unknown. */
  | 'failed'
  /** Another computer is the host, or the cloud has a version that does not match the local copy. */
  | 'lost'
  | 'released';

export type Action = 'upload' | 'release' | 'retry' | 'stop game';

const NEXT: Readonly<
  Record<HostingState, Readonly<Partial<Record<HostingEvent, readonly [HostingState, Action?]>>>>
> = {
  idle: {
    start: ['preparing'],
    stopped: ['finishing', 'upload'],
    // A transfer that the user starts while no game runs claims the role for itself.
    sent: ['finishing', 'release'],
    lost: ['finishing', 'release'],
    failed: ['finishing', 'retry'],
  },
  preparing: {
    prepared: ['hosting'],
    stopped: ['finishing', 'upload'],
    lost: ['preparing', 'stop game'],
  },
  hosting: { stopped: ['finishing', 'upload'], lost: ['hosting', 'stop game'] },
  finishing: {
    start: ['preparing'],
    stopped: ['finishing', 'upload'],
    sent: ['finishing', 'release'],
    // The local changes were not uploaded. The next start asks which version to keep.
    lost: ['finishing', 'release'],
    failed: ['finishing', 'retry'],
    released: ['idle'],
  },
};

/** Returns the next state and what to do. Events that do not fit the current state are ignored. */
export const nextState = (
  state: HostingState,
  event: HostingEvent,
): readonly [state: HostingState, action?: Action] => NEXT[state][event] ?? [state];
