import type { SyncRelation } from '#shared/types/contract/online/shared-worlds';

/*
 * Whose turn it is, as this computer sees one world. README.md beside this file says why these rules are enough.
 *
 *   away ───enter──▶ arriving ──arrived──▶ hosting
 *    ▲                │    ▲                  │
 * released          left   enter             left
 *    │                ▼    │                  │
 *    └───────────── leaving ◀─────────────────┘
 */
export type Turn =
  /** Others may host. */
  | 'away'
  /** Takes the role of the host, and brings its copy up to date. */
  | 'arriving'
  /** Its copy is the newest, and a game may write to it. */
  | 'hosting'
  /** The game is gone. The role is kept until everything played has arrived in the cloud. */
  | 'leaving';

export type TurnEvent =
  | 'enter'
  | 'arrived'
  /** No game runs any more, or none will; also when an earlier run of the application has left a role behind. */
  | 'left'
  /** An upload has arrived, or there was nothing to send. */
  | 'sent'
  /** Nobody knows whether it has. */
  | 'failed'
  /** Somebody else has the role, or the cloud has another version than the one from which this copy has grown. */
  | 'lost'
  | 'released';

export type Deed = 'upload' | 'release' | 'retry' | 'stop game';

const NEXT: Readonly<Record<Turn, Readonly<Partial<Record<TurnEvent, readonly [Turn, Deed?]>>>>> = {
  away: {
    enter: ['arriving'],
    left: ['leaving', 'upload'],
    // A transfer that somebody has asked for has taken the role for itself.
    sent: ['leaving', 'release'],
    lost: ['leaving', 'release'],
    failed: ['leaving', 'retry'],
  },
  arriving: {
    arrived: ['hosting'],
    left: ['leaving', 'upload'],
    lost: ['arriving', 'stop game'],
  },
  hosting: { left: ['leaving', 'upload'], lost: ['hosting', 'stop game'] },
  leaving: {
    enter: ['arriving'],
    left: ['leaving', 'upload'],
    sent: ['leaving', 'release'],
    // What is here was never sent. The next start asks about it.
    lost: ['leaving', 'release'],
    failed: ['leaving', 'retry'],
    released: ['away'],
  },
};

/** An event that comes too late changes nothing. */
export const nextTurn = (turn: Turn, event: TurnEvent): readonly [turn: Turn, deed?: Deed] =>
  NEXT[turn][event] ?? [turn];

/** Which copy the player wants to go on with, once they were asked. */
export type Choice = 'local' | 'cloud';

export interface Arrival {
  /** The version that the cloud has, and the one from which the copy here has grown. */
  readonly cloud?: number;
  readonly own?: number;
  readonly isOwner: boolean;
  readonly choice?: Choice;
  /** The player has put another world in the place of the one that both had. */
  readonly isReplaced?: boolean;
}

/**
 * What is to be done before a game may start. "fetch": nothing here gives way unasked. "keep own": the version in the
 * cloud stays reachable as a backup.
 */
export function needOf({
  cloud,
  own,
  isOwner,
  choice,
  isReplaced = false,
}: Arrival): 'nothing' | 'fetch' | 'keep own' | 'ask' | 'wait' {
  if (cloud === undefined) return isOwner ? 'nothing' : 'wait';
  if (choice) return choice === 'cloud' ? 'fetch' : 'keep own';
  if (isReplaced) return 'ask';
  return cloud === own ? 'nothing' : 'fetch';
}

/** How the window is told of it. Any other version in the cloud has to come down, an older one too. */
export function relationOf({ cloud, own }: Pick<Arrival, 'cloud' | 'own'>): SyncRelation {
  if (cloud === undefined) return 'no_cloud_upload';
  return cloud === own ? 'synced' : 'cloud_ahead';
}
