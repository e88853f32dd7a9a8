export type PublicStatus = 'online' | 'offline' | 'unknown' | 'checking';

interface Known {
  /** The user has just started a check. */
  readonly isChecking: boolean;
  readonly isInUse: boolean;
  /** Undefined until the host has a result, which may never come. */
  readonly isReachable: boolean | undefined;
  /** The waiting time for a result is over. */
  readonly isLate: boolean;
}

/** The status to show. For a tunnel in use, it is "offline" only after a check has confirmed it. */
export function publicStatusOf({ isChecking, isInUse, isReachable, isLate }: Known): PublicStatus {
  if (isChecking) return 'checking';
  if (!isInUse) return 'offline';
  if (isReachable === undefined) return isLate ? 'unknown' : 'checking';
  return isReachable ? 'online' : 'offline';
}
