import type { Lookup } from '../locales/keys';

const MINUTE = 60_000;
const HOUR = 60 * MINUTE;
const DAY = 24 * HOUR;

/** "3 hours ago". A time in the future counts as now, because the computer's clock may have been changed. */
export function formatLastActive(timestamp: number, now: number, t: Lookup<'dashboard'>): string {
  const passed = now - timestamp;
  if (passed < MINUTE) return t('serverCard.justNow');
  if (passed < HOUR) return t('serverCard.minutesAgo', { count: Math.floor(passed / MINUTE) });
  if (passed < DAY) return t('serverCard.hoursAgo', { count: Math.floor(passed / HOUR) });
  return t('serverCard.daysAgo', { count: Math.floor(passed / DAY) });
}
