/** The state of the next automatic backup. */
type NextBackup =
  | { readonly kind: 'none' }
  /** The backup should start now. */
  | { readonly kind: 'due' }
  /** `isWaiting`: the backup is postponed after a crash. */
  | {
      readonly kind: 'planned';
      readonly at: number;
      readonly countdown: string;
      readonly isWaiting: boolean;
    };

const twoDigits = (value: number): string => String(value).padStart(2, '0');

/** "1d 2:03:04", "2:03:04" or "3:04". */
function formatCountdown(remainingMs: number): string {
  // Rounds down, so less than one second shows as 0:00 while the backup is still planned.
  const seconds = Math.floor(remainingMs / 1000);
  // 93,784 seconds give 1 day and 26 % 24 = 2 hours, then 3 minutes and 4 seconds: "1d 2:03:04".
  const [days, hours] = [Math.floor(seconds / 86_400), Math.floor(seconds / 3600) % 24];
  const minutes = Math.floor(seconds / 60) % 60;
  const end = twoDigits(seconds % 60);
  if (days === 0 && hours === 0) return `${minutes}:${end}`;
  return `${days > 0 ? `${days}d ` : ''}${hours}:${twoDigits(minutes)}:${end}`;
}

export function nextBackupState(
  planned: string | null | undefined,
  now: number,
  waitsUntil?: string | null,
): NextBackup {
  const due = Date.parse(planned ?? '');
  // A text that is no date, such as 'soon', parses to NaN and ends here.
  if (Number.isNaN(due)) return { kind: 'none' };
  const end = Date.parse(waitsUntil ?? '');
  // A comparison with NaN is false, so an unreadable end means no wait. A wait that ends before
  // the backup is due changes nothing.
  const isWaiting = end > now && end > due;
  const at = isWaiting ? end : due;
  // A time equal to now is already due, so formatCountdown gets positive values only.
  return at <= now
    ? { kind: 'due' }
    : { kind: 'planned', at, countdown: formatCountdown(at - now), isWaiting };
}
