import type { SyncRelation } from '#shared/types/contract/online/shared-worlds';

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
  /** The player has restored a local backup and not uploaded it yet. */
  readonly isRestored?: boolean;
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
  isRestored = false,
}: VersionComparison): 'nothing' | 'fetch' | 'keep own' | 'ask' | 'wait' {
  if (cloud === undefined) return isOwner ? 'nothing' : 'wait';
  if (choice) return choice === 'cloud' ? 'fetch' : 'keep own';
  if (isReplaced) return 'ask';
  if (cloud === own) return 'nothing';
  return isRestored ? 'ask' : 'fetch';
}

/**
 * The relation that the window shows. An older cloud version counts as newer too, because a member has restored it.
 */
export function syncRelationOf({ cloud, own }: Pick<VersionComparison, 'cloud' | 'own'>): SyncRelation {
  if (cloud === undefined) return 'no_cloud_upload';
  return cloud === own ? 'synced' : 'cloud_ahead';
}
