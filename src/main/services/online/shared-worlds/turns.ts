import type { SyncRelation } from '#shared/types/contract/online/shared-worlds';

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

/** The version that the player has chosen to continue with. */
export type Choice = 'local' | 'cloud';

export interface VersionComparison {
  /** The version in the cloud, and the version on which the local copy is based. */
  readonly cloud?: number;
  readonly own?: number;
  readonly isOwner: boolean;
  readonly choice?: Choice;
  /** The player has replaced the shared world with a different one. */
  readonly isReplaced?: boolean;
}

/**
 * Returns what must happen before a game may start. "fetch" downloads the cloud version and asks before it replaces
 * unsent changes. "keep own" keeps the local copy and saves the cloud version as a backup.
 */
export function requiredSync({
  cloud,
  own,
  isOwner,
  choice,
  isReplaced = false,
}: VersionComparison): 'nothing' | 'fetch' | 'keep own' | 'ask' | 'wait' {
  if (cloud === undefined) return isOwner ? 'nothing' : 'wait';
  if (choice) return choice === 'cloud' ? 'fetch' : 'keep own';
  if (isReplaced) return 'ask';
  return cloud === own ? 'nothing' : 'fetch';
}

/**
 * The relation that the window shows. An older cloud version counts as newer too, because a member has restored it.
 */
export function syncRelationOf({ cloud, own }: Pick<VersionComparison, 'cloud' | 'own'>): SyncRelation {
  if (cloud === undefined) return 'no_cloud_upload';
  return cloud === own ? 'synced' : 'cloud_ahead';
}
