export type PublicStatus = 'online' | 'offline' | 'unknown' | 'checking';

interface Known {
  /** The player has just asked. */
  readonly isChecking: boolean;
  readonly isInUse: boolean;
  /** Undefined while the host has not found out, which may be for ever. */
  readonly isReachable: boolean | undefined;
  /** The host has had its time. */
  readonly isLate: boolean;
}

/** Whether players come in. Nobody is told that they do not unless that was found out. */
export function publicStatusOf({ isChecking, isInUse, isReachable, isLate }: Known): PublicStatus {
  if (isChecking) return 'checking';
  if (!isInUse) return 'offline';
  if (isReachable === undefined) return isLate ? 'unknown' : 'checking';
  return isReachable ? 'online' : 'offline';
}
